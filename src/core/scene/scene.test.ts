/*
 * Builds scenes from small documents made in memory and checks the order, boxes, styles and shapes
 * of the items that come out. Where a scene is patched, the document is changed first and the
 * touched ids are handed to updateScene afterwards, which brings the same scene object up to date.
 * The result is held against literal lists or against a scene built anew from the same document.
 * Ids in a new document count up from 1, so expected numbers can be read as positions until
 * something is erased or reordered. Rows of 50,000 lines serve to reach the behaviour of large
 * drawings.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { boxesTouch } from '../geometry/boxes.ts'
import { pointInPoly } from '../geometry/intersect.ts'
import { DEG } from '../geometry/matrix.ts'
import { OP_Z } from '../geometry/outlines/pathOps.ts'
import { addBlock, addEntity, addLayer, newDocument } from '../model/document.ts'
import {
  entityHead,
  makeArc,
  makeCircle,
  makeHatch,
  makeInsert,
  makeLine,
  makeMText,
  makePoint,
  makePolyline,
  makeRect,
  makeSolid,
  makeText,
  makeXline,
} from '../model/entities.ts'
import { Session } from '../model/session.ts'
import { drain } from '../model/steps.ts'
import type { Entity, HatchLoop, Point } from '../model/types.ts'
import { walkOps } from '../plot/walkOps.ts'
import {
  buildScene,
  buildSceneSteps,
  entitiesLeft,
  entityLookup,
  type Scene,
  updateScene,
  visibleItems,
} from './scene.ts'
import type { PathItem, SceneItem } from './sceneItems.ts'

const at = (x: number, y: number) => ({ x, y })

/**
 * Ids are given by addEntity in the order of the arguments, starting at 1, and the tests rely on
 * that.
 */
function docOf(...entities: Entity[]) {
  const doc = newDocument()
  for (const entity of entities) addEntity(doc, entity)
  return doc
}

/**
 * Line i stands upright at x = i and gets id i + 1, so both its x and its index are one less than
 * its id.
 */
function rowOfLines(count: number) {
  return docOf(...Array.from({ length: count }, (_, i) => makeLine(at(i, 0), at(i, 1))))
}

/**
 * Lists an id once for each of its items, from the lowest to the topmost, so [1, 2, 2, 3, 4] means
 * that entity 2 has two items.
 */
const idsOf = (scene: Scene) => scene.items.map((item) => item.id)

test('a patched entity keeps its place, also with more items than before', () => {
  const doc = rowOfLines(4)
  addBlock(doc, 'PAIR', at(0, 0), [makePoint(at(0, 0)), makePoint(at(1, 1))])
  const scene = buildScene(doc)

  // The new object has to take over id 2, or the scene could not tell that it stands for the same
  // entity.
  doc.entities[1] = { ...makeCircle(at(1, 0), 1), id: 2 }
  updateScene(scene, [2])
  expect(idsOf(scene)).toEqual([1, 2, 3, 4])

  doc.entities[1] = { ...makeInsert('PAIR', at(0, 0)), id: 2 }
  // Naming an id twice must not give its items twice: the block holds two points, so two items are
  // expected, not four.
  updateScene(scene, [2, 2])
  expect(idsOf(scene)).toEqual([1, 2, 2, 3, 4])
  expect(scene.byId.get(2)).toHaveLength(2)

  // The erased entity is gone from the list before its id is reported. It must vanish from items
  // and byId alike, and version has counted the three updates.
  doc.entities.splice(0, 1)
  updateScene(scene, [1])
  expect([idsOf(scene), scene.byId.get(1), scene.version]).toEqual([[2, 2, 3, 4], undefined, 3])
})

