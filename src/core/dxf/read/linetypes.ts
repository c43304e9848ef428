/** LTYPE records: dashes, and the letters and shapes among them, which only other programs draw. */
import { addLinetype } from '../../model/document.ts'
import { nameKey } from '../../model/names.ts'
import type { Linetype, LinetypeMark } from '../../model/types.ts'
import { decodeU } from '../escapes.ts'
import type { Rec } from '../records.ts'
import { normHandle, type ReadContext } from './readContext.ts'

const ALONG_PAPER = 1
const LETTERS = 2
const SHAPE = 4

/** The styles of its marks are named by their handles until the STYLE records are known. */
export function readLinetype(rec: Rec, name: string, { doc }: ReadContext): Linetype {
  const pattern: number[] = []
  const marks: LinetypeMark[] = []
  let mark: LinetypeMark | undefined
  const { tk, a, b } = rec
  for (let i = a + 1; i < b; i++) {
    const code = tk.codes[i]
    if (code === 49 && Number.isFinite(tk.num(i))) {
      pattern.push(tk.num(i))
      mark = undefined
    } else if (code === 74 && pattern.length && tk.int(i) & (LETTERS | SHAPE)) {
      mark = {
        element: pattern.length - 1,
        isShape: (tk.int(i) & SHAPE) !== 0,
        isUpright: (tk.int(i) & ALONG_PAPER) !== 0,
        shape: 0,
        style: '',
        scale: 1,
        rotation: 0,
        offset: { x: 0, y: 0 },
        text: '',
      }
      marks.push(mark)
    } else if (mark) readMarkGroup(mark, rec, i)
  }
  const linetype = addLinetype(doc, { name, description: rec.str(3), pattern })
  if (marks.length) linetype.marks = marks
  return linetype
}

function readMarkGroup(mark: LinetypeMark, { tk }: Rec, i: number): void {
  const number = () => (Number.isFinite(tk.num(i)) ? tk.num(i) : 0)
  switch (tk.codes[i]) {
    case 75:
      mark.shape = tk.int(i) || 0
      break
    case 340:
      mark.style = normHandle(tk.val(i))
      break
    case 46:
      mark.scale = number() || 1
      break
    case 50:
      mark.rotation = number()
      break
    case 44:
      mark.offset.x = number()
      break
    case 45:
      mark.offset.y = number()
      break
    case 9:
      mark.text = decodeU(tk.val(i))
  }
}

/** Names the styles of all marks. Shapes whose file isn't known can't be kept, and without them a pattern isn't whole. */
export function nameMarkStyles(context: ReadContext): void {
  const { doc, textStyles, shapeFiles } = context
  for (const linetype of doc.linetypes.values()) {
    const { marks } = linetype
    if (!marks) continue
    for (const mark of marks) {
      const style = (mark.isShape ? shapeFiles : textStyles).get(mark.style)
      mark.style = mark.isShape ? (style ?? '') : nameKey(style || 'STANDARD')
    }
    if (marks.every(({ style }) => style)) continue
    delete linetype.marks
    context.lose('linetype')
  }
}
