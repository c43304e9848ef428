/**
 * Multileaders: leader lines that run from arrow tips to a landing and on along a short dogleg, with a
 * text beyond it. All sizes are final drawing units; the scale of the object is already in them.
 */
import { decodeContent, decodeU, literalContentU } from '../dxf/escapes.ts'
import type { MLeaderFields } from '../geometry/parts/mleaders.ts'
import { decodeColor } from '../model/colors.ts'
import { BYLAYER } from '../model/document.ts'
import { entityHead, type HeadOptions } from '../model/entities.ts'
import { decimalOf, integerOf } from '../model/pairValues.ts'
import type { Color, MLeaderBranch, MLeaderEntity, Pair, Point, RawPair } from '../model/types.ts'

export interface MLeaderStyle {
  name: string
  arrowSize: number
  textHeight: number
  landingGap: number
  doglegLen: number
  /** As the record holds them. */
  lineColor?: string
  lineLineweight?: string
}

/** Colour words as these records hold them. */
const BY_BLOCK_WORD = -1056964608
const NO_COLOR_WORD = -939524096
const LINE_COLOR_OVERRIDDEN = 0x2
const LINEWEIGHT_OVERRIDDEN = 0x8
const ARROW_SIZE_OVERRIDDEN = 0x200
const TEXT_COLOR_OVERRIDDEN = 0x8000
const BY_BLOCK = 0
const WEIGHT_BY_BLOCK = -2
/** How a leader meets a text unless something else is chosen. */
const BESIDE_FIRST_LINE = 1

export function mleaderStyleFromTags(tags: readonly RawPair[]): MLeaderStyle {
  const first = (code: number) => tags.find((pair) => pair[0] === code)?.[1]
  const size = (code: number, otherwise: number) => decimalOf(first(code) ?? '', otherwise)
  return {
    name: decodeU(first(3) ?? 'Standard'),
    arrowSize: size(44, 4),
    textHeight: size(45, 4),
    landingGap: size(42, 2),
    doglegLen: size(43, 8),
    lineColor: first(91),
    lineLineweight: first(92),
  }
}

type Look = Pick<MLeaderFields, 'textColor' | 'lineColor' | 'lineLineweight'>

type LookGroups = { [Key in keyof Look]: string | undefined }

/** What the parts have for themselves, from the groups that hold it. */
function lookFrom(read: LookGroups): Look {
  const own: Look = {}
  for (const key of ['textColor', 'lineColor'] as const) {
    const color = decodeColor(read[key])
    if (color !== null && color !== BY_BLOCK) own[key] = color
  }
  const weight = integerOf(read.lineLineweight ?? '', WEIGHT_BY_BLOCK)
  if (weight !== WEIGHT_BY_BLOCK) own.lineLineweight = weight >= 0 ? weight / 100 : weight
  return own
}