test('what an undo brings back lies below what covered it before', () => {
  const doc = rowOfLines(60)
  addBlock(doc, 'PAIR', at(0, 0), [makePoint(at(0, 0)), makePoint(at(1, 1))])
  doc.entities[1] = { ...makeInsert('PAIR', at(0, 0)), id: 2 }
  const scene = buildScene(doc)
  const before = idsOf(scene)
  const [first, pair, third] = doc.entities

  // Entities 2 and 3 leave, a new line is drawn on top, and then both come back at their old
  // places. The new line must stay last, although its items were made before those that return.
  doc.entities.splice(1, 2)
  updateScene(scene, [2, 3])
  const { id } = addEntity(doc, makeLine(at(0, 0), at(1, 1)))
  updateScene(scene, [id])
  doc.entities.splice(0, 1, first, pair, third)
  updateScene(scene, [2, 3])
  expect(idsOf(scene)).toEqual([...before, id])
  expect(scene.count).toBe(before.length + 1)

  // Another look, and back.
  doc.entities[1] = { ...makeCircle(at(1, 0), 1), id: 2 }
  updateScene(scene, [2])
  doc.entities[1] = pair
  updateScene(scene, [2])
  expect(idsOf(scene)).toEqual([...before, id])
  // One point of the pair lies at (0, 0), so a query there shows that the restored items can be
  // found by place and not just listed.
  expect(visibleItems(scene, 0, 0, 0.5, 0.5).map((item) => item.id)).toContain(2)
})

test('an area never ends up above what the document has above it', () => {
  const doc = rowOfLines(60)
  const area = makeSolid([at(0, 0), at(9, 0), at(0, 9)])
  addBlock(doc, 'ROOM', at(0, 0), [area])
  addBlock(doc, 'NUMBERED ROOM', at(0, 0), [area, makePoint(at(1, 1))])
  const room = { ...makeInsert('ROOM', at(0, 0)), id: 2 }
  doc.entities[1] = room
  const scene = buildScene(doc)
  // The insert grows from one item to two. Both must stay between 1 and 3, since an area put at
  // the end would cover the lines that belong above it.
  doc.entities[1] = { ...room, block: 'NUMBERED ROOM' }
  updateScene(scene, [2])
  expect(idsOf(scene).slice(0, 4)).toEqual([1, 2, 2, 3])

  // Erased before the scene was built, and brought back by an undo.
  doc.entities.splice(1, 1)
  const later = buildScene(doc)
  doc.entities.splice(1, 0, room)
  updateScene(later, [2])
  expect(idsOf(later).slice(0, 3)).toEqual([1, 2, 3])
})

