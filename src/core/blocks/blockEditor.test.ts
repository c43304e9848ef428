import { describe, expect, it } from 'vitest'
import { setText } from '../edit/editCommands.ts'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import { makeInsert, makeLine } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { InsertEntity, TextEntity } from '../model/types.ts'
import { instantiate, makeAttdef, withAttribValues } from './attributes.ts'
import {
  blockEditError,
  countShapedReferences,
  discardBlockEdit,
  editableBlocks,
  openBlockEdit,
  saveBlockEdit,
  setBlockBase,
  withBlockEdit,
} from './blockEditor.ts'
import { placeableBlocks } from './blocks.ts'

const origin = { x: 0, y: 0 }
const line = () => makeLine(origin, { x: 10, y: 0 })

/** A drawing with a block DOOR of a line and an attribute, placed once, and its editor. */
function editing() {
  const doc = newDocument()
  const door = addBlock(doc, 'DOOR', origin, [line(), makeAttdef(origin, 1, 'NO')])
  addEntity(doc, instantiate(door, { x: 100, y: 0 }))
  const session = new Session(doc)
  return { doc, door, session, edit: openBlockEdit(doc, 'DOOR', session) }
}

it.each([
  ['gone', 'There is no block named "gone".'],
  ['*model_SPACE', '"*model_SPACE" holds a drawing space, not a block definition.'],
  ['PLAN', '"PLAN" is an external reference. Open its drawing to edit it.'],
  ['PLAN|DOOR', 'comes from an external reference'],
  ['*U12', 'anonymous block'],
  ['DOOR', null],
])('tells why the block %s can not be edited', (name, message) => {
  const doc = newDocument()
  for (const known of ['*model_SPACE', 'PLAN', 'PLAN|DOOR', '*U12', 'DOOR']) addBlock(doc, known)
  doc.blocks.get('PLAN')!.xref = { path: 'plan.dxf', status: 'pending' }
  const error = blockEditError(doc, name)
  if (message) expect(error).toContain(message)
  else expect(error).toBeNull()
  expect(editableBlocks(doc)).toEqual(['DOOR'])
})

it('counts the references that keep a shape of an edited dynamic block', () => {
  const { doc } = editing()
  addBlock(doc, '*U1').effectiveName = 'Door'
  addBlock(doc, 'WALL', origin, [makeInsert('*U1', origin)])
  addEntity(doc, makeInsert('*u1', origin))
  expect(['DOOR', 'WALL'].map((name) => countShapedReferences(doc, name))).toEqual([2, 0])
  expect(blockEditError(doc, '*U1')).toContain('a shape of the dynamic block "Door"')
})

