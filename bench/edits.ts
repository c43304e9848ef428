/**
 * Changing, undoing and redoing very many entities, each edit as one step: half the number first, then
 * all, so that a cost that grows faster than the drawing shows.
 *
 *   node scripts/bench.js edits [entities] [runs]
 */
import {
  addEntities,
  applyEditSet,
  eraseEntities,
  moveEntities,
  setEntityProps,
} from '../src/core/edit/editCommands.ts'
import { newDocument } from '../src/core/model/document.ts'
import { makeCircle, makeLine, makePolyline, makeText } from '../src/core/model/entities.ts'
import { Session } from '../src/core/model/session.ts'
import type { Entity } from '../src/core/model/types.ts'

/** Milliseconds, the best of the runs. */
interface EditTimes {
  edit: number
  undo: number
  redo: number
}

/**
 * An edit has to be a single undo step, because measure undoes it with one call and then expects
 * the old entities back. What it returns is ignored.
 */
type Edit = (s: Session, ids: number[]) => unknown

const EDITS: Record<string, Edit> = {
  // The ids double as the numbers from which entityAt makes new entities.
  draw: (s, ids) => addEntities(s, ids.map(entityAt)),
  move: (s, ids) => moveEntities(s, ids, 10, 5),
  copy: (s, ids) => moveEntities(s, ids, 10, 5, { copy: true }),
  properties: (s, ids) => setEntityProps(s, ids, { color: 3, layer: 'New' }),
  // Removes everything and adds as many new entities in the same step.
  replace: (s, ids) => {
    const add = ids.map(entityAt)
    applyEditSet(s, 'Array', { change: [], remove: ids, add })
  },
  // Every other one, so that undo has to put each back between two that stayed.
  erase: (s, ids) =>
    eraseEntities(
      s,
      ids.filter((id) => id % 2),
    ),
}

/**
 * Lays the entities out in rows of 1000 and takes the four kinds in turn. Number 2005 lies at (5,
 * 2) and is a circle, as 2005 % 4 is 1.
 */
function entityAt(i: number): Entity {
  const p = { x: i % 1000, y: Math.floor(i / 1000) }
  const q = { x: p.x + 1, y: p.y }
  switch (i % 4) {
    case 0:
      return makeLine(p, q)
    case 1:
      return makeCircle(p, 0.5)
    case 2:
      return makePolyline([p, q, { x: p.x, y: p.y + 1 }], true)
    default:
      return makeText(p, 0.5, `${i}`)
  }
}

/**
 * The keys join name and size: a count of 5001 gives "move 2501" and "move 5001".
 */
export function measureEdits(count: number, runs: number): Record<string, EditTimes> {
  const times: Record<string, EditTimes> = {}
  for (const size of [Math.ceil(count / 2), count]) {
    for (const [name, edit] of Object.entries(EDITS)) {
      // Infinity lets the first run replace each value. measure writes into this object.
      const best = { edit: Infinity, undo: Infinity, redo: Infinity }
      for (let run = 0; run < runs; run++) measure(edit, size, best)
      times[`${name} ${size}`] = best
    }
  }
  return times
}

/**
 * Every run gets a new document, so no edit meets the history of another.
 */
function measure(edit: Edit, size: number, best: EditTimes): void {
  const doc = newDocument()
  const s = new Session(doc)
  addEntities(
    s,
    Array.from({ length: size }, (_, i) => entityAt(i)),
  )
  // A copy of the list, so that it still shows the old order after the document has changed.
  const before = [...doc.entities]
  const ids = before.map(({ id }) => id)
  const timed = (part: keyof EditTimes, run: () => unknown) => {
    const started = performance.now()
    run()
    best[part] = Math.min(best[part], performance.now() - started)
  }
  timed('edit', () => edit(s, ids))
  const after = [...doc.entities]
  timed('undo', () => s.undo())
  // Checked between the timed parts, so that the check itself is not counted.
  expectSame(doc.entities, before)
  timed('redo', () => s.redo())
  expectSame(doc.entities, after)
}

/**
 * Compares by identity and order: undo and redo must put back the very same objects, and an equal
 * copy counts as a failure.
 */
function expectSame(now: readonly Entity[], then: readonly Entity[]): void {
  if (now.length === then.length && now.every((entity, i) => entity === then[i])) return
  throw new Error('The entities are not those of before.')
}
