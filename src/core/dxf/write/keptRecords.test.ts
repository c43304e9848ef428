/*
 * Saves small drawings and checks that the records of other applications still lead to the same
 * things, though their handles may change. Each drawing is parsed from shorthand DXF, and the
 * saved text is read back into groups by handle, so the expectations name what a reference leads
 * to instead of its number. The tests go from a plain round trip, through renaming, erasing, block
 * editing and undo, to records that cannot be kept whole and are counted as losses.
 */
import { expect, test } from 'vitest'
import { openBlockEdit, saveBlockEdit, withBlockEdit } from '../../blocks/blockEditor.ts'
import { purgeable } from '../../edit/purge.ts'
import { renameLayer } from '../../layers/editing.ts'
import { renameLayout } from '../../layouts/commands.ts'
import { Session } from '../../model/session.ts'
import type { Document } from '../../model/types.ts'
import { parseDxf } from '../read/readDxf.ts'
import { dxfOf } from '../shorthand.ts'
import { unkeptObjects } from './unwritable.ts'
import { writeDxf } from './writeDxf.ts'

/** A drawing with something of every kind that records can refer to, and these in its root dictionary. */
const drawing = (entries: string, objects: string): Document =>
  parseDxf(
    dxfOf(`SECTION 2=TABLES BLOCK_RECORD 5=1 2=*Model_Space BLOCK_RECORD 5=2 2=Door BLOCK_RECORD 5=3 2=*Paper_Space
      LAYER 5=4 2=Walls 70=0 LAYER 5=5 2=Free 70=0 ENDSEC
      SECTION 2=BLOCKS BLOCK 2=Door LINE 5=20 11=1 POINT 5=21 10=7 ENDBLK ENDSEC
      SECTION 2=ENTITIES CIRCLE 5=22 40=1 CIRCLE 5=23 40=2 VIEWPORT 5=24 67=1 69=2 WALL 5=25 ENDSEC
      SECTION 2=OBJECTS DICTIONARY 5=A 330=0 3=ACAD_GROUP 350=B ${entries} DICTIONARY 5=B 330=A
      LAYOUT 5=C 100=AcDbLayout 1=Plan 330=3 ${objects} ENDSEC EOF`),
  )

type Groups = [code: number, value: string][]

/** What a saved drawing holds under names in its dictionaries. */
function objectsOf(doc: Document) {
  const lines = writeDxf(doc).split('\r\n')
  const byHandle = new Map<string, Groups>()
  let record: Groups = []
  // Codes and values take turns, one line each; the bound drops the empty piece after the last
  // line end.
  for (let i = 0; i + 1 < lines.length; i += 2) {
    const code = Number(lines[i])
    if (code === 0) record = []
    else if (code === 5) byHandle.set(lines[i + 1], record)
    record.push([code, lines[i + 1]])
  }
  const at = (...names: string[]): Groups =>
    names.reduce<Groups>((dictionary, name) => {
      // A name that is not found gives -1, so the next step takes group 0, whose value is a type
      // such as DICTIONARY. No handle reads like that, and the result is an empty record.
      const place = dictionary.findIndex(([code, value]) => code === 3 && value === name)
      return byHandle.get(dictionary[place + 1]?.[1]) ?? []
    }, byHandle.get('A') ?? [])
  const told = (target: Groups) =>
    target.filter(([code]) => [0, 2, 10, 40].includes(code)).map(([, value]) => value)
  return {
    handleOf: (...names: string[]) => at(...names)[1]?.[1],
    // Reactors stand under 330 before the owner, hence the last one. This fails for a record with
    // 330 groups in its own body, such as Points.
    ownerOf: (...names: string[]) => at(...names).findLast(([code]) => code === 330)?.[1],
    /** The record's own groups; for a handle stand the type, name and size of what it leads to. */
    bodyAt: (...names: string[]) => {
      const body = at(...names)
      // The body starts after the first 100 group; without one, -1 + 1 gives 0 and the whole
      // record is told.
      const start = body.findIndex(([code]) => code === 100) + 1
      return body.slice(start).map(([code, value]) => {
        // Codes 320 to 399 hold handles, and so does 1005 in extended data. A handle that leads
        // nowhere is shown as it stands, which is how 330=0 becomes visible.
        const isHandle = code === 1005 || (code >= 320 && code < 400)
        const target = isHandle ? byHandle.get(value) : undefined
        return `${code}=${target ? told(target).join(' ') : value}`
      })
    },
  }
}