/** Reads a MULTILEADER record; null when it has neither a leader line nor text. */
export function mleaderFromTags(
  tags: readonly RawPair[],
  style?: MLeaderStyle | null,
): (MLeaderFields & { textStyleH?: string }) | null {
  const fields: Omit<MLeaderFields, 'textP'> = {
    text: '',
    textHeight: style?.textHeight ?? 2.5,
    textAttach: 1,
    textRot: 0,
    textWidth: 0,
    arrowSize: style?.arrowSize ?? 4,
    landingGap: style?.landingGap ?? 2,
    scale: 1,
    base: { x: 0, y: 0 },
    style: style?.name ?? 'Standard',
    arrow: true,
    dogleg: true,
    leaders: [],
  }
  const given = new Set<'textHeight' | 'arrowSize' | 'landingGap'>()
  let textP: Point | undefined
  let direction: Point | undefined
  let hasText = false
  let overrides: number | null = null
  let contextStyleH: string | undefined
  let textStyleH: string | undefined
  const look: LookGroups = {}
  const landings = { left: BESIDE_FIRST_LINE, right: BESIDE_FIRST_LINE }
  let inContext = false
  let leader: MLeaderBranch | null = null
  let line: Point[] | null = null

  const readContext = (code: number, value: string): void => {
    const number = decimalOf(value, 0)
    switch (code) {
      case 40:
        fields.scale = number || 1
        break
      case 10:
        fields.base.x = number
        break
      case 20:
        fields.base.y = number
        break
      case 41:
        fields.textHeight = number
        given.add('textHeight')
        break
      case 140:
        fields.arrowSize = number
        given.add('arrowSize')
        break
      case 145:
        fields.landingGap = number
        given.add('landingGap')
        break
      case 290:
        hasText = integerOf(value, 0) !== 0
        break
      case 304:
        fields.text = decodeContent(value)
        break
      case 12:
      case 22:
        textP ??= { x: 0, y: 0 }
        textP[code === 12 ? 'x' : 'y'] = number
        break
      case 13:
      case 23:
        direction ??= { x: 0, y: 0 }
        direction[code === 13 ? 'x' : 'y'] = number
        break
      case 43:
        fields.textWidth = number
        break
      case 340:
        contextStyleH = value
        break
      case 90:
        look.textColor = value
        break
      case 171:
        fields.textAttach = integerOf(value, 0) || 1
        break
      case 174:
        landings.left = integerOf(value, BESIDE_FIRST_LINE)
        break
      case 175:
        landings.right = integerOf(value, BESIDE_FIRST_LINE)
        break
    }
  }

  const readOwn = (code: number, value: string): void => {
    switch (code) {
      case 90:
        overrides = integerOf(value, 0) >>> 0
        break
      case 91:
        look.lineColor = value
        break
      case 171:
        look.lineLineweight = value
        break
      case 291:
        fields.dogleg = integerOf(value, 0) !== 0
        break
      case 292:
        if (integerOf(value, 0) !== 0) fields.textFrame = true
        break
      case 343:
        textStyleH = value
        break
      case 42:
        if (fields.arrowSize === 0) fields.arrowSize = decimalOf(value, 0)
        break
    }
  }

  // The same code means different things by where it stands, so the order of these tests matters.
  for (const [code, value] of tags) {
    if (code === 300 && value.startsWith('CONTEXT_DATA')) inContext = true
    else if (code === 301) inContext = false
    else if (code === 302) {
      leader = { last: { x: 0, y: 0 }, dir: { x: 1, y: 0 }, doglegLen: 0, lines: [] }
      fields.leaders.push(leader)
    } else if (code === 303) leader = null
    else if (code === 304 && leader) {
      line = []
      leader.lines.push(line)
    } else if (code === 305) line = null
    else if (line) readLinePoint(line, code, value)
    else if (leader) readBranch(leader, code, value)
    else if (inContext) readContext(code, value)
    else readOwn(code, value)
  }

  if (overrides !== null && !(overrides & ARROW_SIZE_OVERRIDDEN) && style) {
    fields.arrowSize = style.arrowSize
    given.delete('arrowSize')
  }
  if (overrides !== null && style) {
    if (!(overrides & LINE_COLOR_OVERRIDDEN)) look.lineColor = style.lineColor
    if (!(overrides & LINEWEIGHT_OVERRIDDEN)) look.lineLineweight = style.lineLineweight
  }
  for (const size of ['textHeight', 'arrowSize', 'landingGap'] as const) {
    if (!given.has(size)) fields[size] *= fields.scale
  }
  if (direction) fields.textRot = (Math.atan2(direction.y, direction.x) * 180) / Math.PI
  if (!hasText) fields.text = ''
  if (landings.left !== BESIDE_FIRST_LINE || landings.right !== BESIDE_FIRST_LINE) {
    fields.landings = landings
  }
  fields.leaders = fields.leaders.filter(({ lines }) => lines.some((points) => points.length))
  if (!fields.leaders.length && !fields.text) return null
  const result: MLeaderFields & { textStyleH?: string } = {
    ...fields,
    ...lookFrom(look),
    textP: textP ?? { ...fields.base },
  }
  const styleH = textStyleH ?? contextStyleH
  if (styleH !== undefined) result.textStyleH = styleH
  return result
}

