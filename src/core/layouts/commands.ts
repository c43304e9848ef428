/**
 * Adding, copying, renaming, deleting and ordering layouts, each as one undo step. The list is kept in the
 * order of the tabs. What a name or a request can't do is thrown as the sentence to show.
 */
import { separateMarkups } from '../markups/copies.ts'
import { cloneEntity, deepCopy, rootOf } from '../model/document.ts'
import { renameKept } from '../model/keptRecords.ts'
import { newLayout, PLOTS_LAYOUT, paperRects } from '../model/layouts.ts'
import { FORBIDDEN_CHARACTERS, hasForbiddenCharacter, nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import type { Box, Document, Layout, PageSetup } from '../model/types.ts'
import { MODEL } from './spaces.ts'
import { relinkClipCopies } from './viewports.ts'

const LONGEST_NAME = 255

const keyOf = (name: string) => nameKey(name.trim())

/** The drawing's layouts in the order of their tabs. */
export function layoutsOf(doc: Document): Layout[] {
  return [...(rootOf(doc).layouts ?? [])].sort((a, b) => a.tab - b.tab)
}

/** Case doesn't matter, unless a file has two names that differ in nothing else. */
export function findLayout(doc: Document, name: string): Layout | null {
  const key = keyOf(name)
  const found = layoutsOf(doc).filter((layout) => keyOf(layout.name) === key)
  return found.find((layout) => layout.name === name) ?? found[0] ?? null
}

/** Why a layout can't have this name; null when it can. `except` may keep its own. */
export function layoutNameError(
  doc: Document,
  name: string,
  except: Layout | null = null,
): string | null {
  const wanted = name.trim()
  if (!wanted) return 'A layout name cannot be empty.'
  if (wanted.length > LONGEST_NAME) return 'A layout name can have at most 255 characters.'
  if (hasForbiddenCharacter(wanted)) {
    return `A layout name cannot contain any of ${FORBIDDEN_CHARACTERS}`
  }
  if (keyOf(wanted) === keyOf(MODEL)) return '"Model" is the name of model space.'
  const key = keyOf(wanted)
  const holder = layoutsOf(doc).find((layout) => layout !== except && keyOf(layout.name) === key)
  return holder ? `A layout named "${holder.name}" already exists.` : null
}

export function nextLayoutName(doc: Document, base = 'Layout'): string {
  return freeName(doc, layoutsOf(doc).length + 1, (n) => `${base}${n}`)
}

export function copyName(doc: Document, { name }: Layout): string {
  return freeName(doc, 2, (n) => `${name} (${n})`)
}

function freeName(doc: Document, from: number, nameOf: (n: number) => string): string {
  let n = from
  while (findLayout(doc, nameOf(n))) n += 1
  return nameOf(n)
}

export function addLayout(s: Session, name = nextLayoutName(s.doc)): Layout {
  const layouts = layoutsOf(s.doc)
  const layout = newLayout(checkedName(s.doc, name), layouts.length + 1)
  s.transact(`New layout ${layout.name}`, (tx) => {
    // Nothing is on it yet that could be seen.
    putList(tx, [...layouts, layout], false)
  })
  return layout
}

/** A copy with all that is on it, right after its source. */
export function copyLayout(s: Session, from: string, name?: string): Layout {
  const source = existing(s.doc, from)
  const wanted = checkedName(s.doc, name ?? copyName(s.doc, source))
  const root = rootOf(s.doc)
  const { entities, ...rest } = source
  const pairs = entities.map((entity) => [entity, cloneEntity(entity, root)] as const)
  relinkClipCopies(pairs)
  const copies = pairs.map(([, entity]) => entity)
  separateMarkups({ ...root, modelDoc: root, entities: copies }, [copies])
  const copy: Layout = {
    ...deepCopy(rest),
    name: wanted,
    block: null,
    entities: copies,
  }
  const layouts = layoutsOf(root)
  layouts.splice(layouts.indexOf(source) + 1, 0, copy)
  s.transact(`Copy layout ${source.name}`, (tx) => putList(tx, layouts))
  return copy
}

/** Its named views, and the note that the file opens on it, go by its name. */
export function renameLayout(s: Session, from: string, to: string): Layout {
  const layout = existing(s.doc, from)
  const name = checkedName(s.doc, to, layout)
  const old = layout.name
  if (name === old) return layout
  const root = rootOf(s.doc)
  const { views, header } = root
  s.transact(`Rename layout ${old}`, (tx) => {
    tx.props(layout, { name })
    for (const [key, view] of views ?? []) {
      if (view.space === old) tx.set(views!, key, { ...view, space: name }, false)
    }
    if (header.activeLayout !== undefined && keyOf(header.activeLayout) === keyOf(old)) {
      tx.props(header, { activeLayout: name })
    }
    renameKept(tx, root, ['LAYOUT', 'SHEET'], old, name)
  })
  return layout
}

export function deleteLayout(s: Session, name: string): Layout {
  const layout = existing(s.doc, name)
  const layouts = layoutsOf(s.doc)
  if (layouts.length <= 1) throw new Error('A drawing keeps at least one layout.')
  const { views } = rootOf(s.doc)
  s.transact(`Delete layout ${layout.name}`, (tx) => {
    putList(
      tx,
      layouts.filter((other) => other !== layout),
    )
    for (const [key, { space }] of [...(views ?? [])]) {
      if (space === layout.name) tx.set(views!, key, undefined, false)
    }
  })
  return layout
}

/** Moves a layout by so many tabs; false when it can't go there. */
export function moveLayout(s: Session, name: string, delta: number): boolean {
  const layout = findLayout(s.doc, name)
  if (!layout) return false
  const layouts = layoutsOf(s.doc)
  const from = layouts.indexOf(layout)
  const to = from + delta
  if (to === from || !(to in layouts)) return false
  layouts.splice(from, 1)
  layouts.splice(to, 0, layout)
  s.transact(`Move layout ${layout.name}`, (tx) => putList(tx, layouts))
  return true
}

/** Merges these fields into the layout's page setup. What is drawn keeps its place on the paper. */
export function setPageSetup(s: Session, name: string, plot: Partial<PageSetup>): Layout {
  const layout = existing(s.doc, name)
  s.transact(`Page setup ${layout.name}`, (tx) => {
    const { limMin, limMax } = limitsFor({ ...layout.plot, ...plot }, layout)
    tx.set(layout, 'limMin', limMin)
    tx.set(layout, 'limMax', limMax)
    tx.set(layout, 'plot', { ...layout.plot, ...plot })
  })
  return layout
}

/** Unless the whole layout is plotted, its limits tell where the paper lies. */
function limitsFor(plot: PageSetup, layout: Layout): Pick<Layout, 'limMin' | 'limMax'> {
  if (plot.plotType === PLOTS_LAYOUT) return limitsOf(paperRects({ ...layout, plot }).sheet)
  const origin = { x: 0, y: 0 }
  const atOrigin = { ...plot, plotType: PLOTS_LAYOUT, origin, imageOrigin: origin }
  const { sheet } = paperRects({ ...layout, plot: atOrigin })
  const { minx: x, miny: y } = paperRects(layout).printable
  return limitsOf({
    minx: sheet.minx + x,
    miny: sheet.miny + y,
    maxx: sheet.maxx + x,
    maxy: sheet.maxy + y,
  })
}

function limitsOf({ minx, miny, maxx, maxy }: Box): Pick<Layout, 'limMin' | 'limMax'> {
  return { limMin: { x: minx, y: miny }, limMax: { x: maxx, y: maxy } }
}

function existing(doc: Document, name: string): Layout {
  const layout = findLayout(doc, name)
  if (!layout) throw new Error(`There is no layout "${name}".`)
  return layout
}

function checkedName(doc: Document, name: string, except: Layout | null = null): string {
  const error = layoutNameError(doc, name, except)
  if (error) throw new Error(error)
  return name.trim()
}

/** The file keeps the layouts in the order of the list, the tabs in that of their numbers. */
function putList(tx: Tx, layouts: Layout[], rebuild = true): void {
  tx.set(tx.root, 'layouts', layouts, rebuild)
  layouts.forEach((layout, i) => {
    if (layout.tab !== i + 1) tx.props(layout, { tab: i + 1 })
  })
}