/**
 * Points refers to something of each kind, once with a leading zero (022) and once to a handle
 * that nothing has (EEE). It also has an extension dictionary, a comment group and extended data.
 */
const SURVEY = `
  DICTIONARY 5=D 102={ACAD_REACTORS 330=A 330=FFF 102=} 330=A 100=AcDbDictionary
    3=Points 350=E 3=Unwritten 350=EEE 3=Settings 360=F
  XRECORD 5=E 102={ACAD_XDICTIONARY 360=10 102=} 330=D 100=AcDbXrecord
    1=a^I\\U+00FC 330=1 999=comment 330=2 330=3 340=4 330=20 330=21 330=022 330=23 330=24 330=C 330=11 330=EEE 70=3
    1001=SURVEYOR 1003=Walls 1005=22
  DICTIONARY 5=F 330=D 100=AcDbDictionary 3=Unit 350=11
  DICTIONARYVAR 5=11 330=F 100=DictionaryVariables 280=0 1=m
  DICTIONARY 5=10 330=E 100=AcDbDictionary 3=Note 360=12 XRECORD 5=12 330=10 100=AcDbXrecord 90=4`

test('what other applications keep in the drawing leads to the same objects after a save', () => {
  const doc = drawing('3=SURVEY 350=D', SURVEY)
  expect(doc.losses).toBeUndefined()
  // The second pass saves what was parsed from the first save, so the written records must be
  // readable with the same result.
  for (const each of [doc, parseDxf(writeDxf(doc))]) {
    const { bodyAt, ownerOf, handleOf } = objectsOf(each)
    // The entry Unwritten is gone, as its handle leads to no object.
    expect(bodyAt('SURVEY')).toEqual(['3=Points', '350=XRECORD', '3=Settings', '360=DICTIONARY'])
    expect(bodyAt('SURVEY', 'Points')).toEqual([
      '1=a^I\\U+00FC',
      '330=BLOCK_RECORD *Model_Space',
      '330=BLOCK_RECORD Door',
      '330=BLOCK_RECORD *Paper_Space',
      '340=LAYER Walls',
      '330=LINE 0',
      '330=POINT 7',
      '330=CIRCLE 0 1',
      '330=CIRCLE 0 2',
      '330=VIEWPORT 0 0',
      '330=LAYOUT 0 0',
      '330=DICTIONARYVAR',
      // Nothing in the file has this handle.
      '330=0',
      '70=3',
      '1001=SURVEYOR',
      '1003=Walls',
      '1005=CIRCLE 0 1',
    ])
    expect(bodyAt('SURVEY', 'Settings', 'Unit')).toEqual(['280=0', '1=m'])
    expect(ownerOf('SURVEY')).toBe('A')
    expect(ownerOf('SURVEY', 'Settings')).toBe(handleOf('SURVEY'))
    // The captured handle must belong to a later DICTIONARY, and Note must follow in it before any
    // XRECORD comes.
    expect(writeDxf(each)).toMatch(
      /\{ACAD_XDICTIONARY\r\n360\r\n(\w+)\r\n.*\nDICTIONARY\r\n5\r\n\1\r\n(?:(?!XRECORD).)*\r\n3\r\nNote\r\n/s,
    )
    // Stopping at ENDTAB makes sure that the name is found in the APPID table and not in the
    // record's own 1001 group.
    expect(writeDxf(each)).toMatch(/APPID\r\n(?:(?!ENDTAB).)*SURVEYOR/s)
  }
})

test('the records follow what is renamed, edited or gone, and PURGE spares what they need', () => {
  const doc = drawing('3=SURVEY 350=D', SURVEY)
  const session = new Session(doc)
  const points = (each = doc) => objectsOf(each).bodyAt('SURVEY', 'Points')
  const before = points()
  // Walls and Door are used by nothing but the record, and that alone keeps them off the list.
  expect(purgeable(doc)).toMatchObject({ Layers: ['Free'], Blocks: [] })
  renameLayer(session, 'Walls', 'Outer')
  renameLayout(session, 'Plan', 'Ground')
  session.transact('Erase', (tx) => tx.remove([doc.entities[0].id]))
  const edit = openBlockEdit(doc, 'Door', session)
  edit.session.transact('Erase', (tx) => tx.remove([1]))
  // Only these groups may differ. The renamed layout is not among them, since its name stands
  // under code 1, which told leaves out.
  const changed = new Map([
    ['340=LAYER Walls', '340=LAYER Outer'],
    ['330=LINE 0', '330=0'],
    ['330=CIRCLE 0 1', '330=0'],
    ['1003=Walls', '1003=Outer'],
    ['1005=CIRCLE 0 1', '1005=0'],
  ])
  const after = before.map((group) => changed.get(group) ?? group)
  // A save while the block is still being edited must already show the erased line as gone.
  expect(points(withBlockEdit(doc, edit))).toEqual(after)
  saveBlockEdit(session, edit)
  expect(points()).toEqual(after)
  // Four steps are undone: two renames, the erased circle and the saved block edit.
  for (let step = 0; step < 4; step++) session.undo()
  expect(points()).toEqual(before)
})

test('records are kept with all that they refer to, or told', () => {
  const setup = (handle: string, name: string, shading: string) =>
    `PLOTSETTINGS 5=${handle} 330=D 100=AcDbPlotSettings 1=${name} 44=420 333=${shading}`
  // Shaded needs a VISUALSTYLE, STYLES a WALL_STYLE and INDEX the unread WALL, none of which is
  // kept. LINKS refers only to Shaded and so falls with it.
  const doc = drawing(
    '3=ACAD_PLOTSETTINGS 350=D 3=STYLES 350=10 3=INDEX 350=12 3=LINKS 350=13',
    `DICTIONARY 5=D 330=A 3=A3 350=E 3=Shaded 350=F ${setup('E', 'A3', '0')} ${setup('F', 'Shaded', '15')}
     DICTIONARY 5=10 330=A 100=AcDbDictionary 3=Brick 350=11 WALL_STYLE 5=11 330=10
     XRECORD 5=12 330=A 100=AcDbXrecord 330=25 XRECORD 5=13 330=A 100=AcDbXrecord 330=F VISUALSTYLE 5=15 330=A`,
  )
  const { bodyAt, ownerOf, handleOf } = objectsOf(doc)
  expect(bodyAt('ACAD_PLOTSETTINGS')).toEqual(['281=1', '3=A3', '350=PLOTSETTINGS'])
  expect(bodyAt('ACAD_PLOTSETTINGS', 'A3')).toEqual(['1=A3', '44=420'])
  expect(ownerOf('ACAD_PLOTSETTINGS', 'A3')).toBe(handleOf('ACAD_PLOTSETTINGS'))
  for (const name of ['STYLES', 'INDEX', 'LINKS']) expect(handleOf(name)).toBeUndefined()
  // The three sets are STYLES, INDEX and LINKS; the page setup is Shaded, while A3 survives.
  expect([...unkeptObjects(doc)]).toEqual([
    ['WALL (not read)', 1],
    ['sets of data that other applications keep in the drawing', 3],
    ['named page setup', 1],
  ])
})
