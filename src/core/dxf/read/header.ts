/** The HEADER section: a variable's name, then its value in the very next pairs. */
import type { Document, Header, Point } from '../../model/types.ts'
import { decodeU, type PairRange, type TokenStream } from '../records.ts'

export function readHeaderSection(tk: TokenStream, { from, to }: PairRange, doc: Document): void {
  for (let i = from; i + 1 < to; i++) {
    if (tk.codes[i] === 9) readVariable(tk, i + 1, tk.val(i), doc)
  }
}

function readVariable(tk: TokenStream, i: number, name: string, doc: Document): void {
  const { header } = doc
  switch (name) {
    case '$ACADVER':
      header.version = tk.val(i)
      break
    case '$DWGCODEPAGE':
      header.codepage = tk.val(i)
      break
    case '$DIMSTYLE':
      header.currentDimStyle = decodeU(tk.val(i))
      break
    case '$INSUNITS':
      doc.units = tk.int(i) || 0
      break
    case '$LTSCALE': {
      const scale = tk.num(i)
      header.ltscale = Number.isFinite(scale) && scale !== 0 ? scale : 1
      break
    }
    case '$ANGBASE': {
      const base = (tk.num(i) * Math.PI) / 180
      setOrDrop(header, 'angbase', Number.isFinite(base) && base !== 0 ? base : undefined)
      break
    }
    case '$ANGDIR':
      setOrDrop(header, 'angdir', upTo(tk.int(i), 1) || undefined)
      break
    case '$LUPREC':
      setOrDrop(header, 'luprec', upTo(tk.int(i), 8))
      break
    case '$PSLTSCALE':
      setOrDrop(header, 'psltscale', upTo(tk.int(i), 1))
      break
    case '$TILEMODE':
      setOrDrop(header, 'tilemode', upTo(tk.int(i), 1))
      break
    case '$XCLIPFRAME':
      setOrDrop(header, 'xclipframe', upTo(tk.int(i), 2))
      break
    case '$PDMODE':
      setOrDrop(header, 'pdmode', upTo(tk.int(i), 100))
      break
    case '$PDSIZE': {
      const size = tk.num(i)
      setOrDrop(header, 'pdsize', Number.isFinite(size) ? size : undefined)
      break
    }
    case '$CLAYER':
      header.currentLayer = decodeU(tk.val(i))
      break
    case '$INSBASE': {
      const base = readPoint(tk, i)
      setOrDrop(header, 'insbase', base && (base.x !== 0 || base.y !== 0) ? base : undefined)
      break
    }
    case '$EXTMIN':
      setOrDrop(header, 'extmin', readPoint(tk, i))
      break
    case '$EXTMAX':
      setOrDrop(header, 'extmax', readPoint(tk, i))
      break
  }
}

/** The last occurrence of a variable counts, also when its value is none to keep. */
function setOrDrop<Key extends keyof Header>(
  header: Header,
  key: Key,
  value: Header[Key] | undefined,
): void {
  if (value === undefined) delete header[key]
  else header[key] = value
}

function upTo(value: number, most: number): number | undefined {
  return value >= 0 && value <= most ? value : undefined
}

function readPoint(tk: TokenStream, i: number): Point | undefined {
  if (tk.codes[i] !== 10 || i + 1 >= tk.count) return undefined
  const point = { x: tk.num(i), y: tk.num(i + 1) }
  return Number.isFinite(point.x) && Number.isFinite(point.y) ? point : undefined
}
