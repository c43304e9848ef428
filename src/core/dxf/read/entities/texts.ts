/** Single-line and multiline text. Text codes stay in the text; only escaped characters are decoded. */
import { inTurn } from '../../../geometry/matrix.ts'
import { otherAttachment } from '../../../geometry/mirroredText.ts'
import { nameKey } from '../../../model/names.ts'
import type { MTextEntity, Point, TextEntity } from '../../../model/types.ts'
import { decodeContent } from '../../escapes.ts'
import { Rec } from '../../records.ts'
import { normHandle, type ReadContext } from '../readContext.ts'
import type { CommonProperties } from './commonProperties.ts'
import { ocsMatrix, vectorDegrees } from './planProjection.ts'
import { pointAt } from './points.ts'

/** Horizontal alignments that stretch the text between two points. */
const ALIGNED = 3
const FIT = 5
/** Begins an embedded object, whose groups mean something else. */
export const EMBEDDED = 101

/** A record without its embedded object. */
export function ownPart(whole: Rec): Rec {
  const embedded = whole.find(EMBEDDED)
  return embedded < 0 ? whole : new Rec(whole.tk, whole.a, embedded)
}

/** What makes an attribute a text. One in several lines uses the same groups otherwise behind it. */
export function textPart(whole: Rec): Rec {
  const rec = ownPart(whole)
  if (rec === whole) return whole
  const { tk, a, b } = rec
  for (let i = a + 1; i < b; i++) {
    if (tk.codes[i] === 100 && tk.name(i).startsWith('AcDbAttribute')) return new Rec(tk, a, i)
  }
  return rec
}

export function buildText(rec: Rec, o: CommonProperties): TextEntity {
  const hAlign = rec.int(72)
  const vAlign = rec.int(73)
  const between = hAlign === ALIGNED || hAlign === FIT
  const hasSecond = rec.has(11)
  const aligned = (hAlign !== 0 || vAlign !== 0) && !between && hasSecond
  const text: TextEntity = {
    id: 0,
    type: 'TEXT',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    p: pointAt(rec, aligned ? 11 : 10),
    height: rec.num(40, 1),
    text: rec.str(1),
    rot: rec.num(50),
    widthFactor: rec.num(41, 1),
    style: upperStyle(rec),
    hAlign,
    vAlign,
  }
  const oblique = rec.num(51)
  if (oblique !== 0) text.oblique = oblique
  const genFlags = textGenFlags(rec)
  if (genFlags !== 0) text.genFlags = genFlags
  if (between && hasSecond) text.p2 = pointAt(rec, 11)
  return text
}

function upperStyle(rec: Rec): string {
  const style = rec.name(7, 'STANDARD')
  return style === 'STANDARD' ? style : nameKey(style)
}

/** 2 backward, 4 upside down. */
export function textGenFlags(rec: Rec): number {
  const embedded = rec.find(EMBEDDED)
  return embedded >= 0 && rec.find(71) > embedded ? 0 : rec.int(71) & 6
}

export function buildMText(whole: Rec, o: CommonProperties, context: ReadContext): MTextEntity {
  const embedded = whole.find(EMBEDDED)
  const rec = ownPart(whole)
  const m = ocsMatrix(rec, 0)
  let direction: Point = { x: 1, y: 0 }
  if (rec.has(11)) direction = pointAt(rec, 11)
  else if (rec.has(50)) {
    const angle = (rec.num(50) * Math.PI) / 180
    const [x, y] = [Math.cos(angle), Math.sin(angle)]
    direction = m ? { x: m[0] * x + m[2] * y, y: m[1] * x + m[3] * y } : { x, y }
  }
  let attach = rec.int(71, 1)
  if (m && m[0] * m[3] - m[1] * m[2] < 0) {
    // Seen from behind, the letters are mirrored: over the same place they are turned to be read again.
    const isUpright = direction.x > 1e-9 || (direction.x > -1e-9 && direction.y > 0)
    if (!isUpright) direction = { x: -direction.x, y: -direction.y }
    attach = otherAttachment(attach, isUpright)
  }
  const spacing = rec.num(44, 1)
  const text: MTextEntity = {
    id: 0,
    type: 'MTEXT',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    p: pointAt(rec, 10),
    height: rec.num(40, 1),
    text: mtextContent(rec),
    width: columnWidth(whole, embedded, context) ?? (rec.tk.hasMeasuredWidths ? 0 : rec.num(41)),
    rot: rec.has(11) || m ? vectorDegrees(direction) : inTurn(rec.num(50)),
    attach,
    style: upperStyle(rec),
    lineSpacing: spacing > 0 ? spacing : 1,
  }
  if (rec.int(73) === 2) text.evenLines = true
  return text
}

/** An attribute's text in several lines, which is embedded behind it; null where it has a single one. */
export function buildAttributeLines(
  whole: Rec,
  o: CommonProperties,
  context: ReadContext,
): MTextEntity | null {
  const embedded = whole.find(EMBEDDED)
  if (embedded < 0) return null
  const lines = new Rec(whole.tk, embedded, whole.b)
  const text = buildMText(lines, o, context)
  const single = textPart(whole)
  if (!lines.has(7)) text.style = upperStyle(single)
  text.text ||= single.str(1)
  // Some writers put the width into a second group for the height, and another height where it belongs.
  const [, width] = lines.allNum(40)
  if (width !== undefined) text.width = width
  return text
}

/**
 * Text in columns wraps at the width of one column. Files since R2018 tell it in an embedded object;
 * older ones in extended data of the first column's text, which names the texts of the others.
 */
function columnWidth(rec: Rec, embedded: number, context: ReadContext): number | undefined {
  if (embedded >= 0) {
    const columns = new Rec(rec.tk, embedded, rec.b)
    const width = columns.int(71) > 0 ? columns.num(44) : 0
    return width > 0 ? width : undefined
  }
  const linked = context.columnWidths.get(normHandle(rec.get(5)))
  if (!rec.has(1001)) return linked
  const columns = textColumns(rec)
  if (columns.width > 0) {
    for (const handle of columns.texts) context.columnWidths.set(normHandle(handle), columns.width)
  }
  return linked
}

/** What the extended data of a text says of its columns: each value follows the number of its group. */
export function textColumns(rec: Rec): { count: number; width: number; texts: string[] } {
  const { tk, b } = rec
  const columns = { count: 1, width: 0, texts: [] as string[] }
  let part = ''
  for (let i = rec.find(1001); i < b; i++) {
    const code = tk.codes[i]
    if (code === 1000) part = tk.name(i)
    else if (part === 'ACAD_MTEXT_COLUMN_INFO_BEGIN') {
      if (code !== 1070 || i + 1 >= b) continue
      const group = tk.int(i++)
      if (group === 48) columns.width = tk.num(i)
      else if (group === 76) columns.count = tk.int(i)
    } else if (part === 'ACAD_MTEXT_COLUMNS_BEGIN' && code === 1005) columns.texts.push(tk.val(i))
  }
  return columns
}

/** A long text comes in chunks, and a chunk may end inside an escape or a letter. */
function mtextContent(rec: Rec): string {
  const { tk, a, b } = rec
  const chunks: number[] = []
  let last = -1
  for (let i = a + 1; i < b; i++) {
    if (tk.codes[i] === 3) chunks.push(i)
    else if (tk.codes[i] === 1 && (last < 0 || !tk.val(last))) last = i
  }
  if (!chunks.length) return last < 0 ? '' : decodeContent(tk.val(last))
  return decodeContent(tk.joined(last < 0 ? chunks : [...chunks, last]))
}