function readLinePoint(line: Point[], code: number, value: string): void {
  const point = line.at(-1)
  if (code === 10) line.push({ x: decimalOf(value, 0), y: 0 })
  else if (code === 20 && point) point.y = decimalOf(value, 0)
}

function readBranch(leader: MLeaderBranch, code: number, value: string): void {
  const number = decimalOf(value, 0)
  if (code === 10) leader.last.x = number
  else if (code === 20) leader.last.y = number
  else if (code === 11) leader.dir.x = number
  else if (code === 21) leader.dir.y = number
  else if (code === 40) leader.doglegLen = number
}

export interface MLeaderOptions extends HeadOptions {
  arrowSize?: number
  textHeight?: number
  landingGap?: number
  doglegLen?: number
}

/** A new multileader; its text stands on the side of the landing that faces away from the tip. */
export function makeMLeader(
  tip: Point,
  landing: Point,
  text: string,
  options: MLeaderOptions = {},
): MLeaderEntity {
  const { arrowSize = 2.5, textHeight = 2.5, landingGap = 1, doglegLen = 2.5 } = options
  const side = landing.x >= tip.x ? 1 : -1
  const end = { x: landing.x + side * doglegLen, y: landing.y }
  return Object.assign(entityHead('MLEADER', options), {
    text,
    textP: { x: end.x + side * landingGap, y: end.y + textHeight / 2 },
    textHeight,
    textAttach: side === 1 ? 1 : 3,
    textRot: 0,
    textWidth: 0,
    arrowSize,
    landingGap,
    scale: 1,
    base: end,
    style: 'Standard',
    arrow: true,
    dogleg: true,
    leaders: [
      {
        last: { x: landing.x, y: landing.y },
        dir: { x: side, y: 0 },
        doglegLen,
        lines: [[{ x: tip.x, y: tip.y }]],
      },
    ],
  })
}

const point = (code: number, x: number, y: number, z = 0): Pair[] => [
  [code, x],
  [code + 10, y],
  [code + 20, z],
]

/** A colour as these records hold it. */
function colorWord(color: Color | undefined): number {
  if (color === undefined || color === BY_BLOCK) return BY_BLOCK_WORD
  if (typeof color === 'object') return (0xc2 << 24) | (color.r << 16) | (color.g << 8) | color.b
  return color === BYLAYER ? 0xc0 << 24 : (0xc3 << 24) | color
}

const zeros = (...codes: number[]): Pair[] => codes.map((code) => [code, 0])

/** The body of a MULTILEADER record. */
export function mleaderTags(
  mleader: MLeaderFields,
  handles: { style: string; textStyle: string },
  encode: (text: string) => string,
): Pair[] {
  const { leaders, text, lineColor, lineLineweight: weight = WEIGHT_BY_BLOCK, textColor } = mleader
  const { left = BESIDE_FIRST_LINE, right = BESIDE_FIRST_LINE } = mleader.landings ?? {}
  const overrides =
    ARROW_SIZE_OVERRIDDEN |
    (lineColor === undefined ? 0 : LINE_COLOR_OVERRIDDEN) |
    (weight === WEIGHT_BY_BLOCK ? 0 : LINEWEIGHT_OVERRIDDEN) |
    (textColor === undefined ? 0 : TEXT_COLOR_OVERRIDDEN)
  return [
    [100, 'AcDbMLeader'],
    [270, 2],
    [300, 'CONTEXT_DATA{'],
    [40, mleader.scale || 1],
    ...point(10, mleader.base.x, mleader.base.y),
    [41, mleader.textHeight],
    [140, mleader.arrowSize],
    [145, mleader.landingGap],
    [174, left],
    [175, right],
    [176, 0],
    [177, 0],
    [290, text ? 1 : 0],
    ...(text ? contentTags(mleader, handles.textStyle, encode) : []),
    ...zeros(296),
    ...point(110, 0, 0),
    ...point(111, 1, 0),
    ...point(112, 0, 1),
    [297, 0],
    ...leaders.flatMap(branchTags),
    [301, '}'],
    [340, handles.style],
    [90, overrides],
    [170, 1],
    [91, colorWord(lineColor)],
    [171, weight > 0 ? Math.round(weight * 100) : weight],
    [290, 1],
    [291, mleader.dogleg === false ? 0 : 1],
    [41, leaders[0]?.doglegLen ?? 8],
    [42, mleader.arrowSize],
    [172, text ? 2 : 0],
    [343, handles.textStyle],
    [173, left],
    [95, right],
    [174, 1],
    [175, 0],
    [92, colorWord(textColor)],
    [292, mleader.textFrame ? 1 : 0],
    [93, BY_BLOCK_WORD],
    ...point(10, 1, 1, 1),
    ...zeros(43, 176, 293, 294, 178),
    [179, 1],
    [45, 1],
    [271, 0],
    [272, 9],
    [273, 9],
  ]
}