// Without extra lines a hundred random runs are compared with a full build after each move. With
// 50,000 lines three runs have to do, and only the order that can be seen is checked.
test.each([
  [0, 100],
  [50_000, 3],
])(
  'beside %i lines, edits, undo and redo leave everything as high as it is in the document',
  (lines, numRuns) => {
    // One random move: n picks the entity and the place of a new insert, made holds up to three
    // areas or lines to put into the document.
    const move = fc.record({
      kind: fc.constantFrom(
        'exchange',
        'replace',
        'move',
        'remove',
        'draw',
        'build',
        'undo',
        'redo',
      ),
      n: fc.nat(20),
      made: fc.array(fc.record({ x: fc.nat(9), isArea: fc.boolean() }), { maxLength: 3 }),
    })
    const room = (x: number) => makeSolid([at(x, 0), at(x + 2, 0), at(x, 2), at(x + 2, 2)])
    const make = ({ x, isArea }: { x: number; isArea: boolean }) =>
      isArea ? room(x) : makeLine(at(x, 1), at(x + 1, 1))
    const box = { minx: 3, miny: 0, maxx: 4, maxy: 1 }
    fc.assert(
      fc.property(fc.array(move, { maxLength: 30 }), (moves) => {
        const doc = docOf(...[0, 1, 2, 3, 4, 5].map((x) => make({ x, isArea: x % 2 > 0 })))
        // Names the blocks by their number of entities: OF 0, OF 1 and OF 2. Below, made.length %
        // 3 picks one, so an insert may have no item, one or two.
        for (const content of [[], [room(0)], [room(0), makeLine(at(0, 1), at(1, 1))]])
          addBlock(doc, `OF ${content.length}`, at(0, 0), content)
        const session = new Session(doc)
        // These start at x = 100, far from the queried box that ends at 12, so they make the
        // drawing large without filling the list that is checked.
        for (let i = 0; i < lines; i++) addEntity(doc, makeLine(at(100 + i, 0), at(100 + i, 1)))
        let scene = buildScene(doc)
        // Reads the variable scene at each call, so that after a 'build' the new scene is the one
        // that gets patched.
        session.onChange = ({ ids, moved }) => updateScene(scene, ids, moved)
        for (const { kind, n, made } of moves) {
          // The || 1 avoids a remainder by zero once everything is removed; id is undefined then,
          // which the branches for exchange and move check or pass on.
          const id = doc.entities[n % (doc.entities.length || 1)]?.id
          if (kind === 'build') scene = buildScene(doc)
          else if (kind === 'undo') session.undo()
          else if (kind === 'redo') session.redo()
          else
            session.transact(kind, (tx) => {
              if (kind === 'remove') tx.remove([id])
              if (kind === 'exchange') tx.exchange(new Map([[id, made.map(make)]]))
              if (kind === 'move' && id)
                tx.move(
                  Int32Array.of(doc.entities.length - 1),
                  [{ ...doc.entities.at(-1)! }],
                  at(0, 0),
                )
              // A 'move' also replaces the picked entity, so one transaction holds both kinds of
              // change.
              if (kind === 'replace' || kind === 'move')
                tx.replace({ ...makeInsert(`OF ${made.length % 3}`, at(n % 9, 0)), id })
              if (kind === 'draw') for (const one of made) tx.add(make(one))
            })
          const shown = visibleItems(scene, -1, -1, 12, 3)
          // In the small drawing the order must equal that of a new scene exactly, and a narrower
          // query must give the same items as filtering the wide one by box.
          if (!lines) {
            expect(idsOf(scene)).toEqual(idsOf(buildScene(doc)))
            const inBox = shown.filter(({ bbox }) => boxesTouch(bbox!, box))
            expect(visibleItems(scene, 3, 0, 4, 1)).toEqual(inBox)
            continue
          }
          const place = new Map(doc.entities.map((entity, i) => [entity.id, i]))
          shown.forEach((lower, i) => {
            for (const upper of shown.slice(i)) {
              // Two outlines may change places unnoticed; order matters only where a fill touches
              // something. An item is also compared with itself and with others of its entity,
              // hence "less than or equal".
              const isHidden = lower.kind === 'fill' || upper.kind === 'fill'
              if (isHidden && boxesTouch(lower.bbox!, upper.bbox!))
                expect(place.get(lower.id)).toBeLessThanOrEqual(place.get(upper.id)!)
            }
          })
        }
      }),
      { numRuns },
    )
  },
)

test('a patched scene is found and measured like a new one', () => {
  const doc = rowOfLines(300)
  const scene = buildScene(doc)
  const found = () => visibleItems(scene, 9.5, 0, 12.5, 1).map((item) => item.id)
  // The box from 9.5 to 12.5 holds the lines at x = 10, 11 and 12, whose ids are 11, 12 and 13.
  expect(found()).toEqual([11, 12, 13])
  doc.entities[11] = { ...makeLine(at(-50, 0), at(-50, 1)), id: 12 }
  doc.entities.pop()
  addEntity(doc, makeLine(at(11, 0), at(12, 5)))
  updateScene(scene, [12, 300, 301])
  expect(found()).toEqual([11, 13, 301])
  expect(scene.bbox).toEqual({ minx: -50, miny: 0, maxx: 298, maxy: 5 })
  // A box around everything must return the list itself, not a copy of it.
  expect(visibleItems(scene, -99, -99, 999, 999)).toBe(scene.items)
})

test('erasing and restoring most of a drawing over and over leaves no long list behind', () => {
  const doc = rowOfLines(15000)
  const scene = buildScene(doc)
  const lines = doc.entities.slice(1)
  const ids = lines.map(({ id }) => id)
  for (let round = 0; round < 4; round++) {
    doc.entities.length = 1
    updateScene(scene, ids)
    doc.entities.push(...lines)
    updateScene(scene, ids)
  }
  // If each round only appended rows, the table would reach 15000 + 4 × 14999 = 74996, so staying
  // below 50000 shows that old rows are dropped on the way.
  expect(scene.table.length).toBeLessThan(50000)
  expect(idsOf(scene)).toEqual([1, ...ids])
  expect(scene.byId.get(9000)).toEqual([scene.items[8999]])
  expect(visibleItems(scene, 8998.5, 0, 8999.5, 1).map(({ id }) => id)).toEqual([9000])
})

