/**
 * Layer states: named snapshots of every layer's settings, saved in the drawing and restored under a
 * mask. The group codes of a state are the same in a DXF file and in a .las file, which is handled here
 * as text.
 */
import { aciField, indexBeside, sameColor, trueColor } from './colors.ts'
import { rootOf } from './document.ts'
import { isSameName, nameKey } from './names.ts'
import { integerOf } from './pairValues.ts'
import type { Session, Tx } from './session.ts'
import type { Color, Document, Layer, LayerState, LayerStateEntry, Pair, RawPair } from './types.ts'

/** The settings of a state's mask; `newVp`, `plotStyle` and `currentVp` are stored only. */
export const LS = {
  on: 1,
  frozen: 2,
  locked: 4,
  plot: 8,
  newVp: 16,
  color: 32,
  linetype: 64,
  lineweight: 128,
  plotStyle: 256,
  currentVp: 512,
  transparency: 1024,
} as const

export const LS_ALL = 2047

/** The settings that can be restored, in the order in which they are shown. */
export const LS_PROPS = [
  'on',
  'frozen',
  'locked',
  'plot',
  'color',
  'linetype',
  'lineweight',
  'transparency',
] as const

/** Which settings a restore sets, as stored; all of them when that makes no sense. */
export function restoreMaskFrom(stored: unknown): number {
  return Number.isInteger(stored) ? Number(stored) & LS_ALL : LS_ALL
}

const OPAQUE = 255
/** Marks a group 440 that holds an opacity. */
const HAS_ALPHA = 0x02000000

function layerEntry(layer: Layer): LayerStateEntry {
  return {
    on: layer.visible !== false,
    frozen: !!layer.frozen,
    locked: !!layer.locked,
    plot: layer.plot !== false,
    color: copyColor(layer.color),
    linetype: layer.linetype,
    lineweight: layer.lineweight,
    transparency: layer.alpha ?? OPAQUE,
  }
}

function copyColor(color: Color): Color {
  return typeof color === 'object' ? { ...color } : color
}

/** Layers of external references aren't the drawing's to save or restore. */
function* ownLayers(doc: Document): Generator<Layer, void, void> {
  for (const layer of rootOf(doc).layers.values()) if (!layer.xrefDep) yield layer
}

/** Whether the drawing shows layers that no state holds. */
export function hasReferredLayers(doc: Document): boolean {
  return [...rootOf(doc).layers.values()].some(({ xrefDep }) => xrefDep !== undefined)
}

function snapshot(
  doc: Document,
  name: string,
  description = '',
  currentLayer?: string | null,
): LayerState {
  const layers = new Map<string, LayerStateEntry>()
  for (const layer of ownLayers(doc)) layers.set(layer.name, layerEntry(layer))
  const current = currentLayer ?? rootOf(doc).header.currentLayer ?? '0'
  return { name, description, mask: LS_ALL, currentLayer: current, layers }
}

export function getLayerState(doc: Document, name: string): LayerState | null {
  return rootOf(doc).layerStates?.get(nameKey(name)) ?? null
}

export function listLayerStates(doc: Document): LayerState[] {
  const states = [...(rootOf(doc).layerStates?.values() ?? [])]
  return states.sort((a, b) => a.name.localeCompare(b.name))
}

/** Finds a layer's entry by its exact name, else ignoring case. */
function entryFinder(state: LayerState): (name: string) => LayerStateEntry | undefined {
  const folded = new Map<string, LayerStateEntry>()
  for (const [name, entry] of state.layers) {
    const key = nameKey(name)
    if (!folded.has(key)) folded.set(key, entry)
  }
  return (name) => state.layers.get(name) ?? folded.get(nameKey(name))
}

