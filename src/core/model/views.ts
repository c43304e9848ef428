/** Named views: saved windows onto model space or a layout, and their records in a DXF file. */
import { rootOf } from './document.ts'
import { hasForbiddenCharacter, nameKey } from './names.ts'
import type { Session } from './session.ts'
import type {
  Box,
  DisplayView,
  Document,
  Layout,
  NamedView,
  Pair,
  Point,
  RawPair,
} from './types.ts'

const DEG = Math.PI / 180

/** Our own extended data, which names the layout that a view shows. */
export const VIEWED_LAYOUT = 'QUILLMERE'

/**
 * Hands out the live map, not a copy, and creates it on first use, even when the caller only wants
 * to look something up.
 */
function viewsOf(doc: Document): Map<string, NamedView> {
  const root = rootOf(doc)
  root.views ??= new Map()
  return root.views
}

/**
 * Every lookup and store goes through this key, so ' Plan ' and 'PLAN' mean the same view.
 */
export function viewKey(name: string): string {
  return nameKey(name.trim())
}

export function findView(doc: Document, name: string): NamedView | undefined {
  return viewsOf(doc).get(viewKey(name))
}

export function viewsIn(doc: Document, space: string): NamedView[] {
  // Sorting works on a fresh array, so the order within the stored map stays as it was.
  const views = [...viewsOf(doc).values()].filter((view) => view.space === space)
  return views.sort((a, b) => a.name.localeCompare(b.name))
}

/** Whether the view looks straight down on the plan; others are kept but never shown. */
export function restorable(view: NamedView): boolean {
  // A view that didn't come from a DXF file has no direction and passes. The length of the
  // direction doesn't matter: (0, 0, 5) passes, while (1, -1, 1) is tilted and (0, 0, -1) looks
  // from below.
  const dir = view.dxf?.dir
  return !dir || (Math.abs(dir.x) < 1e-12 && Math.abs(dir.y) < 1e-12 && dir.z > 0)
}

export function validViewName(name: string): boolean {
  // Blanks at the ends don't count towards the length, so a name of blanks alone is refused.
  const { length } = name.trim()
  return length >= 1 && length <= 255 && !hasForbiddenCharacter(name)
}

export function viewFromScreen(name: string, display: DisplayView, space = 'model'): NamedView {
  // Pixels divided by zoom give drawing units: a display 10 pixels wide at zoom 2 shows 5 units.
  // The display's rotation is in radians, the twist in degrees.
  return {
    name: name.trim(),
    center: { x: display.cx, y: display.cy },
    width: display.width / display.zoom,
    height: display.height / display.zoom,
    twist: space === 'model' ? (display.rot ?? 0) / DEG : 0,
    space,
  }
}

export function viewFromBox(name: string, box: Box, space = 'model'): NamedView {
  // The corners may come in either order. A box without width or height still gives a view, but
  // saveView refuses to store it.
  return {
    name: name.trim(),
    center: { x: (box.minx + box.maxx) / 2, y: (box.miny + box.maxy) / 2 },
    width: Math.abs(box.maxx - box.minx),
    height: Math.abs(box.maxy - box.miny),
    twist: 0,
    space,
  }
}

export function viewBox({ center, width, height }: NamedView): Box {
  // The twist plays no part: for a turned view this is the rectangle before turning.
  return {
    minx: center.x - width / 2,
    miny: center.y - height / 2,
    maxx: center.x + width / 2,
    maxy: center.y + height / 2,
  }
}

/** The display view that shows all of a named view on a canvas of this size in pixels. */
function screenFromView(view: NamedView, width: number, height: number): DisplayView {
  // The smaller ratio wins so that neither side is cut off: a 20 by 10 view on 800 by 600 pixels
  // gets min(40, 60) = 40 and fills 400 of the 600 pixels in height. Both sizes of the view must
  // be above zero, which saveView and viewFromDxf see to.
  return {
    cx: view.center.x,
    cy: view.center.y,
    zoom: Math.min(width / view.width, height / view.height),
    width,
    height,
    rot: view.space === 'model' ? view.twist * DEG : 0,
  }
}

