/*
 * Parses small drawings whose objects follow one another, changes them, saves them, and compares
 * the ties in the written text with the number of losses reported. The drawings are put together
 * from shorthand records that refer to each other by handle. The written text is split into pairs
 * here, not by the parser under test, and a tie counts only if the followed object names its
 * follower, too. Both results come from one helper, so a test can ask for them before a change,
 * after it and after an undo.
 */
import { expect, test } from 'vitest'
import { openBlockEdit, saveBlockEdit, withBlockEdit } from '../blocks/blockEditor.ts'
import { eraseEntities, setEntityProps, setText } from '../edit/editCommands.ts'
import { mirrorEntities, moveEntities, scaleEntities } from '../edit/transformCommands.ts'
import { makeLine } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { Document } from '../model/types.ts'
import { parseDxf } from './read/readDxf.ts'
import { dxfOf } from './shorthand.ts'
import { unkeptObjects } from './write/unwritable.ts'
import { writeDxf } from './write/writeDxf.ts'

/**
 * The handles name who is to be told when the object changes. The group has to stand before the
 * record's first 100, where `recordsOf` looks for it as well.
 */
const informs = (...handles: string[]) =>
  `102={ACAD_REACTORS ${handles.map((handle) => `330=${handle}`).join(' ')} 102=}`
const square = (handle: string, ...followers: string[]) =>
  `LWPOLYLINE 5=${handle} ${informs(...followers)} 100=AcDbEntity 8=0 70=1 10=0 20=0 10=4 20=0 10=4 20=4 10=0 20=4`
/**
 * The path repeats the corners of `square`, and the 330 behind 97=1 names the object it follows.
 * The last point, 2, 3, is the seed that 98=1 announces.
 */
const hatch = (handle: string, followed: string) =>
  `HATCH 5=${handle} 100=AcDbEntity 8=0 2=SOLID 70=1 71=1 91=1 92=23 72=0 73=1 93=4 10=0 20=0 10=4 20=0 10=4 20=4
   10=0 20=4 97=1 330=${followed} 75=1 76=1 47=0.01 98=1 10=2 20=3`
/**
 * It measures the lower side of `square`, from 0, 0 to 4, 0. Its picture is the block *D1, which
 * `drawing` puts into each document.
 */
const dimension = (handle: string) =>
  `DIMENSION 5=${handle} 100=AcDbEntity 8=0 100=AcDbDimension 2=*D1 70=1 10=4 20=-2 11=2 21=-2
   100=AcDbAlignedDimension 13=0 23=0 14=4 24=0`
const leader =
  'LEADER 5=C0 100=AcDbLeader 73=0 74=0 75=1 40=2 41=9 76=3 10=0 20=0 10=8 20=9 10=9 20=9 340=C1 211=-1'
const text = `MTEXT 5=C1 ${informs('C0')} 100=AcDbEntity 10=9 20=9 40=2 1=Oak`
/**
 * Several handles form a path: D0 and then A0 means the square as seen through the viewport.
 */
const point = (...path: string[]) =>
  `1=AcDbOsnapPointRef 72=1 ${path.map((handle) => `331=${handle}`).join(' ')} 73=2 91=1 40=1 10=0 20=0 30=0 75=0`
/**
 * The first two handles, 9F, stand for an owner that the drawings don't contain; the dimension is
 * named by the 330 behind the subclass marker.
 */
const association = (handle: string, follower: string, ...points: string[]) =>
  `DIMASSOC 5=${handle} ${informs('9F')} 330=9F 100=AcDbDimAssoc 330=${follower} 90=3 70=0 71=0 ${points.join(' ')}`

const at = (x: number, y: number) => ({ x, y })
const drawing = (entities: string, { blocks = '', objects = '' } = {}): Document =>
  parseDxf(
    dxfOf(`SECTION 2=BLOCKS BLOCK 2=*D1 LINE 20=-2 11=4 21=-2 ENDBLK ${blocks} ENDSEC
      SECTION 2=ENTITIES ${entities} ENDSEC SECTION 2=OBJECTS ${objects} ENDSEC EOF`),
  )