test('however many of the entities are gone, the others are found without a search for each', () => {
  const doc = rowOfLines(2000)
  const scene = buildScene(doc)
  const kept = doc.entities.splice(1000)
  let reads = 0
  // Counts each access to the list, its length and methods included.
  const counted = new Proxy(kept, {
    get(list, key) {
      reads++
      return Reflect.get(list, key)
    },
  })
  const ids = Array.from({ length: 2000 }, (_, i) => 2000 - i)
  const left = entitiesLeft({ doc: { ...doc, entities: counted }, finder: scene.finder }, ids)
  expect(left.map(({ id }) => id)).toEqual(ids.slice(0, 1000))
  // Searching the 1000 remaining entities for each of the 1000 missing ids would take about a
  // million reads, twice what is allowed here.
  expect(reads).toBeLessThan(500_000)
})

test('entities are found after the list was shifted, shortened and put in another order', () => {
  const doc = rowOfLines(500)
  const find = entityLookup(buildScene(doc))
  doc.entities.splice(0, 100)
  // After the first 100 are gone each entity sits 100 places earlier than when the lookup was
  // made, and id 50 must give null instead of whatever took its place.
  expect([find(50), find(101)?.id, find(500)?.id]).toEqual([null, 101, 500])
  doc.entities.reverse()
  expect([find(101)?.id, find(450)?.id, find(50)]).toEqual([101, 450, null])
})

test('placeholders count in the extents only while nothing else is there', () => {
  const doc = docOf(makeInsert('SITE', at(1000, 0)))
  // A reference that was not found is shown by a placeholder, marked ui. It sets the extents near
  // x = 1000 until a real line exists, and then no longer counts.
  addBlock(doc, 'SITE').xref = { path: 'site.dxf', flags: 0, overlay: false, status: 'notfound' }
  const scene = buildScene(doc)
  expect(scene.items[0].ui).toBe(true)
  expect(scene.bbox!.minx).toBeGreaterThan(990)
  const { id } = addEntity(doc, makeLine(at(0, 0), at(1, 1)))
  updateScene(scene, [id])
  expect(scene.bbox).toEqual({ minx: 0, miny: 0, maxx: 1, maxy: 1 })
})

test('endless lines have no box; what is infinitely large is left out', () => {
  const scene = buildScene(
    docOf(
      makeXline('XLINE', at(0, 0), at(1, 1))!,
      makeLine(at(-1e308, 0), at(1e308, 0)),
      makeLine(at(Number.NaN, 0), at(1, 1)),
      makeLine(at(5, 5), at(6, 6)),
      makeLine(at(8, 8), at(9, 9)),
    ),
  )
  // Ids 2 and 3 leave no trace: the width of 2e308 overflows to infinity and the other has no
  // number at all. The endless line, id 1, has no box to miss, so it turns up in the query beside
  // 5.
  expect(scene.bbox).toEqual({ minx: 5, miny: 5, maxx: 9, maxy: 9 })
  expect(visibleItems(scene, 8, 8, 8.5, 8.5).map((item) => item.id)).toEqual([1, 5])
})

test('a damaged object is shown, but takes nothing of the view from the others', () => {
  const damaged = () => makeArc(at(5, 1e100), 3, 0, 90)
  const doc = docOf(damaged(), makeLine(at(5, 5), at(6, 6)))
  const scene = buildScene(doc)
  const sound = { minx: 5, miny: 5, maxx: 6, maxy: 6 }
  expect(scene.bbox).toEqual(sound)
  const { id } = addEntity(doc, damaged())
  updateScene(scene, [id])
  // All three entities are counted, yet the extents stay those of the sound line, both after a
  // build and after a patch.
  expect([scene.bbox, scene.count]).toEqual([sound, 3])
})

