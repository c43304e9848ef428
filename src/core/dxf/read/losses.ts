/** Finds in the records of a file what their readers don't keep. */
import type { Entity } from '../../model/types.ts'
import { VIEWED_LAYOUT } from '../../model/views.ts'
import type { Loss } from '../losses.ts'
import { Rec } from '../records.ts'
import { EMBEDDED, ownPart, textColumns } from './entities/texts.ts'
import {
  DYNAMIC_NAME,
  normHandle,
  OWN_SETTINGS,
  type ReadContext,
  UNLOADED,
  XDATA_APPS,
} from './readContext.ts'

const KNOWN: readonly string[] = [
  ...XDATA_APPS,
  DYNAMIC_NAME,
  OWN_SETTINGS,
  UNLOADED,
  VIEWED_LAYOUT,
]

/** The drawing programs' own notes, which are no data of another application. */
const BOOKKEEPING = /^(ac[a-z]|a(ds|sd)k_|gradientcolor|dwgprops|auxhdr)|_meta$/i
/**
 * What some of them put into every drawing as a whole: their settings, lists that they make anew from it, and
 * names that LibreDWG couldn't read.
 */
const SETTINGS =
  /^(aec_(disp|vars)|ase_index_|bcad_|host_doc_settings|mcs_stream_dict|tch_dbconfig|\s*$)/i
const HYPERLINK = 'PE_URL'
const HATCH_BACKGROUND = 'HATCHBACKGROUNDCOLOR'
/** The highest byte of a colour that is none. */
const NO_COLOR = 0xc8
const ANNOTATIVE = /^acadannotative$/i

/** Types whose heights stay in the file, that use these groups otherwise, or that are told of in another way. */
const KEEPS_HEIGHTS: ReadonlySet<Entity['type']> = new Set([
  'DIMENSION',
  'MLEADER',
  'PROXY',
  'OLE2FRAME',
])

/** Where a layer keeps the colour, linetype and so on that it has in single windows of a layout. */
const WINDOW_LOOK = /^ADSK_XREC_LAYER_\w+_OVR$/

/** Every drawing has these. */
const USUAL_STYLE = /^(standard|annotative)?$/i

/** Lower heights than this come from calculating, in whatever unit. */
const LEAST_HEIGHT = 2e-5
/** A normal that leans by more than this puts its object on a slope. */
const LEAST_SLOPE = 1e-9

const FRAME = 16
const MASK = 1 | 2
/** The kind of a multileader's lines. */
const SPLINE = 2

/** Looks at an entity's record and those that belong to it, up to the pair `to`. */
export function noteEntityLosses(rec: Rec, to: number, entity: Entity, context: ReadContext): void {
  const { tk, a } = rec
  const { codes } = tk
  let isFlat = !KEEPS_HEIGHTS.has(entity.type)
  let hasXData = false
  let ownsObject = false
  for (let i = a + 1; i < to; i++) {
    const code = codes[i]
    if (code < 30) continue
    // The third coordinates, elevation and thickness; then the normal.
    if (isFlat && (code <= 33 || code === 38 || code === 39)) {
      if (Math.abs(tk.num(i)) > LEAST_HEIGHT) isFlat = false
    } else if (isFlat && (code === 210 || code === 220)) {
      if (Math.abs(tk.num(i)) > LEAST_SLOPE) isFlat = false
    } else if (code === 1001) hasXData = true
    else if (code === 360) ownsObject = context.foreignDictionaries.size > 0
  }
  if (!isFlat && !KEEPS_HEIGHTS.has(entity.type)) context.lose('height')
  if (hasXData || ownsObject) noteForeignData(rec, context)
  if (hasXData && isAnnotative(rec, rec.find(1001))) context.lose('annotative')
  if (rec.type === 'HATCH') {
    if (rec.int(450) === 1) context.lose('gradient')
  } else if (rec.type === 'MTEXT') noteTextLosses(rec, context)
  else if (entity.type === 'MLEADER') {
    if (rec.int(296) === 1) context.lose('leaderBlock')
    // What follows is the look of its lines.
    if (!entity.leaders.length) return
    // The text has this group, too; that of the leader lines stands behind it.
    if (Number(rec.all(170).at(-1)) === SPLINE) context.lose('leaderCurve')
    noteLeaderLook(rec, context)
  }
}