/** What a restore would set on the layer; empty when it has these settings already. */
function layerChanges(
  doc: Document,
  layer: Layer,
  entry: LayerStateEntry,
  mask: number,
): Partial<Layer> {
  const now = layerEntry(layer)
  const changes: Partial<Layer> = {}
  if (mask & LS.on && now.on !== entry.on) changes.visible = entry.on
  if (mask & LS.frozen && now.frozen !== entry.frozen) changes.frozen = entry.frozen
  if (mask & LS.locked && now.locked !== entry.locked) changes.locked = entry.locked
  if (mask & LS.plot && now.plot !== entry.plot) changes.plot = entry.plot
  if (mask & LS.color && entry.color && !sameColor(now.color, entry.color)) {
    changes.color = copyColor(entry.color)
  }
  if (mask & LS.linetype && entry.linetype) {
    const wanted = nameKey(entry.linetype)
    const known = wanted === 'CONTINUOUS' || rootOf(doc).linetypes.has(wanted)
    if (known && nameKey(now.linetype) !== wanted) changes.linetype = wanted
  }
  if (mask & LS.lineweight && entry.lineweight !== undefined) {
    if (now.lineweight !== entry.lineweight) changes.lineweight = entry.lineweight
  }
  const alpha = entry.transparency ?? OPAQUE
  if (mask & LS.transparency && now.transparency !== alpha) {
    changes.alpha = alpha >= OPAQUE ? undefined : alpha
  }
  return changes
}

/** Whether a restore would leave every layer as it is. */
export function stateMatches(doc: Document, state: LayerState, mask = state.mask): boolean {
  const entryOf = entryFinder(state)
  for (const layer of ownLayers(doc)) {
    const entry = entryOf(layer.name)
    if (!entry) continue
    if (Object.keys(layerChanges(doc, layer, entry, mask & state.mask)).length) return false
  }
  return true
}

function statesIn(tx: Tx, root: Document): Map<string, LayerState> {
  if (!root.layerStates) tx.set(root, 'layerStates', new Map(), false)
  return root.layerStates!
}

/** Saves the layers as they are under a new name, or as the new content of an existing state. */
export function saveLayerState(
  session: Session,
  name: string,
  description?: string | null,
  { currentLayer }: { currentLayer?: string } = {},
): LayerState {
  const root = rootOf(session.doc)
  const old = getLayerState(root, name)
  const state = snapshot(
    root,
    old?.name ?? name,
    description ?? old?.description ?? '',
    currentLayer,
  )
  const label = `${old ? 'Update' : 'Save'} layer state ${state.name}`
  session.transact(label, (tx) => {
    tx.set(statesIn(tx, root), nameKey(state.name), state, false)
  })
  return state
}

/** The current layer, when a restore would freeze it; it stays thawed, and a person should know. */
export function frozenCurrent(
  doc: Document,
  name: string,
  { mask = LS_ALL, currentLayer }: { mask?: number; currentLayer?: string } = {},
): string | null {
  const state = getLayerState(doc, name)
  const layer = currentLayer === undefined ? undefined : rootOf(doc).layers.get(currentLayer)
  if (!state || !layer || layer.xrefDep || layer.frozen) return null
  if (!(mask & state.mask & LS.frozen)) return null
  return entryFinder(state)(layer.name)?.frozen ? layer.name : null
}

/** Restores a state and returns how many layers changed, or -1 when there is no such state. */
export function restoreLayerState(
  session: Session,
  name: string,
  options: { mask?: number; offMissing?: boolean; currentLayer?: string } = {},
): number {
  const { mask = LS_ALL, offMissing = false, currentLayer } = options
  const root = rootOf(session.doc)
  const state = getLayerState(root, name)
  if (!state) return -1
  const entryOf = entryFinder(state)
  return session.transact(`Restore layer state ${state.name}`, (tx) => {
    let changed = 0
    for (const layer of [...ownLayers(root)]) {
      const entry = entryOf(layer.name)
      const changes = entry ? layerChanges(root, layer, entry, mask & state.mask) : {}
      if (!entry && offMissing && layer.visible !== false) changes.visible = false
      if (changes.frozen && layer.name === currentLayer) delete changes.frozen
      if (!Object.keys(changes).length) continue
      tx.layer(layer.name, changes)
      changed++
    }
    return changed
  })
}

export function renameLayerState(session: Session, name: string, to: string): boolean {
  const root = rootOf(session.doc)
  const state = getLayerState(root, name)
  const renamed = to.trim()
  const other = getLayerState(root, renamed)
  if (!state || !renamed || (other && other !== state)) return false
  session.transact(`Rename layer state ${state.name}`, (tx) => {
    const states = statesIn(tx, root)
    tx.set(states, nameKey(name), undefined, false)
    tx.set(states, nameKey(renamed), { ...state, name: renamed }, false)
  })
  return true
}

