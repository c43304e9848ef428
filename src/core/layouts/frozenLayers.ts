/**
 * Layers frozen in single windows of a layout. Names compare without case; a list is never changed in
 * place, because undo steps hold the ones before.
 */
import { rootOf } from '../model/document.ts'
import { nameElsewhere, nameKey } from '../model/names.ts'
import type { Session } from '../model/session.ts'
import type { Document, ViewportEntity } from '../model/types.ts'

export function vpFrozen(
  { frozen }: { readonly frozen: readonly string[] },
  name: string,
): boolean {
  let keys = keysOf.get(frozen)
  if (!keys) {
    keys = new Set(frozen.map(nameKey))
    keysOf.set(frozen, keys)
  }
  return keysFor(name).some((key) => keys.has(key))
}

/** What each list holds: it is asked for every object that is picked through its window. */
const keysOf = new WeakMap<readonly string[], ReadonlySet<string>>()

/** What a list may call the layer: other programs have a name of their own for it. */
const keysFor = (layer: string): string[] => [nameKey(layer), nameKey(nameElsewhere(layer))]

/**
 * The layers of a list such as "A*,Wall?", spelled as the drawing has them, and the plain names that none
 * of them has.
 */
export function matchLayerNames(
  doc: Document,
  list: string,
): { names: string[]; missing: string[] } {
  const names = new Set<string>()
  const missing: string[] = []
  const layers = [...rootOf(doc).layers.keys()]
  for (const item of list.split(',').map((text) => text.trim())) {
    if (!item) continue
    const matched = layers.filter((name) => matches(nameKey(item), nameKey(name)))
    for (const name of matched) names.add(name)
    if (!matched.length && !/[*?]/.test(item)) missing.push(item)
  }
  return { names: [...names], missing }
}

/** Step by step rather than by a regular expression, which some patterns would keep busy for ever. */
function matches(pattern: string, name: string): boolean {
  let at = 0
  let place = 0
  let star = -1
  let starPlace = 0
  while (place < name.length) {
    if (pattern[at] === '*') {
      star = at++
      starPlace = place
    } else if (pattern[at] === '?' || pattern[at] === name[place]) {
      at++
      place++
    } else if (star >= 0) {
      at = star + 1
      place = ++starPlace
    } else return false
  }
  while (pattern[at] === '*') at++
  return at === pattern.length
}

/** Freezes or thaws layers in these windows as one step; answers how many of them changed. */
export function setVpFreeze(
  s: Session,
  viewports: readonly ViewportEntity[],
  names: readonly string[],
  freeze: boolean,
  doc: Document = s.doc,
): number {
  const changes = viewports
    .map(
      (sheetWindow) =>
        [
          sheetWindow,
          freeze ? withFrozen(sheetWindow, names) : withThawed(sheetWindow, names),
        ] as const,
    )
    .filter(([sheetWindow, frozen]) => frozen.length !== sheetWindow.frozen.length)
  if (!changes.length) return 0
  s.transactIn(doc, freeze ? 'Viewport freeze' : 'Viewport thaw', (tx) => {
    for (const [sheetWindow, frozen] of changes) tx.props(sheetWindow, { frozen })
  })
  return changes.length
}

function withFrozen(sheetWindow: ViewportEntity, names: readonly string[]): string[] {
  return [...sheetWindow.frozen, ...names.filter((name) => !vpFrozen(sheetWindow, name))]
}

function withThawed({ frozen }: ViewportEntity, names: readonly string[]): string[] {
  const thawed = new Set(names.flatMap(keysFor))
  return frozen.filter((name) => !thawed.has(nameKey(name)))
}
