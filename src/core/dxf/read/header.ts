/** The HEADER section: a variable's name, then its value in the very next pairs. */
import { DIMVARS_OVERRIDE } from '../../model/dimensionStyles.ts'
import { USUAL_SNAP_AND_GRID } from '../../model/snapAndGrid.ts'
import type { Document, Header, Point, RawPair } from '../../model/types.ts'
import { decodeU } from '../escapes.ts'
import type { PairRange } from '../records.ts'
import type { TokenStream } from '../tokens.ts'

/**
 * What R2000 knows and other programs go by, all numbers. The limits of paper are not among them: each layout
 * has its own.
 */
const KEPT = new Set(
  `ATTMODE AUNITS AUPREC CELTSCALE CELWEIGHT CHAMFERA CHAMFERB CHAMFERC CHAMFERD CMLJUST CMLSCALE DISPSILH
  ENDCAPS FILLETRAD FILLMODE JOINSTYLE LIMCHECK LIMMAX LIMMIN LUNITS LWDISPLAY MAXACTVP MEASUREMENT MIRRTEXT
  ORTHOMODE PLINEGEN PLINEWID QTEXTMODE REGENMODE SKETCHINC SKPOLY SPLFRAME SPLINESEGS
  SPLINETYPE TDCREATE TDINDWG TEXTSIZE TRACEWID UNITMODE USERI1 USERI2 USERI3 USERI4 USERI5 USERR1 USERR2 USERR3
  USERR4 USERR5 VISRETAIN`
    .split(/\s+/)
    .map((name) => `$${name}`),
)

/** Before drawings had a record of their view, this is where they said how snap and grid are set; by its groups. */
const SNAP_AND_GRID: ReadonlyMap<string, number> = new Map([
  ['$SNAPBASE', 13],
  ['$SNAPUNIT', 14],
  ['$GRIDUNIT', 15],
  ['$SNAPANG', 50],
  ['$SNAPMODE', 75],
  ['$GRIDMODE', 76],
  ['$SNAPSTYLE', 77],
  ['$SNAPISOPAIR', 78],
])

/**
 * Looks for pairs of code 9, which hold a variable's name, and hands over the index of the pair
 * behind each. The bound `i + 1 < to` leaves out a name in the last pair of the section, as its
 * value would lie outside. Value pairs aren't skipped, but pass by because their code isn't 9.
 */
export function readHeaderSection(tk: TokenStream, { from, to }: PairRange, doc: Document): void {
  for (let i = from; i + 1 < to; i++) {
    if (tk.codes[i] === 9) readVariable(tk, i + 1, tk.val(i), doc)
  }
}

function readVariable(tk: TokenStream, i: number, name: string, doc: Document): void {
  const { header } = doc
  // Runs besides the switch, not instead of it: $DIMSCALE is offered to `dimVariables` under the
  // name DIMSCALE and also sets `dimScale` below.
  if (name.startsWith('$DIM')) keepDimVariable(tk.val(i), name.slice(1), header)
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
    case '$DIMSCALE': {
      const scale = tk.num(i)
      // A scale of 1 is treated like an unusable one and leaves no entry: after a 2, a second
      // $DIMSCALE of 1 removes `dimScale` again.
      setOrDrop(header, 'dimScale', scale > 0 && scale !== 1 ? scale : undefined)
      break
    }
    case '$INSUNITS':
      doc.units = tk.int(i) || 0
      break
    case '$LTSCALE': {
      const scale = tk.num(i)
      // Unlike the optional settings, this one falls back to 1 for zero or a value that is no
      // number. Negative scales stay.
      header.ltscale = Number.isFinite(scale) && scale !== 0 ? scale : 1
      break
    }
    case '$ANGBASE': {
      // Degrees become radians, so 90 is stored as about 1.5708; 0 leaves no entry.
      const base = (tk.num(i) * Math.PI) / 180
      setOrDrop(header, 'angbase', Number.isFinite(base) && base !== 0 ? base : undefined)
      break
    }
    case '$ANGDIR':
      // `|| undefined` drops 0 as well, so that only 1 is ever stored; $PSLTSCALE and $TILEMODE
      // below keep their 0.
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
      // Zero and negative sizes are kept; only a value that isn't finite drops the entry.
      setOrDrop(header, 'pdsize', Number.isFinite(size) ? size : undefined)
      break
    }
    case '$CLAYER':
      header.currentLayer = decodeU(tk.val(i))
      break
    case '$INSBASE': {
      const base = readPoint(tk, i)
      // A base at the origin is left out like a missing one, whereas the extents below keep a
      // corner at 0,0.
      setOrDrop(header, 'insbase', base && (base.x !== 0 || base.y !== 0) ? base : undefined)
      break
    }
    case '$EXTMIN':
      setOrDrop(header, 'extmin', readPoint(tk, i))
      break
    case '$EXTMAX':
      setOrDrop(header, 'extmax', readPoint(tk, i))
      break
    case '$TEXTSTYLE':
      header.currentTextStyle = decodeU(tk.val(i))
      break
    default:
      if (KEPT.has(name)) keepSetting(tk, i, name, header)
      else if (SNAP_AND_GRID.has(name)) noteSnapAndGrid(tk, i, SNAP_AND_GRID.get(name)!, doc)
  }
}