test('what a block or its layer hides, and which layer its content takes', () => {
  const doc = newDocument()
  addLayer(doc, { name: 'WALLS', color: 1 })
  addLayer(doc, { name: 'OFF', visible: false })
  addLayer(doc, { name: 'ICE', frozen: true })
  doc.layers.get('0')!.frozen = true
  addBlock(doc, 'DOOR', at(0, 0), [
    makeLine(at(0, 0), at(1, 0)),
    makeLine(at(0, 0), at(1, 0), { layer: 'ICE' }),
    makeLine(at(0, 0), at(1, 0), { layer: 'WALLS', color: 0 }),
  ])
  addEntity(doc, makeInsert('DOOR', at(0, 0), { layer: 'WALLS', color: 3 }))
  addEntity(doc, makeInsert('DOOR', at(0, 0), { layer: 'OFF' }))
  addEntity(doc, makeLine(at(0, 0), at(1, 0)))
  const styles = buildScene(doc).items.map((item) => item.style)
  // The first two rows come from the insert on WALLS: content on layer 0 takes that layer and its
  // colour 1, and colour 0 takes the insert's 3. The insert on OFF still shows its line on WALLS,
  // with colour 7. Layer 0 being frozen hides only the last line, which lies on it directly.
  expect(styles.map(({ layerName, aci }) => [layerName, aci])).toEqual([
    ['WALLS', 1],
    ['WALLS', 3],
    ['WALLS', 7],
  ])
})

test('arcs, bands and hatch lines are mirrored with their block', () => {
  const doc = newDocument()
  const square = [at(0, 0), at(9, 0), at(9, 9), at(0, 9)].map((p) => ({ ...p, bulge: 0 }))
  addBlock(doc, 'B', at(0, 0), [
    makeArc(at(0, 0), 2, 0, 90),
    makeHatch([{ pts: square, closed: true }], { solid: false, pattern: 'ANSI31' }),
  ])
  addEntity(doc, makeInsert('B', at(0, 0), { sx: -1 }))
  const [arc, hatch] = buildScene(doc).items
  // Mirroring turns the quarter circle the other way round, hence the minus, and the 45 degrees of
  // ANSI31 become 180 - 45 = 135.
  expect((arc as PathItem).ops.at(-1)).toBe(-Math.PI / 2)
  const zero = expect.closeTo(0)
  expect(arc.bbox).toEqual({ minx: -2, miny: zero, maxx: zero, maxy: 2 })
  expect(hatch.kind === 'hatch' && hatch.lines![0].angle).toBeCloseTo(135)
})

test('fills follow the flat arcs around them, also where a block is clipped', () => {
  const street = [at(0, 0), at(80, 0), at(80, 40)].map((p, i) => ({ ...p, bulge: i ? 0 : 0.1 }))
  // Follows from a chord of 80 and a bulge of 0.1: the arc is 80 × 0.1 / 2 = 4 deep, its radius 80
  // × 1.01 / 0.4 = 202, and its centre lies at 202 - 4 = 198 above the chord's middle.
  const [r, centre] = [202, at(40, 198)]
  const doc = docOf(makeHatch([{ pts: street, closed: true }]))
  addBlock(doc, 'PLAN', at(0, 0), [{ ...makePolyline(street.slice(0, 2)), width: 0.5 }])
  const pts = [at(-10, -10), at(70, -10), at(70, 50), at(-10, 50)]
  const clip = { pts, inverted: false, showFrame: false }
  addEntity(doc, { ...makeInsert('PLAN', at(0, 0)), clip })
  const fills = buildScene(doc).items.flatMap((item) =>
    item.kind === 'hatch' || item.kind === 'fill' ? [item] : [],
  )
  expect(fills).toHaveLength(2)
  for (const { ops, kind } of fills) {
    let last = at(0, 0)
    const lineTo = (x: number, y: number) => {
      const middle = at((last.x + x) / 2, (last.y + y) / 2)
      const isEndOfBand = Math.hypot(last.x - x, last.y - y) < 1
      last = at(x, y)
      const off = Math.abs(Math.hypot(middle.x - centre.x, middle.y - centre.y) - r)
      // The middle of a chord is where it strays furthest from the arc. The hatch must follow the
      // arc itself, the band of width 0.5 runs 0.25 to either side; its short ends and the
      // straight edges are passed over.
      if (middle.y < -1 && !isEndOfBand) expect(off).toBeCloseTo(kind === 'fill' ? 0.25 : 0, 1)
    }
    const moveTo = (x: number, y: number) => {
      last = at(x, y)
    }
    walkOps(ops, { moveTo, lineTo, close() {}, arc() {} })
  }
})