/** Each line has the groups of the whole as well; those of the whole stand behind them. */
function noteLeaderLook(rec: Rec, context: ReadContext): void {
  const { tk, a, b } = rec
  const linetype = normHandle(rec.all(341).at(-1))
  if (linetype && context.dashedLinetypes.has(linetype)) context.lose('leaderLinetype')
  const arrow = context.blockRecords.get(normHandle(rec.all(342).at(-1)))
  if (arrow && !/^_?closedfilled$/i.test(arrow)) context.lose('leaderArrow')
  let isInLine = false
  for (let i = a + 1; i < b; i++) {
    const code = tk.codes[i]
    if (code === 304) isInLine = tk.is(i, 'LEADER_LINE{')
    else if (code === 305) isInLine = false
    // Elsewhere this group is the colour of a block.
    else if (code === 93 && isInLine && tk.int(i) !== 0) {
      context.lose('leaderLine')
      return
    }
  }
}

function noteTextLosses(whole: Rec, context: ReadContext): void {
  const embedded = whole.find(EMBEDDED)
  const rec = ownPart(whole)
  const background = rec.int(90)
  if (background & FRAME) context.lose('textFrame')
  if (background & MASK) context.lose('textMask')
  const inColumns =
    embedded < 0
      ? whole.has(1001) && textColumns(whole).count !== 1
      : new Rec(whole.tk, embedded, whole.b).int(72, 1) !== 1
  if (inColumns) context.lose('textColumns')
}

/** Counts a record with data of another application, which is dropped: extended data, or a dictionary of its own. */
export function noteForeignData({ tk, a, b }: Rec, context: ReadContext): void {
  let isForeign = false
  for (let i = a + 1; i < b; i++) {
    const code = tk.codes[i]
    if (code === 360) isForeign ||= context.foreignDictionaries.has(Number.parseInt(tk.val(i), 16))
    if (code !== 1001) continue
    const application = tk.name(i).trim()
    if (application === HYPERLINK) context.lose('hyperlink')
    else if (application === HATCH_BACKGROUND) {
      if (tk.int(i + 1) >>> 24 !== NO_COLOR) context.lose('hatchBackground')
    } else if (!BOOKKEEPING.test(application) && !KNOWN.includes(application)) isForeign = true
  }
  if (isForeign) context.lose('data')
}

/** The handles of what a dictionary holds for other applications. */
export function foreignEntries({ tk, a, b }: Rec): string[] {
  const handles: string[] = []
  for (let i = a + 1; i + 1 < b; i++) {
    if (tk.codes[i] !== 3) continue
    const name = tk.name(i)
    if (!BOOKKEEPING.test(name) && !SETTINGS.test(name)) handles.push(tk.val(i + 1))
  }
  return handles
}

/** Whether an object's size follows the scale of the sheet: the second number of its annotative data says so. */
function isAnnotative({ tk, b }: Rec, from: number): boolean {
  let numbers = Number.NEGATIVE_INFINITY
  for (let i = from; i < b; i++) {
    const code = tk.codes[i]
    if (code === 1001) numbers = ANNOTATIVE.test(tk.name(i)) ? 0 : Number.NEGATIVE_INFINITY
    else if (code === 1070 && ++numbers === 2) return tk.int(i) === 1
  }
  return false
}

/** Whether a window on the model doesn't look at it from above. */
export function isSideView(rec: Rec): boolean {
  const up = rec.num(36, 1)
  // Turning a view to and fro leaves a trace of rounding.
  return up < 0 || Math.hypot(rec.num(16), rec.num(26)) > 1e-6 * up
}

/** What an object of the OBJECTS section was for, when nothing reads it. */
export function lossOfObject(rec: Rec): Loss | null {
  switch (rec.type) {
    case 'DICTIONARY':
      if (rec.all(3).some((name) => WINDOW_LOOK.test(name))) return 'windowLook'
      // What changes such a block is a graph. Solids have graphs, too.
      return rec.all(3).includes('ACAD_ENHANCEDBLOCK') ? 'dynamicBlock' : null
    case 'ACDBDICTIONARYWDFLT':
      return rec.all(3).some((name) => !/^normal$/i.test(name)) ? 'plotStyle' : null
    case 'GROUP':
      return rec.has(340) ? 'group' : null
    case 'ACDBASSOC2DCONSTRAINTGROUP':
      return 'constraints'
    case 'ACDBASSOCARRAYACTIONBODY':
      return 'array'
    case 'GEODATA':
      return 'geodata'
    case 'FIELD':
      // A text's field holds those of its parts.
      return rec.str(1) === '_text' ? 'field' : null
    case 'MLEADERSTYLE':
      return USUAL_STYLE.test(rec.str(3)) ? null : 'mleaderStyle'
    default:
      return null
  }
}