export function restoreView(
  doc: Document,
  name: string,
  width: number,
  height: number,
): DisplayView | undefined {
  const view = findView(doc, name)
  // A missing view and one that can't be shown in plan both give undefined, so callers can't tell
  // them apart here.
  return view && restorable(view) ? screenFromView(view, width, height) : undefined
}

/** Creates the view, or replaces the one of its name. */
export function saveView(
  session: Session,
  view: Omit<NamedView, 'twist' | 'space'> & Partial<NamedView>,
): NamedView {
  if (!validViewName(view.name)) throw new Error(`"${view.name}" is not a valid view name.`)
  // Asking for "above zero" and negating it also refuses NaN, which `<= 0` would let through.
  if (!(view.width > 0 && view.height > 0)) throw new Error('A view needs a width and a height.')
  // The centre is copied so that a caller who later moves its own point doesn't move the stored
  // one. A `dxf` part is still shared with the argument.
  const stored: NamedView = {
    ...view,
    twist: view.twist ?? 0,
    space: view.space ?? 'model',
    name: view.name.trim(),
    center: { x: view.center.x, y: view.center.y },
  }
  const views = viewsOf(session.doc)
  session.transact(`Save view ${stored.name}`, (tx) => {
    tx.set(views, viewKey(stored.name), stored, false)
  })
  return stored
}

export function renameView(session: Session, from: string, to: string): NamedView {
  const views = viewsOf(session.doc)
  const view = views.get(viewKey(from))
  if (!view) throw new Error(`There is no view "${from}".`)
  if (!validViewName(to)) throw new Error(`"${to}" is not a valid view name.`)
  const name = to.trim()
  // Comparing keys instead of names allows a rename that changes only the case, where the key
  // found is the view's own.
  if (viewKey(to) !== viewKey(from) && views.has(viewKey(to))) {
    throw new Error(`A view named "${name}" already exists.`)
  }
  // A copy, so the object that was stored under the old name stays unaltered.
  const renamed = { ...view, name }
  session.transact(`Rename view ${view.name}`, (tx) => {
    // Removal has to come first: when both names have the same key, the other order would delete
    // the view just renamed.
    tx.set(views, viewKey(from), undefined, false)
    tx.set(views, viewKey(to), renamed, false)
  })
  return renamed
}

export function deleteView(session: Session, name: string): boolean {
  const views = viewsOf(session.doc)
  const view = views.get(viewKey(name))
  // Leaves before the transaction, so deleting an unknown name records nothing.
  if (!view) return false
  session.transact(`Delete view ${view.name}`, (tx) => {
    tx.set(views, viewKey(name), undefined, false)
  })
  return true
}

/** Reads the pairs of a VIEW record; nothing when it has no name or no size. */
export function viewFromDxf(
  pairs: readonly RawPair[],
  layouts: readonly Pick<Layout, 'name' | 'tab'>[] = [],
): NamedView | undefined {
  const groups = new Map<number, string>()
  let layoutName: string | undefined
  // The first 1001 ends the reading, whichever application it names, so the layout is found only
  // if our data comes first. Before that, the first value of a repeated group wins.
  for (const [i, [code, value]] of pairs.entries()) {
    if (code === 1001) {
      // A file has no group for the layout of a paper-space view: our own extended data tells it.
      const next = pairs[i + 1]
      if (value === VIEWED_LAYOUT && next?.[0] === 1000) layoutName = next[1]
      break
    }
    if (!groups.has(code)) groups.set(code, value)
  }
  const number = (code: number, otherwise = 0) => {
    const value = groups.get(code)
    // Number alone would read '0x10' as 16. The pattern refuses such text, and the fallback then
    // applies as it does for a missing group.
    const parsed = value === undefined || /[^\d\s.eE+-]/.test(value) ? Number.NaN : Number(value)
    return Number.isFinite(parsed) ? parsed : otherwise
  }
  const integer = (code: number) => Math.trunc(number(code))
  const name = (groups.get(2) ?? '').trim()
  const height = number(40)
  const width = number(41)
  // A missing or unreadable size has become 0 by now, so it is refused here too.
  if (!name || !(height > 0 && width > 0)) return undefined
  const twist = number(50)
  const target = { x: number(12), y: number(22), z: number(32) }
  const dcs = { x: number(10), y: number(20) }
  const flags = integer(70)
  // The centre is converted to world coordinates, while `dxf` keeps the numbers as read for
  // viewToDxf to write back. Without a direction the defaults give (0, 0, 1), straight down. Bit 1
  // of the flags means paper space.
  return {
    name,
    center: worldCentre(dcs, target, twist),
    width,
    height,
    twist,
    space: flags & 1 ? (layoutName ?? firstLayout(layouts)) : 'model',
    dxf: {
      flags,
      dir: { x: number(11), y: number(21), z: number(31, 1) },
      target,
      dcs,
      lens: number(42, 50),
      front: number(43),
      back: number(44),
      mode: integer(71),
      render: integer(281),
    },
  }
}