/** The states follow a layer to its new name; `names` tells which of their names mean that layer. */
export function relabelInStates(
  tx: Tx,
  root: Document,
  names: (layer: string) => boolean,
  to: string,
): void {
  for (const [key, state] of root.layerStates ?? []) {
    const old = [...state.layers.keys()].find(names)
    const isCurrent = names(state.currentLayer)
    if (old === undefined && !isCurrent) continue
    const layers = new Map<string, LayerStateEntry>()
    for (const [name, entry] of state.layers) {
      if (name === old) layers.set(to, entry)
      // An earlier layer of the new name is gone, and its settings are not for this one.
      else if (old === undefined || !isSameName(name, to)) layers.set(name, entry)
    }
    const currentLayer = isCurrent ? to : state.currentLayer
    tx.set(root.layerStates!, key, { ...state, layers, currentLayer }, false)
  }
}

export function deleteLayerState(session: Session, name: string): boolean {
  const root = rootOf(session.doc)
  const state = getLayerState(root, name)
  if (!state) return false
  session.transact(`Delete layer state ${state.name}`, (tx) => {
    tx.set(statesIn(tx, root), nameKey(name), undefined, false)
  })
  return true
}

/** Takes over states; `overwrite` decides about each whose name is in use. Returns the names taken. */
export function importLayerStates(
  session: Session,
  states: readonly LayerState[],
  overwrite: (name: string) => boolean = () => false,
): string[] {
  const root = rootOf(session.doc)
  const taken = states.filter(({ name }) => !getLayerState(root, name) || overwrite(name))
  if (!taken.length) return []
  session.transact('Import layer states', (tx) => {
    const table = statesIn(tx, root)
    for (const state of taken) tx.set(table, nameKey(state.name), state, false)
  })
  return taken.map(({ name }) => name)
}

/** The group codes of a state, as its XRECORD and a .las file hold them. */
export function layerStateTags(state: LayerState): Pair[] {
  const pairs: Pair[] = [
    [91, state.mask ?? LS_ALL],
    [301, state.description ?? ''],
    [290, state.vpFlag ?? 0],
    [302, state.currentLayer ?? '0'],
    ...(state.extra ?? []),
  ]
  for (const [name, entry] of state.layers) {
    const index = colorIndex(indexBeside(entry.color))
    const flags =
      ((entry.flags ?? 0) & ~15) |
      (entry.on ? 0 : 1) |
      (entry.frozen ? 2 : 0) |
      (entry.locked ? 4 : 0) |
      (entry.plot ? 8 : 0)
    pairs.push([8, name], [90, flags], [62, index])
    if (typeof entry.color === 'object') {
      const { r, g, b } = entry.color
      pairs.push([92, r * 65536 + g * 256 + b])
    }
    const { lineweight = -3, transparency = OPAQUE } = entry
    pairs.push(
      [370, lineweight < 0 ? lineweight : Math.round(lineweight * 100)],
      [6, entry.linetype ?? 'Continuous'],
      [2, entry.plotStyle ?? `Color_${index}`],
      [440, transparency >= OPAQUE ? 0 : HAS_ALPHA + transparency],
      ...(entry.extra ?? []),
    )
  }
  return pairs
}

function colorIndex(value: number): number {
  return Math.abs(value) % 256 || 7
}

export function layerStateFromTags(name: string, pairs: readonly Pair[]): LayerState {
  const state: LayerState = {
    name,
    description: '',
    mask: LS_ALL,
    currentLayer: '0',
    layers: new Map(),
  }
  let entry: LayerStateEntry | null = null
  /** Older records hold the plot style in group 1; several of them say nothing. */
  let oldStyles: string[] = []
  const endEntry = () => {
    if (entry && entry.plotStyle === undefined && oldStyles.length === 1) {
      entry.plotStyle = oldStyles[0]
    }
    oldStyles = []
  }
  for (const [code, value] of pairs) {
    const text = String(value)
    if (code === 8) {
      endEntry()
      entry = {
        on: true,
        frozen: false,
        locked: false,
        plot: true,
        color: 7,
        linetype: 'Continuous',
        lineweight: -3,
        transparency: OPAQUE,
      }
      state.layers.set(text, entry)
    } else if (!entry) readHeaderGroup(state, code, text)
    else if (code === 1) {
      if (entry.plotStyle === undefined) oldStyles.push(text)
    } else readEntryGroup(entry, code, text)
  }
  endEntry()
  // Nothing can be said of a layer that is gone.
  state.layers.delete('')
  return state
}