test('a hatch fills as far as its islands and the boxes of its texts let it', () => {
  const box = (from: number, to: number, marks: Partial<HatchLoop> = {}): HatchLoop => ({
    closed: true,
    pts: makeRect(at(from, from), at(to, to)).vertices,
    ...(marks as object),
  })
  // Counts closed rings by their closing ops, which tells how many loops are left as borders of
  // the filled area.
  const rings = (loops: HatchLoop[], islands?: 1 | 2) => {
    const doc = newDocument()
    addEntity(doc, { ...makeHatch(loops), islands })
    const [item] = buildScene(doc).items
    return item.kind === 'hatch' ? item.ops.filter((op) => op === OP_Z).length : 0
  }
  const textBox = box(4.5, 6.5, { textBox: true })
  expect(rings([box(0.5, 9.5), textBox])).toBe(2)
  // This text box lies wholly inside the hole from 2.5 to 8.5, where nothing is filled, so it adds
  // no ring.
  expect(rings([box(0.5, 9.5), box(2.5, 8.5), textBox])).toBe(2)
  // Over the edge of a hole: free in both, and nowhere else.
  const filledAt = (c: number) => {
    const doc = newDocument()
    addEntity(doc, makeHatch([box(0.5, 9.5), box(2.5, 8.5), box(7.5, 9, { textBox: true })]))
    const [item] = buildScene(doc).items
    const rings: Point[][] = []
    walkOps(item.kind === 'hatch' ? item.ops : [], {
      moveTo: (x, y) => rings.push([{ x, y }]),
      lineTo: (x, y) => rings.at(-1)!.push({ x, y }),
      close() {},
      arc() {},
    })
    // A point is filled if an odd number of rings surrounds it. Of the points asked, 5 is in the
    // hole, 8 in hole and text box, 8.7 only in the text box, and all three must be free.
    return rings.filter((ring) => pointInPoly(at(c, c), ring)).length % 2 === 1
  }
  expect([1, 5, 8, 8.7, 9.2].map(filledAt)).toEqual([true, false, false, false, true])
  const nested = [box(0.5, 9.5, { level: 0 }), box(2.5, 8.5, { level: 1 }), box(4.5, 6.5)]
  expect([rings(nested), rings(nested, 1), rings(nested, 2)]).toEqual([3, 2, 1])
})

test('text in a mirrored block can be read and stays in its place', () => {
  const doc = newDocument()
  addBlock(doc, 'B', at(0, 0), [
    makeText(at(1, 2), 1, 'ends at the left'),
    makeText(at(1, 2), 1, 'hangs down', { rot: 90 }),
    makeText(at(1, 2), 1, 'stays around it', { rot: 90, hAlign: 4 }),
    makeMText(at(1, 2), 1, 'top right', { attach: 1 }),
  ])
  addEntity(doc, makeInsert('B', at(0, 0), { sx: -1 }))
  const texts = buildScene(doc).items.map((item) => {
    if (item.kind !== 'text') return null
    const { p, rot, hAlign, vAlign, attach } = item
    return [p.x, Math.round(rot / DEG), hAlign, vAlign, attach]
  })
  // All anchors go from x = 1 to -1 while the rotation is kept. To cover the same place, the level
  // text is aligned right, the upright one changes its vAlign, the centred one needs nothing, and
  // attach goes from 1 to 3.
  expect(texts).toEqual([
    [-1, 0, 2, 0, 1],
    [-1, 90, 0, 3, 1],
    [-1, 90, 4, 0, 1],
    [-1, 0, 0, 0, 3],
  ])
})

