import fc from 'fast-check'
import { describe, expect, it } from 'vitest'
import { addEntity, addLayer, deepCopy, getEntity, newDocument } from './document.ts'
import { makeCircle, makeInsert, makeLine } from './entities.ts'
import { type ChangeInfo, Session, type Tx, UNDO_LIMIT } from './session.ts'
import type { Document, Entity } from './types.ts'

const line = () => makeLine({ x: 0, y: 0 }, { x: 1, y: 0 })

/** A space that shares the drawing's tables and has an entity list of its own. */
function space(root: Document, entities: Entity[] = []): Document {
  return Object.create(root, {
    modelDoc: { value: root },
    entities: { value: entities },
    nextId: {
      get: () => root.nextId,
      set: (id: number) => {
        root.nextId = id
      },
    },
  })
}

function drawing(lines = 0): Session {
  const doc = newDocument()
  for (let i = 0; i < lines; i++) addEntity(doc, line())
  return new Session(doc)
}

/** The ids as listed, for comparing places. */
const ids = (doc: Document) => doc.entities.map((e) => e.id)
const nothing = () => {}

describe('any run of edits in several spaces', () => {
  /** Everything a step can touch; the entities themselves, to tell objects apart. */
  const state = (root: Document, spaces: Document[]) => ({
    entities: spaces.map((doc) => [...doc.entities]),
    records: spaces.map((doc) => deepCopy(doc.entities)),
    tables: deepCopy([root.layers, root.blocks, root.dimStyles ?? new Map(), root.views]).map(
      (table) => [...(table ?? [])],
    ),
    units: root.units,
    ltscale: root.header.ltscale ?? 1,
  })
  type Edit = (tx: Tx, other: Document, n: number) => void
  const at = (doc: Document, n: number) => doc.entities[n % (doc.entities.length || 1)]
  const name = (n: number) => `N${n % 5}`
  const edits: Record<string, Edit> = {
    add: (tx) => tx.add(line()),
    remove: (tx, _, n) => tx.remove(ids(tx.doc).filter((id) => (id + n) % 3 === 0)),
    exchange: (tx, _, n) => {
      const old = ids(tx.doc).filter((id) => (id + n) % 3 === 0)
      tx.exchange(new Map(old.map((id) => [id, id % 2 ? [line(), line()] : []])))
    },
    replace: (tx, _, n) => {
      const old = at(tx.doc, n)
      if (old) tx.replace({ ...makeCircle({ x: n, y: 0 }, 1), id: old.id })
    },
    replaceElsewhere: (tx, other, n) => {
      const old = at(other, n)
      if (old) tx.set(other.entities, n % other.entities.length, { ...old, color: n })
    },
    clearElsewhere: (tx, other, n) => {
      tx.set(
        other,
        'entities',
        other.entities.filter((e) => (e.id + n) % 4),
      )
    },
    order: (tx) => tx.order([...tx.doc.entities].reverse()),
    props: (tx, _, n) => {
      const entity = at(tx.doc, n)
      if (entity) tx.props(entity, { ltscale: n })
    },
    layer: (tx, _, n) => tx.layer(name(n), n % 2 ? { color: n } : null),
    block: (tx, _, n) => {
      tx.block(name(n), n % 2 ? { name: name(n), base: { x: n, y: 0 }, entities: [] } : null)
    },
    dimStyle: (tx, _, n) => tx.dimStyle(name(n), n % 2 ? { name: name(n), DIMTXT: n } : null),
    view: (tx, _, n) => {
      const view = {
        name: name(n),
        center: { x: n, y: 0 },
        width: 1,
        height: 1,
        twist: 0,
        space: '',
      }
      tx.set(tx.root.views!, name(n), n % 2 ? view : undefined, false)
    },
    header: (tx, _, n) => tx.header({ units: n % 4, ltscale: (n % 3) + 1 }),
  }
  const edit = fc.record({
    kind: fc.constantFrom(...Object.keys(edits)),
    n: fc.nat(40),
  })
  const move = fc.oneof(
    { weight: 5, arbitrary: fc.record({ edits: fc.array(edit, { maxLength: 5 }), at: fc.nat(2) }) },
    { weight: 4, arbitrary: fc.constantFrom('undo', 'redo', 'save', 'fold', 'merge', 'throw') },
  )

  it('is undone and redone exactly, and is dirty unless the saved state is back', () => {
    fc.assert(
      fc.property(fc.array(move, { maxLength: 40 }), (moves) => {
        const session = drawing(6)
        const root = session.doc
        root.views = new Map()
        const spaces = [root, space(root, [line(), line()]), space(root)]
        spaces[1].entities.forEach((e) => {
          e.id = root.nextId++
        })
        // The states before the first step and after each, along the undo and then the redo stack.
        let states = [state(root, spaces)]
        let saved: object | null = states[0]
        const here = () => session.undoStack.length
        const check = () => {
          const now = state(root, spaces)
          expect(now).toEqual(states[here()])
          now.entities.forEach((list, i) => {
            list.forEach((e, j) => {
              expect(e).toBe(states[here()].entities[i][j])
            })
          })
          expect(session.dirty).toBe(states[here()] !== saved)
        }
        const run = (list: { kind: string; n: number }[], where: number, fails = false) => {
          session.doc = spaces[where]
          const before = here()
          session.transact('Edit', (tx) => {
            for (const { kind, n } of list) edits[kind](tx, spaces[(where + 1) % 3], n)
            if (fails) throw new Error('no')
          })
          if (here() > before) states = [...states.slice(0, here()), state(root, spaces)]
        }
        for (const one of moves) {
          const depth = here()
          if (one === 'undo') expect(session.undo()).toBe(depth > 0)
          else if (one === 'redo') expect(session.redo()).toBe(states.length > depth + 1)
          else if (one === 'save') {
            session.markSaved()
            saved = states[depth]
          } else if (one === 'fold') {
            if (session.fold(session.undoStack.at(-2))) states.splice(depth - 1, 1)
          } else if (one === 'merge') {
            if (session.merge(3, 'Merged')) states.splice(depth - 2, 2)
          } else if (one === 'throw') {
            const all = Object.keys(edits).map((kind) => ({ kind, n: depth + 2 }))
            expect(() => run(all, depth % 3, true)).toThrow('no')
          } else run(one.edits, one.at)
          check()
        }
        while (session.undo()) check()
        while (session.redo()) check()
      }),
      { numRuns: 300 },
    )
  })
})