/** A square with a hatch and a dimension, a leader with its text, and a dimension on a sheet that follows the square. */
const all = () =>
  drawing(
    `${hatch('A1', 'A0')} ${square('A0', 'A1', 'B1', 'B3')} ${dimension('B0')}
     ${leader} ${text}
     VIEWPORT 5=D0 ${informs('B3')} 100=AcDbEntity 67=1 69=2 10=5 20=5 40=9 41=9 45=9 ${dimension('B2').replace('8=0', '67=1 8=0')}`,
    {
      blocks: `BLOCK 2=Tile ${square('E0', 'E1')} ${hatch('E1', 'E0')} ENDBLK`,
      objects: `${association('B1', 'B0', point('A0'), point('A0'))} ${association('B3', 'B2', point('D0', 'A0'))}`,
    },
  )

interface Written {
  type: string
  owner: string
  /** Whom it informs of its changes. */
  informed: string[]
  body: string[][]
}

function recordsOf(file: string): Map<string, Written> {
  const lines = file.split('\r\n')
  // Lines at even positions are codes, each paired with the line after it.
  const pairs = lines.flatMap((code, i) => (i % 2 ? [] : [[code, lines[i + 1]]]))
  const starts = pairs.flatMap(([code], i) => (code === '0' ? [i] : []))
  return new Map(
    starts.map((start, i) => {
      const record = pairs.slice(start, starts[i + 1])
      // Handles before the first 100 are reactors and the owner. Those behind it are the object's
      // own references, such as the 330 of a hatch, and must not be mixed with them.
      const marker = record.findIndex(([code]) => code === '100')
      const handles = record
        .slice(0, marker)
        .flatMap(([code, value]) => (code === '330' ? value : []))
      const hasReactors = record.some(([, value]) => value === '{ACAD_REACTORS')
      // The owner comes after the reactors, so it is the last 330 and is taken off the list.
      // Without a reactor group, the 330 found there is the owner alone.
      const informed = hasReactors ? handles.slice(0, -1) : []
      const owner = handles.at(-1) ?? ''
      // The second pair's value is the key whatever its code, so a SECTION is filed under its name
      // and an entity under its handle.
      return [record[1]?.[1], { type: record[0][1], owner, informed, body: record.slice(marker) }]
    }),
  )
}

/** What follows what in a file, for a reader who believes only what both sides say. */
function tiesIn(file: string): string[] {
  const records = recordsOf(file)
  return [...records].flatMap(([handle, { type, owner, body }]) => {
    // Other types give undefined, which matches no pair, so they drop out two lines further down.
    const code = { HATCH: '330', DIMASSOC: '331', LEADER: '340' }[type]
    const followed = body.filter((pair) => pair[0] === code).map((pair) => records.get(pair[1]))
    if (!followed.length) return []
    // An association is owned by a dictionary that the dimension owns, hence two steps up from its
    // record.
    const dimension = records.get(records.get(owner)?.owner ?? '')
    const isMutual = dimension?.informed.includes(handle)
    // If the dimension doesn't name its association, the line begins with false or undefined
    // instead of DIMENSION and matches no expected tie.
    const follower = type === 'DIMASSOC' ? isMutual && dimension?.type : type
    return `${follower}: ${followed.map((each) => (each?.informed.includes(handle) ? each.type : 'nothing'))}`
  })
}

/** What is still tied after a save, and what the user is told. */
function savedTies(doc: Document, options = {}) {
  // The count is 0 when no entry about links is there, so a test that expects 0 also covers the
  // case that nothing is said at all.
  const [told] = [...unkeptObjects(doc, options)].filter(([what]) => what.startsWith('link'))
  return { ties: tiesIn(writeDxf(doc, options)), told: told?.[1] ?? 0 }
}

/**
 * In the order of the file: first the hatch in the block Tile, then the hatch and leader among the
 * entities, and at last the dimensions, whose associations stand in the OBJECTS section. The tests
 * cut slices from this list and rely on that order.
 */