test('an object of another program is stretched and mirrored with its block like any other', () => {
  const parts = [makeCircle(at(3, 1), 1), makeText(at(1, 2), 1, 'ends at the left')]
  const shown = (content: Entity[], scales: { sx?: number; sy?: number }) => {
    const doc = newDocument()
    addBlock(doc, 'B', at(0, 0), content)
    addEntity(doc, makeInsert('B', at(0, 0), scales))
    return buildScene(doc).items
  }
  const proxy: Entity = { ...entityHead('PROXY'), name: 'WALL', parts }
  for (const scales of [{ sy: 2 }, { sx: -1 }]) {
    // The same parts, once wrapped and once put straight into the block, must give equal items, so
    // the wrapper may not change how a scale reaches them.
    expect(shown([proxy], scales)).toEqual(shown(parts, scales))
  }
})

test('a closed wide polyline has a band for each segment with a length', () => {
  // The last point repeats the first, so the closing segment has no length and gets no band: three
  // remain of four.
  const ring = makePolyline([at(0, 0), at(9, 0), { ...at(9, 9), bulge: 1 }, at(0, 0)], true)
  ring.width = 2
  const bands = buildScene(docOf(ring)).items
  expect(bands.map((item) => item.kind === 'fill' && item.w)).toEqual([2, 2, 2])
  // Up to the point of the corner, where the next band meets it.
  expect(bands[0].bbox).toEqual({ minx: 0, miny: -1, maxx: 10, maxy: 1 })
})

test('the bands of a stretched ring meet without gaps', () => {
  const doc = newDocument()
  const ring = makePolyline(
    [
      { ...at(-3, 0), bulge: 1 },
      { ...at(3, 0), bulge: 1 },
    ],
    true,
  )
  ring.width = 2
  addBlock(doc, 'RING', at(0, 0), [ring])
  addEntity(doc, makeInsert('RING', at(0, 0), { sx: 2 }))
  const corners = buildScene(doc).items.map((band) => {
    const { ops } = band as PathItem
    // Each band is one move and three lines of three numbers each, so the x of its corners sit at
    // 1, 4, 7 and 10. Rounding to six digits keeps tiny differences from failing the comparison.
    return [1, 4, 7, 10].map((i) => `${ops[i].toFixed(6)} ${ops[i + 1].toFixed(6)}`)
  })
  expect(corners.length).toBeGreaterThan(20)
  for (const [i, [, end, innerEnd]] of corners.entries()) {
    // The remainder joins the last band to the first, since the ring is closed and has to meet
    // there too.
    const [start, , , innerStart] = corners[(i + 1) % corners.length]
    expect([end, innerEnd]).toEqual([start, innerStart])
  }
})

test('hostile blocks end: one inside itself, and an array of ten thousand million cells', () => {
  const doc = newDocument()
  const loop = addBlock(doc, 'LOOP', at(0, 0), [makePoint(at(0, 0)), makeInsert('LOOP', at(1, 0))])
  expect(loop.entities).toHaveLength(2)
  addBlock(doc, 'EMPTY')
  addEntity(doc, makeInsert('LOOP', at(0, 0)))
  const looped = buildScene(doc)
  // The point is shown once, the insert inside its own block is not followed, and cut tells that
  // something was left out.
  expect([looped.count, looped.cut]).toEqual([1, true])
  const many = makeInsert('EMPTY', at(0, 0), { cols: 100000, rows: 100000 })
  // Alone it would show nothing, and be left out at once.
  addEntity(doc, { ...many, attribs: [makeText(at(0, 0), 1, 'A')] })
  let pauses = 0
  const steps = buildSceneSteps(doc)
  // Counting the pauses shows that the build hands back control while it goes through the empty
  // cells, instead of holding the caller until the end.
  for (let step = steps.next(); !step.done; step = steps.next()) pauses++
  expect(pauses).toBeGreaterThan(100)
  expect(drain(buildSceneSteps(newDocument())).bbox).toBeNull()
})