it('takes a layer away again that drawing on it brought', () => {
  const s = drawing()
  s.transact('Draw', (tx) => tx.add({ ...line(), layer: 'Undone' }))
  expect(s.doc.layers.has('Undone')).toBe(true)
  s.undo()
  expect([...s.doc.layers.keys()]).toEqual(['0'])
  s.redo()
  expect(s.doc.layers.has('Undone')).toBe(true)
})

describe('the saved state', () => {
  it('is gone for good when the first of too many steps is dropped', () => {
    const session = drawing()
    for (let i = 0; i <= UNDO_LIMIT; i++) session.transact('Draw', (tx) => tx.add(line()))
    while (session.undo());
    expect([session.doc.entities.length, session.dirty]).toEqual([1, true])
  })

  it('is left by what an older step absorbs', () => {
    const session = drawing()
    session.transact('Donut', (tx) => tx.add(line()))
    const first = session.undoStack[0]
    session.markSaved()
    session.transact('Donut', (tx) => tx.add(line()))
    expect([session.fold(first), session.undoStack.length, session.dirty]).toEqual([true, 1, true])
  })

  it('is the one being written, not the one reached meanwhile', () => {
    const session = drawing()
    const written = session.topStep
    session.transact('Draw', (tx) => tx.add(line()))
    session.markSaved(written)
    expect(session.dirty).toBe(true)
  })
})

