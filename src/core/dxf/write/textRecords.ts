/** The bodies of TEXT, attribute and MTEXT records. */
import { textFor } from '../../blocks/attributes.ts'
import { DEG } from '../../geometry/matrix.ts'
import { makeText } from '../../model/entities.ts'
import type { AttributeText, MTextEntity, TextEntity } from '../../model/types.ts'
import { textFrame } from '../../text/metrics.ts'
import { literalContentU, literalU } from '../escapes.ts'
import { keepsAttributeLines } from './changes.ts'
import { chunkEncoded } from './numberText.ts'
import type { Out } from './output.ts'
import type { Writing } from './writing.ts'

const ALIGNED = 3
const FIT = 5
const LINES_OF_ATTRIBUTE = 2
const LINES_OF_DEFINITION = 4

export function textRecordType(text: AttributeText): string {
  if (text.attdef) return 'ATTDEF'
  return text.attrib ? 'ATTRIB' : text.type
}

export function textBody(writing: Writing, o: Out, text: TextEntity): void {
  const { attdef, attrib, p, p2, hAlign = 0, vAlign = 0 } = text
  const spans = (hAlign === ALIGNED || hAlign === FIT) && p2 !== undefined
  const isPlain = hAlign === 0 && vAlign === 0
  // The first point is where the baseline starts; the model holds the point the text is aligned to.
  const start = spans || isPlain ? p : textFrame(text, writing.doc).o
  o.ready('100\r\nAcDbText\r\n')
  o.pt(10, start.x, start.y)
  o.p(40, text.height)
  o.p(1, attdef ? attdef.default : text.text)
  if (text.rot) o.p(50, text.rot)
  if (text.widthFactor !== undefined && text.widthFactor !== 1) o.p(41, text.widthFactor)
  if (text.oblique) o.p(51, text.oblique)
  o.p(7, writing.textStyleName(text.style))
  if (text.genFlags) o.p(71, text.genFlags)
  if (hAlign) o.p(72, hAlign)
  if (spans) o.pt(11, p2.x, p2.y)
  else if (!isPlain) o.pt(11, p.x, p.y)
  const attribute = attdef ?? attrib
  if (!attribute) {
    o.ready('100\r\nAcDbText\r\n')
    if (vAlign) o.p(73, vAlign)
    return
  }
  o.p(100, attdef ? 'AcDbAttributeDefinition' : 'AcDbAttribute')
  if (attdef) o.p(3, literalU(attdef.prompt ?? ''))
  o.p(2, attribute.tag)
  o.p(70, attribute.flags ?? 0)
  if (vAlign) o.p(74, vAlign)
}

/** The lines are embedded behind a record in a single line, which is for programs that know no other. */
export function attributeLinesBody(writing: Writing, o: Out, text: MTextEntity): void {
  textBody(writing, o, inSingleLine(writing, text))
  if (!keepsAttributeLines(writing.options)) return
  const { attdef } = text
  o.p(71, attdef ? LINES_OF_DEFINITION : LINES_OF_ATTRIBUTE)
  o.p(72, 0)
  o.pt(11, text.p.x, text.p.y)
  o.ready('101\r\nEmbedded Object\r\n')
  mtextGroups(writing, o, attdef ? { ...text, text: attdef.default } : text)
}

function inSingleLine(writing: Writing, text: MTextEntity): TextEntity {
  const { p, height, rot, style, attach, attdef, attrib } = text
  const place = (attach || 1) - 1
  const { widthFactor } = writing.textStyles.get(writing.textStyleKey(style)) ?? {}
  const aligned = { rot, style, widthFactor, hAlign: place % 3, vAlign: 3 - Math.floor(place / 3) }
  const line = makeText(p, height, textFor('TEXT', text), aligned)
  if (attrib) line.attrib = attrib
  if (attdef) {
    line.attdef = { ...attdef, default: textFor('TEXT', { ...text, text: attdef.default }) }
  }
  return line
}

export function mtextBody(writing: Writing, o: Out, text: MTextEntity): void {
  o.ready('100\r\nAcDbMText\r\n')
  mtextGroups(writing, o, text)
}

function mtextGroups(writing: Writing, o: Out, text: MTextEntity): void {
  o.pt(10, text.p.x, text.p.y)
  o.p(40, text.height)
  if (text.width > 0) o.p(41, text.width)
  o.p(71, text.attach ?? 1)
  o.p(72, 5)
  const content = literalContentU(text.text ?? '').replace(/\r?\n/g, '\\P')
  const pieces = chunkEncoded(content)
  pieces.forEach((piece, i) => {
    o.ready(`${i === pieces.length - 1 ? 1 : 3}\r\n${piece}\r\n`)
  })
  o.p(7, writing.textStyleName(text.style))
  if (text.rot) o.pt(11, Math.cos(text.rot * DEG), Math.sin(text.rot * DEG))
  const isSpaced = text.lineSpacing > 0 && text.lineSpacing !== 1
  if (isSpaced || text.evenLines) {
    o.p(73, text.evenLines ? 2 : 1)
    o.p(44, isSpaced ? text.lineSpacing : 1)
  }
}
