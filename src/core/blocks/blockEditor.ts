/**
 * Editing a block definition through a working copy. The copy is a document like a space of the drawing, with
 * a session of its own: tools and undo change only the copy, while layers, styles and other blocks stay the
 * drawing's, whose own steps record their changes. Saving writes the copy back as one step of the drawing.
 */
import { formerPictures, retireBlockNames } from '../dimension/blockNames.ts'
import { copyEntity, rootOf } from '../model/document.ts'
import { documentView } from '../model/documentView.ts'
import { CodedError } from '../model/errors.ts'
import { isSameName, nameKey } from '../model/names.ts'
import { Session } from '../model/session.ts'
import type { Block, Document, Entity, Point } from '../model/types.ts'
import { blockShownBy } from '../objects/entityNames.ts'
import { attdefsOf, hasAttribute, isAttributeDefinition } from './attributes.ts'
import { insertableBlocks } from './blocks.ts'
import { type FormerBlock, followEdit, formerAttribute } from './followEdit.ts'
import { reachesBlock, selfReference } from './nesting.ts'
import { changeInserts } from './placedAttributes.ts'

export interface BlockEditState {
  name: string
  /** In block coordinates: nothing is shifted when it changes. */
  base: Point
}

export interface BlockEdit {
  readonly name: string
  /** The definition that the copy was made from or last written to. */
  block: Block
  readonly doc: Document
  readonly session: Session
  readonly state: BlockEditState
  /** The definition as it was opened, the entities of which the copy counts from 1. */
  readonly opened: Block
  /** The references as they were then. Every save starts from them: an undo may bring back what an earlier one took. */
  readonly inserts: FormerBlock['inserts']
  /** The blocks that stay when the editor is left, beside those that something shows. */
  readonly known: Set<string>
}

/** These change other blocks, or the whole drawing under the copy. */
const REFUSED: ReadonlySet<string> = new Set([
  'bedit',
  'attsync',
  'purge',
  'pu',
  'layout',
  'pagesetup',
  'block',
  'b',
  '-b',
  'bmake',
  'units',
  'un',
  'mkimport',
  // An undo of the copy would bring back objects on a layer that is gone.
  'renamelayer',
  'deletelayer',
])

/** Whether a command, by its id or typed name, has to wait until the editor is closed. */
export function refusedInEditor(name: string): boolean {
  return REFUSED.has(name.toLowerCase())
}

/** Why a block can't be edited, or null. */
export function blockEditError(doc: Document, name: string): string | null {
  const block = rootOf(doc).blocks.get(name)
  if (!block) return `There is no block named "${name}".`
  if (/^[*$](model|paper)_space/i.test(name)) {
    return `"${name}" holds a drawing space, not a block definition.`
  }
  if (block.xref) return `"${name}" is an external reference. Open its drawing to edit it.`
  if (block.xrefDep !== undefined || name.includes('|')) {
    return `"${name}" comes from an external reference. Edit it in the referenced drawing.`
  }
  if (/^[*$]/.test(name)) {
    const madeBy = block.effectiveName
      ? `a shape of the dynamic block "${block.effectiveName}"`
      : 'made by a dimension, hatch or array'
    return `"${name}" is an anonymous block (${madeBy}) and cannot be edited.`
  }
  return null
}

export function editableBlocks(doc: Document): string[] {
  return insertableBlocks(rootOf(doc)).filter((name) => !blockEditError(doc, name))
}

/** Opens a block of the drawing; `s` is the drawing's session, which takes the changes of what is shared. */
export function openBlockEdit(doc: Document, name: string, s: Session | null = null): BlockEdit {
  const root = rootOf(doc)
  const error = blockEditError(root, name)
  const block = root.blocks.get(name)
  if (error || !block) throw new CodedError(error ?? '', 'NOT_EDITABLE')
  const state: BlockEditState = { name, base: { ...block.base } }
  const copy = documentView(root, {
    entities: block.entities.map((entity, i) => ({ ...copyEntity(entity), id: i + 1 })),
    nextId: block.entities.length + 1,
    blockEdit: state,
    // A block is seen upright, however the model is turned.
    viewTwist: 0,
  })
  const session = new Session(copy, { tableSession: s, local: [state] })
  const known = new Set(root.blocks.keys())
  return { name, block, doc: copy, session, state, opened: block, inserts: new Map(), known }
}

/** What an entity of the working copy was when the block was opened. */
const formerEntity = ({ opened }: BlockEdit, { id }: Entity): Entity | undefined =>
  opened.entities[id - 1]