describe('a change is announced', () => {
  const cases: [string, (tx: Tx) => unknown, Partial<ChangeInfo>][] = [
    ['units', (tx) => tx.header({ units: 4 }), { ids: [], structure: false }],
    ['linetype scale', (tx) => tx.header({ ltscale: 2 }), { structure: true }],
    ['a named view', (tx) => tx.set(tx.root, 'views', new Map(), false), { structure: false }],
    ['an added layer', (tx) => tx.layer('A', {}), { structure: true }],
    [
      'objects that change in any order, some of them twice',
      (tx) => [2, 5, 1, 3, 5, 2, 4, 3].map((id) => tx.replace({ ...line(), id })),
      { ids: [1, 2, 3, 4, 5], structure: false },
    ],
    ['erasing', (tx) => tx.remove([2, 3, 99]), { ids: [2, 3], structure: false }],
  ]
  it.each(cases)('for %s, alike when done, undone and redone', (_, change, expected) => {
    const session = drawing(5)
    const seen: ChangeInfo[] = []
    session.onChange = (info) => seen.push(info)
    session.transact('Edit', change)
    session.undo()
    session.redo()
    const common = { ...expected, label: 'Edit', doc: session.doc }
    const sorted = seen.map((info) => ({ ...info, ids: info.ids.sort() }))
    expect(sorted).toMatchObject(['do', 'undo', 'redo'].map((kind) => ({ ...common, kind })))
  })

  it('only when there is one, and redo survives its absence', () => {
    const session = drawing(1)
    session.transact('Erase', (tx) => tx.remove([1]))
    session.undo()
    session.onChange = () => expect.fail('nothing changed')
    session.transact('Erase', (tx) => [tx.remove([5]), tx.replace({ ...line(), id: 5 })])
    session.transact('Nothing', nothing)
    expect([session.canUndo, session.canRedo]).toEqual([false, true])
  })
})

describe('a block editor', () => {
  function editing() {
    const drawn = drawing(1)
    const copy = { ...line(), id: 1 }
    const insert = { ...makeInsert('B', { x: 0, y: 0 }), id: 2 }
    const doc = Object.create(drawn.doc, {
      modelDoc: { value: drawn.doc },
      entities: { value: [copy, insert] },
      nextId: { value: 3, writable: true },
    }) as Document
    return { drawn, copy, session: new Session(doc, { tableSession: drawn }) }
  }

  it('keeps its entities and gives tables and other objects to the drawing', () => {
    const { drawn, copy, session } = editing()
    const shared = drawn.doc.entities[0]
    session.transact('Rename', (tx) => {
      tx.layer('A', {})
      tx.props(shared, { layer: 'A' })
      tx.props(copy, { layer: 'A' })
      tx.set(tx.doc, 'views', new Map())
    })
    expect(drawn.undoStack[0].ops.map((op) => op.k)).toEqual(['layer', 'props', 'set'])
    expect(session.undoStack[0].ops.map((op) => op.k)).toEqual(['props'])
    expect(drawn.doc.views).toBeInstanceOf(Map)
    drawn.undo()
    expect([shared.layer, copy.layer, drawn.doc.layers.size]).toEqual(['0', 'A', 1])
  })

  it('redraws for a change of the drawing alone, and takes both back on an error', () => {
    const { drawn, session } = editing()
    const seen: ChangeInfo[] = []
    session.onChange = (info) => seen.push(info)
    session.transact('Layer', (tx) => tx.layer('A', {}))
    expect(seen).toMatchObject([{ ids: [], structure: true, kind: 'do', doc: session.doc }])
    expect([drawn.undoStack.length, session.undoStack.length]).toEqual([1, 0])
    const failing = (tx: Tx) => {
      tx.layer('A', null)
      tx.remove([1])
      throw new Error('no')
    }
    expect(() => session.transact('Layer', failing)).toThrow('no')
    expect([ids(session.doc), drawn.doc.layers.has('A')]).toEqual([[1, 2], true])
  })
})

it('changes, erases and restores 100,000 entities in linear time', () => {
  const session = drawing(100_000)
  const { doc } = session
  const all = ids(doc)
  const started = process.cpuUsage()
  session.transact('Move', (tx) => {
    for (const id of all) tx.replace({ ...getEntity(doc, id)!, color: 1 })
  })
  session.transact('Erase', (tx) => tx.remove(all.filter((id) => id % 2)))
  session.transact('Draw', (tx) => {
    for (const id of all) tx.add({ ...line(), id: id + 200_000 })
  })
  while (session.undo());
  while (session.redo());
  while (session.undo());
  expect(ids(doc)).toEqual(all)
  // About a second; looking through the list for each entity would take minutes.
  expect(process.cpuUsage(started).user).toBeLessThan(20_000_000)
})

it('restores thousands of purged entries at their places in one pass', () => {
  const session = drawing()
  const { layers } = session.doc
  for (let i = 0; i < 20_000; i++) addLayer(session.doc, { name: `L${i}` })
  const names = [...layers.keys()]
  session.transact('Purge', (tx) => {
    for (const name of names.slice(1).sort()) tx.set(layers, name)
  })
  const started = process.cpuUsage()
  session.undo()
  expect([...layers.keys()]).toEqual(names)
  expect(process.cpuUsage(started).user).toBeLessThan(10_000_000)
})