/**
 * Keeps a numeric variable for which `DIMVARS_OVERRIDE` has a kind other than 's' or 'h'. Blank
 * text needs its own test, because `Number('')` is 0 and would pass as a value.
 */
function keepDimVariable(text: string, name: string, header: Header): void {
  const kind = DIMVARS_OVERRIDE.get(name)?.kind
  const value = Number(text)
  if (!kind || kind === 's' || kind === 'h' || !text.trim() || !Number.isFinite(value)) return
  header.dimVariables ??= new Map()
  header.dimVariables.set(name, value)
}

/**
 * Keeps the trimmed text of the pairs rather than parsed numbers, so a value of 0.50 stays written
 * that way. A 10 followed by a 20 gives two pairs, anything else one; if either is blank or not
 * finite, nothing is stored.
 */
function keepSetting(tk: TokenStream, i: number, name: string, header: Header): void {
  const isPoint = tk.codes[i] === 10 && tk.codes[i + 1] === 20
  const pairs = (isPoint ? [i, i + 1] : [i]).map((at): RawPair => [tk.codes[at], tk.val(at).trim()])
  if (pairs.some(([, value]) => !value || !Number.isFinite(Number(value)))) return
  header.settings ??= new Map()
  header.settings.set(name, pairs)
}

/**
 * A point fills two groups, a plain number one: $SNAPUNIT with 0.5 and 0.25 sets 14 to 0.5 and 24
 * to 0.25, while $SNAPANG sets 50 alone.
 */
function noteSnapAndGrid(tk: TokenStream, i: number, group: number, doc: Document): void {
  const { x, y } = readPoint(tk, i) ?? { x: tk.num(i), y: undefined }
  if (!Number.isFinite(x)) return
  // Each variable builds a new map, since writing into `USUAL_SNAP_AND_GRID` would change the
  // defaults shared by other documents. Starting from them also fills the groups that the header
  // doesn't mention.
  const set = new Map([...(doc.snapAndGrid ?? USUAL_SNAP_AND_GRID), [group, x]])
  if (y !== undefined) set.set(group + 10, y)
  doc.snapAndGrid = set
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

/**
 * Both bounds are included, and NaN fails the comparisons, so it comes out as undefined too.
 */
function upTo(value: number, most: number): number | undefined {
  return value >= 0 && value <= most ? value : undefined
}

/**
 * Gives undefined unless the pair at `i` has code 10 and both numbers are finite; callers use that
 * to tell a point from a single value.
 */
function readPoint(tk: TokenStream, i: number): Point | undefined {
  if (tk.codes[i] !== 10 || i + 1 >= tk.count) return undefined
  const point = { x: tk.num(i), y: tk.num(i + 1) }
  return Number.isFinite(point.x) && Number.isFinite(point.y) ? point : undefined
}