const ALL = [
  'HATCH: LWPOLYLINE',
  'HATCH: LWPOLYLINE',
  'LEADER: MTEXT',
  'DIMENSION: LWPOLYLINE,LWPOLYLINE',
  'DIMENSION: VIEWPORT,LWPOLYLINE',
]

test('hatches, dimensions and leaders follow the same objects after a save, in the same way', () => {
  const doc = all()
  const file = writeDxf(doc)
  // The second round saves what was read from the first save, so a tie that is written but can't
  // be read again shows up here.
  for (const each of [doc, parseDxf(file)]) {
    expect(savedTies(each)).toEqual({ ties: ALL, told: 0 })
  }
  // Blanks and equals signs become line ends, so each text must appear as an unbroken run of
  // pairs.
  for (const said of [
    '92=23',
    '47=0.01 98=1 10=2 20=3',
    '73=0 74=0 75=1 40=2 41=9',
    '90=3 70=0 71=0 1=AcDbOsnapPointRef 72=1',
  ]) {
    expect(file).toContain(`\r\n${said.replaceAll(/[= ]/g, '\r\n')}\r\n`)
  }
})

/**
 * Looks only at the drawing's own entities, so the square and hatch inside Tile are left alone.
 * That is why one hatch tie remains even where the square is erased.
 */
const ids = (doc: Document, ...types: string[]) =>
  doc.entities.filter(({ type }) => types.includes(type)).map(({ id }) => id)
const TIED_TO_SQUARE = ['HATCH', 'DIMENSION', 'LWPOLYLINE']
const OTHERS = ['HATCH: LWPOLYLINE', 'LEADER: MTEXT']

// The number at the end counts followers that lost their tie: moving the square alone makes 3, for
// its hatch and both dimensions. A copy adds neither ties nor losses, and an erased follower isn't
// counted.
test.each<[change: string, (s: Session, doc: Document) => void, ties: string[], told: number]>([
  [
    'another colour',
    (s, doc) => setEntityProps(s, ids(doc, ...TIED_TO_SQUARE), { color: 3 }),
    ALL,
    0,
  ],
  ['another text', (s, doc) => setText(s, ids(doc, 'MTEXT')[0], { text: 'Oak, oiled' }), ALL, 0],
  // The window on the sheet stays where it was.
  [
    'moving all together',
    (s, doc) => moveEntities(s, ids(doc, ...TIED_TO_SQUARE), 1e6 / 7, 0.1),
    ALL.slice(0, 4),
    1,
  ],
  ['moving the boundary', (s, doc) => moveEntities(s, ids(doc, 'LWPOLYLINE'), 1, 0), OTHERS, 3],
  [
    'moving the leader',
    (s, doc) => moveEntities(s, ids(doc, 'LEADER'), 0, 1),
    ALL.filter((tie) => !tie.startsWith('LEADER')),
    1,
  ],
  [
    'mirroring',
    (s, doc) =>
      mirrorEntities(s, ids(doc, ...TIED_TO_SQUARE), at(2, 0), at(2, 1), { deleteSource: true }),
    OTHERS,
    3,
  ],
  [
    'a copy',
    (s, doc) => moveEntities(s, ids(doc, ...TIED_TO_SQUARE), 9, 0, { copy: true }),
    ALL,
    0,
  ],
  ['erasing the boundary', (s, doc) => eraseEntities(s, ids(doc, 'LWPOLYLINE')), OTHERS, 3],
  [
    'erasing what follows, while a block from elsewhere has the same ids',
    (s, doc) => {
      const erased = ids(doc, 'HATCH', 'LEADER')
      // Ids are unique within one list of entities only. These lines carry the ids of the erased
      // hatch and leader, and must not be taken for them when ties are looked up.
      const entities = erased.map((id) => ({ ...makeLine(at(0, 0), at(1, 0)), id }))
      doc.blocks.set('Door', { name: 'Door', base: at(0, 0), entities })
      eraseEntities(s, erased)
    },
    ['HATCH: LWPOLYLINE', ...ALL.slice(3)],
    0,
  ],
])(
  'a tie holds as long as its objects lie to each other as they did: %s',
  (_, change, ties, told) => {
    const doc = all()
    const session = new Session(doc)
    change(session, doc)
    expect(savedTies(doc)).toEqual({ ties, told })
    // Saving the changed drawing may not remove ties from the document itself, or the undo could
    // not bring them back.
    session.undo()
    expect(savedTies(doc)).toEqual({ ties: ALL, told: 0 })
  },
)