/** What the references of the block go by when they follow `block`, made of the working copy. */
function formerBlock(edit: BlockEdit, block: Block): FormerBlock {
  const pairs = block.entities.flatMap((entity, i) => {
    const was = formerEntity(edit, edit.doc.entities[i])
    return was && isAttributeDefinition(was) && isAttributeDefinition(entity)
      ? [[entity, formerAttribute(was, entity)] as const]
      : []
  })
  const definitions = attdefsOf(edit.opened).filter(hasAttribute)
  return { base: edit.opened.base, definitions, attributes: new Map(pairs), inserts: edit.inserts }
}

/** Moves the base point; every reference of the block is drawn shifted once it is saved. */
export function setBlockBase({ session, state }: BlockEdit, { x, y }: Point): void {
  session.transact('BASE', (tx) => tx.props(state, { base: { x, y } }))
}

export function blockEditDirty({ session }: BlockEdit): boolean {
  return session.dirty
}

/** What was in the block before keeps its id, by which records kept for other programs refer to it. */
const idInBlock = (edit: BlockEdit, entity: Entity): number => formerEntity(edit, entity)?.id ?? 0

/** The definition as the working copy has it now. */
function editedBlock(edit: BlockEdit, stored: Block = edit.block): Block {
  const { doc, state } = edit
  const entities = doc.entities.map((entity) => ({
    ...copyEntity(entity),
    id: idInBlock(edit, entity),
  }))
  return { ...stored, entities, base: { ...state.base } }
}

/**
 * Writes the copy back as one step of the drawing's session. `synced` tells how many references got other
 * attributes.
 */
export function saveBlockEdit(s: Session, edit: BlockEdit): { synced: number } {
  const { name, doc, session, known } = edit
  const root = rootOf(s.doc)
  const old = root.blocks.get(name)
  if (!old) throw new Error(`Block "${name}" no longer exists.`)
  if (reachesBlock(root, doc.entities, name)) {
    throw new CodedError(selfReference(name), 'SELF_REF')
  }
  const block = editedBlock(edit, old)
  const placesAttributes = attributeSignature(old) !== attributeSignature(block)
  const synced = s.transact(`BEDIT ${name}`, (tx) => {
    tx.block(name, block)
    if (!placesAttributes) return 0
    const former = formerBlock(edit, block)
    return changeInserts(tx, s, name, (insert) => followEdit(insert, block, former))
  })
  edit.block = block
  // An undo may bring this state back, whatever the block shows when the editor is left.
  for (const shown of block.entities.flatMap((e) => blockShownBy(e) ?? [])) known.add(shown)
  session.markSaved()
  return { synced }
}

/**
 * How many references show a shape that a dynamic block once had. It is a definition of its own, which no edit
 * of the dynamic block changes.
 */
export function countShapedReferences(doc: Document, name: string): number {
  const root = rootOf(doc)
  const shapes = new Set<string>()
  for (const [key, { effectiveName }] of root.blocks) {
    if (effectiveName && isSameName(effectiveName, name)) shapes.add(nameKey(key))
  }
  if (!shapes.size) return 0
  let count = 0
  for (const { entities } of [root, ...(root.layouts ?? []), ...root.blocks.values()]) {
    for (const e of entities) if (e.type === 'INSERT' && shapes.has(nameKey(e.block))) count++
  }
  return count
}

/** All that decides about the attributes of the references. */
function attributeSignature(block: Block): string {
  return JSON.stringify([block.base, attdefsOf(block).map((attdef) => ({ ...attdef, id: 0 }))])
}

/**
 * To be called whenever the editor is left. Dimensions write their blocks into the drawing outside any step;
 * those that nothing shows any more go, and their names are returned.
 */
export function discardBlockEdit({ doc, known }: BlockEdit): string[] {
  const root = rootOf(doc)
  const removed = formerPictures(root).flatMap(({ name }) => (known.has(name) ? [] : name))
  for (const name of removed) root.blocks.delete(name)
  retireBlockNames(root, removed)
  return removed
}

/** The drawing as it would be with the working copy saved, for a copy that has to hold all work. */
export function withBlockEdit(root: Document, edit: BlockEdit): Document {
  const blocks = new Map(root.blocks)
  const isReferred = root.kept || root.ties
  const entities = isReferred
    ? edit.doc.entities.map((entity) => ({ ...entity, id: idInBlock(edit, entity) }))
    : edit.doc.entities
  if (blocks.has(edit.name)) {
    blocks.set(edit.name, { ...edit.block, entities, base: edit.state.base })
  }
  return { ...root, blocks }
}