function readHeaderGroup(state: LayerState, code: number, text: string): void {
  if (code === 91) state.mask = integerOf(text, 0)
  else if (code === 301) state.description = text
  else if (code === 302) state.currentLayer = text
  else if (code === 290) state.vpFlag = integerOf(text, 0)
  else {
    state.extra ??= []
    state.extra.push([code, text])
  }
}

function readEntryGroup(entry: LayerStateEntry, code: number, text: string): void {
  const number = integerOf(text, 0)
  if (code === 90) {
    entry.on = !(number & 1)
    entry.frozen = (number & 2) !== 0
    entry.locked = (number & 4) !== 0
    entry.plot = (number & 8) !== 0
    if (number & ~15) entry.flags = number & ~15
  } else if (code === 62) {
    if (typeof entry.color === 'number') entry.color = colorIndex(number)
  } else if (code === 92) {
    entry.color = trueColor(number, aciField(entry.color))
  } else if (code === 370) entry.lineweight = number < 0 ? number : number / 100
  else if (code === 6) entry.linetype = text
  else if (code === 440) entry.transparency = number & HAS_ALPHA ? number & 255 : OPAQUE
  else if (code === 2 && entry.plotStyle === undefined) entry.plotStyle = text
  else {
    entry.extra ??= []
    entry.extra.push([code, text])
  }
}

/** Finds the states from the LAYER table's extension dictionary on; null when there are none. */
export function readLayerStates(
  dictionary: string,
  pairsOf: (handle: string) => readonly RawPair[] | null | undefined,
): Map<string, LayerState> | null {
  const find = (handle: string) =>
    pairsOf(
      handle
        .trim()
        .toUpperCase()
        .replace(/^0+(?=.)/, ''),
    )
  const entries = (handle: string): RawEntry[] => dictionaryEntries(find(handle) ?? [])
  const statesEntry = entries(dictionary).find(({ name }) => nameKey(name) === 'ACAD_LAYERSTATES')
  const record = statesEntry && find(statesEntry.handle)
  if (!record) return null
  const states = new Map<string, LayerState>()
  for (const { name, handle } of dictionaryEntries(record)) {
    const pairs = find(handle)
    if (!pairs) continue
    const marker = pairs.findIndex(([code, value]) => code === 100 && value === 'AcDbXrecord')
    const body = pairs.slice(marker + 1)
    if (body[0]?.[0] === 280) body.shift()
    states.set(nameKey(name), layerStateFromTags(name, body))
  }
  return states
}

interface RawEntry {
  name: string
  handle: string
}

function dictionaryEntries(pairs: readonly RawPair[]): RawEntry[] {
  const entries: RawEntry[] = []
  for (const [i, [code, name]] of pairs.entries()) {
    const next = pairs[i + 1]
    if (code === 3 && (next?.[0] === 350 || next?.[0] === 360))
      entries.push({ name, handle: next[1] })
  }
  return entries
}

/** Reads the text of a .las file. */
export function parseLas(text: string): LayerState[] {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/)
  const records: { type: string; pairs: Pair[] }[] = []
  for (let i = 0; i + 1 < lines.length; i += 2) {
    const code = integerOf(lines[i], null)
    if (code === null) throw notLas()
    if (code === 0) records.push({ type: lines[i + 1].trim(), pairs: [] })
    else records.at(-1)?.pairs.push([code, lines[i + 1]])
  }
  if (records[0]?.type !== 'LAYERSTATEDICTIONARY') throw notLas()
  const states = records.filter(({ type }) => type === 'LAYERSTATE')
  return states.map(({ pairs }) => {
    const name = pairs.find(([code]) => code === 1)
    const rest = pairs.filter((pair) => pair !== name)
    return layerStateFromTags(name ? String(name[1]) : 'Imported', rest)
  })
}

function notLas(): Error {
  return new Error('This is not a layer states (.las) file.')
}

export function exportLas(states: readonly LayerState[]): string {
  const pairs: Pair[] = [[0, 'LAYERSTATEDICTIONARY']]
  for (const state of states) {
    pairs.push([0, 'LAYERSTATE'], [1, state.name], ...layerStateTags(state))
  }
  // A value is one line, whatever was typed into a description.
  const lines = pairs.flatMap(([code, value]) => [
    String(code).padStart(3),
    String(value).replace(/\r\n?|\n/g, ' '),
  ])
  return `\uFEFF${lines.join('\r\n')}\r\n`
}