test('a tie holds when moves round numbers or bring angles into another turn', () => {
  // The angles are chosen to leave the usual turn: an arc that ends at 360, an ellipse from -2 to
  // -1, a full one from 3 to 3 + 2π, and a dimension at a negative angle.
  const doc = drawing(
    `ARC 5=A0 ${informs('A1', 'B1')} 40=2 50=270 51=360 ${hatch('A1', 'A0')}
     ELLIPSE 5=A2 ${informs('A3')} 11=2 40=0.5 41=-2 42=-1 ${hatch('A3', 'A2')}
     ELLIPSE 5=A4 ${informs('A5')} 11=2 40=0.5 41=3 42=${3 + 2 * Math.PI} ${hatch('A5', 'A4')}
     ${dimension('B0').replace('70=1', '70=0')} 50=-33.3333333333333`,
    { objects: association('B1', 'B0', point('A0')) },
  )
  const before = savedTies(doc)
  expect(before.ties).toHaveLength(4)
  const session = new Session(doc)
  // 1e6 / 7 has no exact binary form, so coordinates get rounded on the way out and again on the
  // way back. Neither the distance nor the leftover errors may count as a change.
  for (const way of [1e6 / 7, -1e6 / 7]) {
    const all = doc.entities.map(({ id }) => id)
    moveEntities(session, all, way, way)
    expect(savedTies(doc)).toEqual(before)
  }
})

test('a hatch lets go of a long boundary far from the origin when a corner moves by a thousandth', () => {
  // With y growing to about 9.4 million over 2000 corners, a tolerance that grew with the
  // coordinates or summed up over the path could swallow the 0.001. The hatch keeps its small
  // square, so the tie can't depend on equal outlines.
  const path = Array.from({ length: 2000 }, (_, i) => `10=${5e5 + i} 20=${5.4e6 + i * i}`).join(' ')
  const doc = drawing(
    `LWPOLYLINE 5=A0 ${informs('A1')} 100=AcDbEntity 70=1 ${path} ${hatch('A1', 'A0')}`,
  )
  expect(savedTies(doc)).toEqual({ ties: ['HATCH: LWPOLYLINE'], told: 0 })
  const [boundary] = doc.entities
  // The corner is changed in place, without a command or a session, so the save has to notice it
  // from the numbers.
  if (boundary.type === 'LWPOLYLINE') boundary.vertices[1000].x += 0.001
  expect(savedTies(doc)).toEqual({ ties: [], told: 1 })
})

test.each<[change: string, (s: Session, text: number) => void]>([
  ['is larger', (s, text) => scaleEntities(s, [text], at(9, 9), 10)],
  ['says something else', (s, text) => setText(s, text, { text: 'Oak, oiled' })],
])('a hatch lets go of a text that %s, and a leader still meets it', (_, change) => {
  // The hatch follows the text and the square, and the text informs the leader and the hatch.
  const doc = drawing(
    `${square('A0', 'A1')} ${hatch('A1', 'A0').replace('97=1', '97=2 330=C1')} ${leader}
     ${text.replace('330=C0', '330=C0 330=A1')}`,
  )
  expect(savedTies(doc)).toEqual({ ties: ['HATCH: MTEXT,LWPOLYLINE', 'LEADER: MTEXT'], told: 0 })
  change(new Session(doc), ids(doc, 'MTEXT')[0])
  // One changed object ends the hatch's whole tie, the square included, and that counts once. The
  // text grew around 9, 9, its own insertion point, so the leader's end still meets it.
  expect(savedTies(doc)).toEqual({ ties: ['LEADER: MTEXT'], told: 1 })
})