test('a zigzag clipped by a zigzag into millions of pieces shows some of them, and says so', () => {
  const doc = newDocument()
  // Both zigzags have 3999 segments, and nearly each one crosses nearly all of the other's, which
  // makes some 16 million crossings.
  const across = Array.from({ length: 4000 }, (_, i) => at(i % 2 ? 4000 : 0, i))
  const upright = across.map(({ x, y }) => at(y, x))
  addBlock(doc, 'ZIGZAG', at(0, 0), [makePolyline(across)!])
  const clip = { pts: upright, inverted: false, showFrame: true }
  addEntity(doc, { ...makeInsert('ZIGZAG', at(0, 0)), clip })
  const started = process.cpuUsage()
  const scene = buildScene(doc)
  // Measured in microseconds of processor time, so 20 seconds; other work on the machine does not
  // count. The two items expected are the clipped line and the frame of the clip.
  expect(process.cpuUsage(started).user).toBeLessThan(20_000_000)
  expect([scene.count, scene.cut]).toEqual([2, true])
})

test('in a large drawing an outline or a text waits until it is asked for, and is the same then', () => {
  const doc = rowOfLines(50_000)
  addBlock(doc, 'ARC', at(1, 0), [makeArc(at(0, 0), 2, 0, 90)!])
  doc.textStyles.set('SHAPES', {
    name: 'SHAPES',
    font: 'romans.shx',
    height: 0,
    widthFactor: 1,
    oblique: 0,
  })
  const late = [
    makePolyline([at(0, 0), at(3, 4)])!,
    { ...makeInsert('ARC', at(5, 5)), rot: 90, sx: -1 },
    makeLine(at(Number.NaN, 0), at(1, 1)),
    makeText(at(1, 1), 2, 'Pump 7', { rot: 30 }),
    makeText(at(1, 1), 2, 'Pump 7', { style: 'SHAPES' }),
    makeMText(at(2, 2), 1, 'Room\\P12'),
    makeCircle(at(-7, 0), 3),
  ]
  for (const entity of late) addEntity(doc, entity)
  const scene = buildScene(doc)
  expect(scene.bbox!.minx).toBe(-10)
  expect(visibleItems(scene, -9, -1, -8, 1).map(({ id }) => id)).toEqual([50_007])
  // The same seven entities alone make a small drawing, whose items serve as the model for those
  // made late.
  const few = buildScene({ ...doc, entities: doc.entities.slice(-late.length) })
  for (const { id } of late) {
    // Leaves out pos, which depends on how many items lie below and so differs between the two
    // scenes. The line without a number has no items in either and becomes an empty list.
    const placeless = (items: SceneItem[] = []) => items.map(({ pos, ...item }) => item)
    expect(placeless(scene.byId.get(id))).toEqual(placeless(few.byId.get(id)))
  }

  doc.entities.pop()
  updateScene(scene, [50_007])
  expect(visibleItems(scene, -9, -1, -8, 1)).toEqual([])
  expect(scene.bbox!.minx).toBe(0)

  // The splice runs while the arguments are evaluated, so the entities are already gone from the
  // document when updateScene starts. Only 16 are left, and the scene must then equal a small one,
  // pos included.
  updateScene(
    scene,
    doc.entities.splice(0, 49_990).map(({ id }) => id),
  )
  const fresh = buildScene(doc)
  expect(scene.items).toEqual(fresh.items)
  expect(visibleItems(scene, 0, 0, 4, 4)).toEqual(visibleItems(fresh, 0, 0, 4, 4))
})

test('a list of items stays as it was taken while the drawing changes, and keeps nothing it makes', () => {
  const doc = rowOfLines(50_010)
  const scene = buildScene(doc)
  const list = drain(scene.itemList({ minx: 50_004.5, miny: 0, maxx: 1e6, maxy: 1 }))
  const { made } = scene.table
  const erased = doc.entities.splice(50_006, 1)
  updateScene(scene, [erased[0].id])
  // Reads the start x of each item only after the erasure. 50,006 belongs to the erased line and
  // must still be there, because the list was taken before.
  const starts = Array.from({ length: list.length }, (_, i) => (list.at(i) as PathItem).ops[1])
  expect(starts).toEqual([50_005, 50_006, 50_007, 50_008, 50_009])
  // Neither the update nor reading the five items may have changed what the table holds as made.
  expect(scene.table.made).toBe(made)
})