describe('a working copy', () => {
  it('changes nothing of the drawing but its tables until it is saved as one step', () => {
    const { doc, door, session, edit } = editing()
    const drawn = { ...line(), layer: 'New' }
    edit.session.transact('Draw', (tx) => tx.add(drawn))
    expect([drawn.id, door.entities.length, doc.entities.length]).toEqual([3, 2, 1])
    expect([doc.layers.has('New'), session.undoLabel]).toEqual([true, 'Draw'])
    expect(withBlockEdit(doc, edit).blocks.get('DOOR')?.entities).toHaveLength(3)

    expect([saveBlockEdit(session, edit), edit.session.dirty]).toEqual([{ synced: 0 }, false])
    expect(doc.blocks.get('DOOR')?.entities.map(({ id }) => id)).toEqual([0, 0, 0])
    session.undo()
    expect(doc.blocks.get('DOOR')).toBe(door)
  })

  it('takes the attributes of every reference along when the base point moves', () => {
    const { doc, session, edit } = editing()
    setBlockBase(edit, { x: 5, y: 0 })
    expect(saveBlockEdit(session, edit)).toEqual({ synced: 1 })
    expect((doc.entities[0] as InsertEntity).attribs?.[0].p).toEqual({ x: 95, y: 0 })
    edit.session.undo()
    expect([edit.state.base, edit.session.dirty]).toEqual([origin, true])
  })

  it('gives every reference the new look of an attribute', () => {
    const { doc, session, edit } = editing()
    const tag = edit.doc.entities[1]
    edit.session.transact('Colour', (tx) => tx.replace({ ...tag, color: 1, layer: 'TAGS' }))
    expect(saveBlockEdit(session, edit)).toEqual({ synced: 1 })
    const [attribute] = (doc.entities[0] as InsertEntity).attribs ?? []
    expect(attribute).toMatchObject({ color: 1, layer: 'TAGS' })
  })

  it('leaves every reference its texts when a tag is called otherwise', () => {
    const { doc, session, edit } = editing()
    addEntity(doc, withAttribValues(doc.entities[0] as InsertEntity, new Map([['NO', 'D7']])))
    for (const tag of ['DOOR_NO', 'MARK']) {
      setText(edit.session, 2, { text: tag })
      saveBlockEdit(session, edit)
      expect((doc.entities[1] as InsertEntity).attribs).toMatchObject([
        { text: 'D7', attrib: { tag } },
      ])
    }
  })

  it('leaves the texts of references as somebody turned them, but for what is changed about them', () => {
    const { doc, session, edit } = editing()
    const attributes = () => (doc.entities[0] as InsertEntity).attribs
    attributes()![0].rot = 90
    edit.session.transact('Draw', (tx) => tx.add(makeAttdef(origin, 1, 'DATE')))
    expect(saveBlockEdit(session, edit)).toEqual({ synced: 1 })
    setBlockBase(edit, { x: 3, y: 0 })
    saveBlockEdit(session, edit)
    expect(attributes()).toMatchObject([
      { rot: 90, p: { x: 97 } },
      { rot: 0, p: { x: 97 } },
    ])
    const number = edit.doc.entities[1] as TextEntity
    edit.session.transact('Edit', (tx) =>
      tx.replace({ ...number, p: { x: 0, y: 5 }, height: 2, color: 1 }),
    )
    saveBlockEdit(session, edit)
    expect(attributes()![0]).toMatchObject({ rot: 90, p: { x: 97, y: 5 }, height: 2, color: 1 })
    edit.session.transact('Turn', (tx) => tx.replace({ ...number, rot: 45 }))
    saveBlockEdit(session, edit)
    expect(attributes()![0]).toMatchObject({ rot: 45, p: { x: 97, y: 0 }, height: 1, color: 256 })
  })

  it('leaves references the texts that no definition has, and those out that they lack', () => {
    const { doc, door, session } = editing()
    addEntity(doc, makeAttdef({ x: 0, y: 5 }, 1, 'DATE'), door.entities)
    const [insert] = doc.entities as InsertEntity[]
    const [number] = insert.attribs!
    const line = { ...number, text: 'ATTIC', attrib: { tag: 'TITLE_2', flags: 0 } }
    insert.attribs = [line, number]
    const edit = openBlockEdit(doc, 'DOOR', session)
    setBlockBase(edit, { x: 3, y: 0 })
    saveBlockEdit(session, edit)
    expect((doc.entities[0] as InsertEntity).attribs).toMatchObject([
      { text: 'ATTIC', attrib: { tag: 'TITLE_2' }, p: { x: 97 } },
      { attrib: { tag: 'NO' }, p: { x: 97 } },
    ])
  })

  it('leaves each of two attributes of one tag its own text when the other one goes', () => {
    const { doc, session, edit } = editing()
    edit.session.transact('Draw', (tx) => tx.add(makeAttdef({ x: 0, y: 5 }, 1, 'NO')))
    saveBlockEdit(session, edit)
    const [door] = doc.entities as InsertEntity[]
    door.attribs = door.attribs!.map((attribute, i) => ({ ...attribute, text: `${i}` }))
    const later = openBlockEdit(doc, 'DOOR', session)
    later.session.transact('Erase', (tx) => tx.remove([2]))
    saveBlockEdit(session, later)
    expect((doc.entities[0] as InsertEntity).attribs).toMatchObject([{ text: '1', p: { y: 5 } }])
  })

  it('gives references back what they had for an attribute that comes back after a save', () => {
    const { doc, session, edit } = editing()
    const [door] = doc.entities as InsertEntity[]
    const turned = { ...door.attribs![0], text: 'D7', rot: 90, p: { x: 101, y: 2 } }
    door.attribs = [turned]
    const attributes = () => (doc.entities[0] as InsertEntity).attribs
    const number = edit.doc.entities[1] as TextEntity
    edit.session.transact('Turn', (tx) => tx.replace({ ...number, rot: 45 }))
    saveBlockEdit(session, edit)
    setBlockBase(edit, { x: 3, y: 0 })
    edit.session.transact('Erase', (tx) => tx.remove([number.id]))
    saveBlockEdit(session, edit)
    expect(attributes()).toBeUndefined()
    edit.session.undo()
    saveBlockEdit(session, edit)
    expect(attributes()).toMatchObject([{ text: 'D7', rot: 45, p: { x: 97, y: 0 } }])
    while (edit.session.undo());
    saveBlockEdit(session, edit)
    expect(attributes()).toEqual([turned])

    // Cut and pasted, it is another one, and a second one of that tag is new.
    edit.session.transact('Cut', (tx) => tx.remove([number.id]))
    saveBlockEdit(session, edit)
    for (const texts of [['D7'], ['D7', '']]) {
      edit.session.transact('Paste', (tx) => tx.add(makeAttdef(origin, 1, 'NO')))
      saveBlockEdit(session, edit)
      expect(attributes()?.map(({ text }) => text)).toEqual(texts)
    }
  })

  it('can not come to hold itself', () => {
    const { doc, door, session, edit } = editing()
    addBlock(doc, 'Hall', origin, [makeInsert('door', origin)])
    addBlock(doc, 'Free')
    expect(placeableBlocks(edit.doc)).toEqual(['Free'])
    edit.session.transact('Draw', (tx) => tx.add(makeInsert('HALL', origin)))
    expect(() => saveBlockEdit(session, edit)).toThrow(
      expect.objectContaining({ code: 'SELF_REF' }),
    )
    expect([doc.blocks.get('DOOR'), edit.session.dirty]).toEqual([door, true])
  })

  it('leaves behind the dimension blocks that something shows or an undo could show', () => {
    const { doc, session, edit } = editing()
    for (const name of ['*D1', '*D2', '*D3']) addBlock(doc, name, origin, [line()])
    addBlock(doc, 'Pasted', origin, [makeInsert('*d2', origin)])
    const stretched = makeInsert('*D1', origin)
    edit.session.transact('Stretch', (tx) => tx.add(stretched))
    saveBlockEdit(session, edit)
    edit.session.transact('Erase', (tx) => tx.remove([stretched.id]))
    saveBlockEdit(session, edit)
    expect(discardBlockEdit(edit)).toEqual(['*D3'])
  })
})