function contentTags(
  mleader: MLeaderFields,
  textStyleH: string,
  encode: (text: string) => string,
): Pair[] {
  const angle = ((mleader.textRot || 0) * Math.PI) / 180
  return [
    [304, encode(literalContentU(mleader.text).replace(/\r?\n/g, '\\P'))],
    ...point(11, 0, 0, 1),
    [340, textStyleH],
    ...point(12, mleader.textP.x, mleader.textP.y),
    ...point(13, Math.cos(angle), Math.sin(angle)),
    [42, 0],
    [43, mleader.textWidth ?? 0],
    [44, 0],
    [45, 1],
    [170, 1],
    [90, colorWord(mleader.textColor)],
    [171, mleader.textAttach ?? 1],
    [172, 1],
    [91, NO_COLOR_WORD],
    [141, 1.5],
    ...zeros(92, 291, 292, 173, 293, 142, 143, 294),
    [295, 1],
  ]
}

function branchTags({ last, dir, doglegLen, lines }: MLeaderBranch, index: number): Pair[] {
  return [
    [302, 'LEADER{'],
    [290, 1],
    [291, 1],
    ...point(10, last.x, last.y),
    ...point(11, dir.x, dir.y),
    [90, index],
    [40, doglegLen ?? 0],
    ...lines.flatMap((line, number): Pair[] => [
      [304, 'LEADER_LINE{'],
      ...line.flatMap(({ x, y }) => point(10, x, y)),
      [91, number],
      [92, BY_BLOCK_WORD],
      [305, '}'],
    ]),
    [271, 0],
    [303, '}'],
  ]
}

/** The body of the one MLEADERSTYLE object that a file with multileaders holds. */
export function mleaderStyleTags(
  textStyleH: string,
  sizes: Partial<Omit<MLeaderStyle, 'name'>> = {},
): Pair[] {
  return [
    [100, 'AcDbMLeaderStyle'],
    [179, 2],
    [170, 2],
    [171, 1],
    [172, 0],
    [90, 2],
    [40, 0],
    [41, 0],
    [173, 1],
    [91, BY_BLOCK_WORD],
    [92, -2],
    [290, 1],
    [42, sizes.landingGap ?? 2],
    [291, 1],
    [43, sizes.doglegLen ?? 8],
    [3, 'Standard'],
    [44, sizes.arrowSize ?? 4],
    [300, ''],
    [342, textStyleH],
    [174, 1],
    [175, 1],
    [176, 0],
    [178, 1],
    [93, BY_BLOCK_WORD],
    [45, sizes.textHeight ?? 4],
    [292, 0],
    [297, 0],
    [46, 4],
    [94, BY_BLOCK_WORD],
    [47, 1],
    [49, 1],
    [140, 1],
    [294, 1],
    [141, 0],
    [177, 0],
    [142, 1],
    [295, 0],
    [296, 0],
    [143, 3.75],
    [271, 0],
    [272, 9],
    [273, 9],
  ]
}