function firstLayout(layouts: readonly Pick<Layout, 'name' | 'tab'>[]): string {
  // The lowest tab wins, whatever the order of the list, and the earlier one among equals. An
  // empty list skips the loop and ends in 'Layout1'.
  let first = layouts[0]
  for (const layout of layouts) if (layout.tab < first.tab) first = layout
  return first?.name ?? 'Layout1'
}

function worldCentre(dcs: Point, target: Point, twist: number): Point {
  const co = Math.cos(twist * DEG)
  const si = Math.sin(twist * DEG)
  // Turns the offset by minus the twist and adds the target: with a twist of 90, a target at the
  // origin and an offset of (1, 0), the centre is (0, -1). displayCentre undoes this, so the two
  // must change together.
  return { x: target.x + co * dcs.x + si * dcs.y, y: target.y - si * dcs.x + co * dcs.y }
}

/** The pairs after the record's name; `addApp` registers the application of extended data. */
export function viewToDxf(view: NamedView, addApp: (name: string) => void): Pair[] {
  const { space, twist = 0, dxf = {} } = view
  const { dir = { x: 0, y: 0, z: 1 }, target = { x: 0, y: 0, z: 0 } } = dxf
  const onPaper = space !== 'model'
  const dcs = displayCentre(view, target)
  // Bit 1 follows the view's present space and the other flags stay as read: 5 becomes 4 for a
  // view of model space.
  const pairs: Pair[] = [
    [70, ((dxf.flags ?? 0) & ~1) | (onPaper ? 1 : 0)],
    [40, view.height],
    [10, dcs.x],
    [20, dcs.y],
    [41, view.width],
    [11, dir.x],
    [21, dir.y],
    [31, dir.z],
    [12, target.x],
    [22, target.y],
    [32, target.z ?? 0],
    [42, dxf.lens ?? 50],
    [43, dxf.front ?? 0],
    [44, dxf.back ?? 0],
    [50, twist],
    [71, dxf.mode ?? 0],
    [281, dxf.render ?? 0],
    [72, 0],
  ]
  // Extended data must stay at the end, because viewFromDxf stops reading groups at the first
  // 1001.
  if (onPaper) {
    addApp(VIEWED_LAYOUT)
    pairs.push([1001, VIEWED_LAYOUT], [1000, space])
  }
  return pairs
}

function displayCentre({ center, twist = 0, dxf }: NamedView, target: Point): Point {
  // A view that hasn't moved since it was read writes the very numbers it was read with.
  const was = dxf?.dcs && worldCentre(dxf.dcs, target, twist)
  // Exact comparison works because viewFromDxf got the centre from the same formula and numbers. A
  // tolerance would swallow small moves.
  if (dxf?.dcs && was?.x === center.x && was.y === center.y) return dxf.dcs
  const w = { x: center.x - target.x, y: center.y - target.y }
  const co = Math.cos(twist * DEG)
  const si = Math.sin(twist * DEG)
  // The reverse turn: with a twist of 90 and a target at the origin, (0, -1) gives (1, 0) again.
  return { x: co * w.x - si * w.y, y: si * w.x + co * w.y }
}