test('what a tie says of points moves with its objects, but for points that are not known', () => {
  // Moves the corners at x = 0 to 1, which leaves the origin outside the outline. The extra seed
  // at 0, 0 is added after this, so it keeps its place.
  const aside = (record: string) => record.replaceAll('10=0', '10=1')
  const doc = drawing(
    `${aside(square('A0', 'A1', 'B1'))} ${dimension('B0')}
     ${aside(hatch('A1', 'A0')).replace('98=1', '98=2 10=0 20=0')}`,
    {
      objects: association('B1', 'B0', point('A0'), point('A0').replace('30=0', '30=2E+50')),
    },
  )
  moveEntities(new Session(doc), ids(doc, ...TIED_TO_SQUARE), 7, 5)
  const file = writeDxf(doc)
  // The move is by 7, 5: the seed 2, 3 becomes 9, 8 and the association's point becomes 7, 5, 0.
  // The seed at the origin and the point with 2E+50 count as unknown and are written unchanged.
  for (const said of ['98=2 10=0 20=0 10=9 20=8', '10=7 20=5 30=0 75=0', '10=0 20=0 30=2E+50']) {
    expect(file).toContain(`\r\n${said.replaceAll(/[= ]/g, '\r\n')}\r\n`)
  }
})

test('ties in a block hold while it is edited, and go with what changes there', () => {
  const doc = all()
  const session = new Session(doc)
  const edit = openBlockEdit(doc, 'Tile', session)
  // `withBlockEdit` gives the drawing as a save would see it while the edit is still open, so
  // `doc` itself changes only with `saveBlockEdit` below.
  expect(savedTies(withBlockEdit(doc, edit))).toEqual({ ties: ALL, told: 0 })
  // Moves one of Tile's two entities away from the other, so the tie in the block, first in the
  // list, is the one that goes.
  moveEntities(edit.session, [1], 1, 0)
  expect(savedTies(withBlockEdit(doc, edit))).toEqual({ ties: ALL.slice(1), told: 1 })
  saveBlockEdit(session, edit)
  expect(savedTies(doc)).toEqual({ ties: ALL.slice(1), told: 1 })
})

test.each([
  ['a converter gets none', all, { mleadersAsGeometry: true }, 5],
  [
    'the followed object does not know of it',
    () => drawing(`${square('A0')} ${hatch('A1', 'A0')}`),
    {},
    1,
  ],
  [
    'the followed object lies on another plane',
    () => drawing(`${square('A0', 'A1')} 230=-1 ${hatch('A1', 'A0')}`),
    {},
    1,
  ],
  [
    'the followed object is not kept',
    () => drawing(`WALL 5=A0 ${informs('A1')} ${hatch('A1', 'A0')}`),
    {},
    1,
  ],
  [
    'two hatches follow each other',
    () =>
      drawing(
        ['A0', 'A1']
          .map((own, i) => hatch(own, `A${1 - i}`).replace('100=', `${informs(`A${1 - i}`)} 100=`))
          .join(' '),
      ),
    {},
    2,
  ],
  [
    'a hatch announces more points than it has',
    () => drawing(`${square('A0', 'A1')} ${hatch('A1', 'A0').replace('98=1', '98=2')}`),
    {},
    1,
  ],
  [
    'a number is damaged',
    () =>
      drawing(`${square('A0', 'B1')} ${dimension('B0')}`, {
        objects: association('B1', 'B0', point('A0')).replace('40=1', '40=1.#IND'),
      }),
    {},
    1,
  ],
  [
    'a point is where objects meet',
    () =>
      drawing(`${square('A0', 'B1')} ${dimension('B0')}`, {
        objects: `${association('B1', 'B0', point('A0'))} 74=2`,
      }),
    {},
    1,
  ],
  ['nothing is followed', () => drawing(hatch('A1', 'A0').replace('97=1 330=A0', '97=0')), {}, 0],
])('a tie is told, not kept, when %s', (_, read, options, told) => {
  // Here, too, followers are counted: two hatches that follow each other make 2, the full drawing
  // makes 5, and a hatch that follows nothing has no tie to lose and makes 0.
  expect(savedTies(read(), options)).toEqual({ ties: [], told })
})
