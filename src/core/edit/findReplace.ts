/**
 * Find and replace over a whole drawing: the texts of every space, the attributes of INSERTs, and what
 * their blocks show, which is found but not replaced.
 */
import {
  ATT_INVISIBLE,
  blockContentView,
  isAttributeDefinition,
  tagFrom,
} from '../blocks/attributes.ts'
import { copyEntity, rootOf } from '../model/document.ts'
import { symbolName } from '../model/names.ts'
import type { Session } from '../model/session.ts'
import { ShownContent } from '../model/shownContent.ts'
import type { AttributeText, Document, Entity, InsertEntity } from '../model/types.ts'
import { isAttributeWithinReach, isLocked, isWithinReach } from '../pick/spatialIndex.ts'
import { displayText, type FindOptions, type Match, matcher, replaceInRaw } from './textTokens.ts'

/** How many results of text inside blocks one search lists. */
export const BLOCK_HIT_CAP = 2000
const MAX_DEPTH = 8

export interface FindResult {
  /** The entity in its space; for an attribute or text inside a block, the INSERT. */
  id: number
  type: Entity['type'] | 'ATTRIB'
  layer: string
  /** The text as it shows. */
  text: string
  start: number
  end: number
  /** The number of this match in `text`. */
  index: number
  editable: boolean
  /** "Model", a layout's name, or null in the block editor. */
  space: string | null
  place: string
  /** Empty for the entity's own text. */
  where: string
  /** The place of the attribute in its INSERT. */
  attrib?: number
  inBlock?: true
  /** Hidden or on a locked layer: it is shown, but not selected. */
  isOutOfReach: boolean
  /** On a locked layer: it isn't replaced. */
  isLocked: boolean
}

export type FindResults = FindResult[] & {
  /** Set when results inside blocks were left out. */
  blockHitsCapped?: true
}

interface Space {
  space: string | null
  place: string
  entities: Entity[]
}

function spacesOf(doc: Document): Space[] {
  if (doc.blockEdit) {
    return [{ space: null, place: `Block ${doc.blockEdit.name}`, entities: doc.entities }]
  }
  const root = rootOf(doc)
  const layouts = [...(root.layouts ?? [])].sort((a, b) => a.tab - b.tab)
  return [
    { space: 'Model', place: 'Model', entities: root.entities },
    ...layouts.map(({ name, entities = [] }) => ({
      space: name,
      place: `Layout ${name}`,
      entities,
    })),
  ]
}

/** What an entity shows by itself; null for one without text. */
function ownText(entity: Entity): string | null {
  if (entity.type === 'TEXT') return displayText(entity.text ?? '', { mtext: false })
  if (entity.type === 'MTEXT' || entity.type === 'MLEADER') return displayText(entity.text ?? '')
  return entity.type === 'DIMENSION' && entity.text ? displayText(entity.text) : null
}

function* shownAttributes(insert: InsertEntity): Generator<[number, AttributeText], void, void> {
  for (const [place, attribute] of (insert.attribs ?? []).entries()) {
    if (!((attribute.attrib?.flags ?? 0) & ATT_INVISIBLE)) yield [place, attribute]
  }
}

const attributeOf = (attribute: AttributeText, { block }: InsertEntity, { blocks }: Document) =>
  `attribute ${attribute.attrib?.tag ?? ''} of block ${symbolName(block, blocks)}`

interface BlockHit {
  type: Entity['type']
  text: string
  matches: Match[]
  where: string
  /** The INSERTs in the block that lead to the text, and the text itself. */
  path: readonly Entity[]
}

/** What the blocks of a drawing show of a query; each block is searched once. */
class BlockSearch {
  private readonly doc: Document
  private readonly find: (plain: string) => Match[]
  private readonly known = new Map<string, BlockHit[]>()

  constructor(doc: Document, find: (plain: string) => Match[]) {
    this.doc = doc
    this.find = find
  }

  hits(name: string, depth = 0): BlockHit[] {
    const known = this.known.get(name)
    if (known) return known
    // A block that contains itself finds this empty list.
    this.known.set(name, [])
    const block = this.doc.blocks.get(name)
    const hits: BlockHit[] = []
    if (block && !block.xref && depth < MAX_DEPTH) {
      for (const entity of block.entities) {
        // One more than can be listed is enough to say that some were left out.
        if (hits.length > BLOCK_HIT_CAP) break
        const shown = blockContentView(entity)
        if (shown)
          this.collect(hits, shown, ` in block ${symbolName(name, this.doc.blocks)}`, depth)
      }
    }
    this.known.set(name, hits)
    return hits
  }

  private collect(hits: BlockHit[], entity: Entity, suffix: string, depth: number): void {
    const add = (e: Entity, where: string, path: readonly Entity[]) => {
      const text = ownText(e) ?? ''
      const matches = this.find(text)
      if (matches.length) hits.push({ type: e.type, text, matches, where, path })
    }
    add(entity, suffix.trimStart(), [entity])
    if (entity.type !== 'INSERT') return
    for (const [, attribute] of shownAttributes(entity)) {
      add(attribute, attributeOf(attribute, entity, this.doc) + suffix, [entity, attribute])
    }
    for (const hit of this.hits(entity.block, depth + 1)) {
      if (hits.length > BLOCK_HIT_CAP) return
      hits.push({ ...hit, where: hit.where + suffix, path: [entity, ...hit.path] })
    }
  }
}

/** Every match in the drawing, or in the block being edited. `doc` is the space shown. */
export function findInDocument(doc: Document, query: string, options?: FindOptions): FindResults {
  const results: FindResults = []
  if (!query) return results
  const find = matcher(query, options)
  const root = rootOf(doc)
  const blocks = new BlockSearch(root, find)
  const content = new ShownContent(root)
  let inBlocks = 0
  for (const { space, place, entities } of spacesOf(doc)) {
    for (const entity of entities) {
      const { id, type } = entity
      const layer = entity.layer || '0'
      const text = ownText(entity)
      if (text) {
        const editable = type !== 'DIMENSION'
        for (const [index, [start, end]] of find(text).entries()) {
          const match = { text, start, end, index }
          results.push({
            id,
            type,
            layer,
            ...match,
            editable,
            space,
            place,
            where: '',
            isOutOfReach: !isWithinReach(content, entity),
            isLocked: isLocked(root, entity),
          })
        }
      }
      if (entity.type !== 'INSERT') continue
      for (const [attrib, attribute] of shownAttributes(entity)) {
        const shown = ownText(attribute)!
        for (const [index, [start, end]] of find(shown).entries()) {
          results.push({
            id,
            type: 'ATTRIB',
            layer: attribute.layer || layer,
            text: shown,
            start,
            end,
            index,
            editable: true,
            space,
            place,
            where: attributeOf(attribute, entity, root),
            attrib,
            isOutOfReach: !isAttributeWithinReach(content, entity, attribute),
            isLocked: isLocked(root, entity) || isLocked(root, attribute),
          })
        }
      }
      if (results.blockHitsCapped) continue
      for (const hit of blocks.hits(entity.block)) {
        for (const [index, [start, end]] of hit.matches.entries()) {
          if (inBlocks === BLOCK_HIT_CAP) {
            results.blockHitsCapped = true
            break
          }
          inBlocks++
          results.push({
            id,
            type: hit.type,
            layer,
            text: hit.text,
            start,
            end,
            index,
            editable: false,
            space,
            place,
            where: hit.where,
            inBlock: true,
            isOutOfReach: !isWithinReach(content, entity) || !content.showsIn(entity, ...hit.path),
            isLocked: isLocked(root, entity),
          })
        }
        if (results.blockHitsCapped) break
      }
    }
  }
  return results
}

/**
 * Where to go on after the result `at` was replaced: at the next one behind the text put in, else at the last
 * one. Where the text put in holds the query itself, that would begin to replace it again: then -1.
 */
export function resultAfterReplacing(
  before: readonly FindResult[],
  at: number,
  after: readonly FindResult[],
): number {
  const replaced = before[at]
  const isSameText = ({ id, attrib, inBlock }: FindResult) =>
    id === replaced.id && attrib === replaced.attrib && !inBlock
  /** The replacement ends as far from the end of its text as the match did. */
  const isBehind = ({ start, text }: FindResult) =>
    text.length - start <= replaced.text.length - replaced.end
  let next = before.findIndex(isSameText)
  let isQueryPutIn = false
  for (; next < after.length; next++) {
    const result = after[next]
    if (!isSameText(result) || isBehind(result)) return next
    isQueryPutIn ||= result.start >= replaced.start
  }
  return isQueryPutIn ? -1 : after.length - 1
}

/** Stands for the entity's own text where attributes are numbered. */
const OWN = -1

type Targets = Pick<FindResult, 'id' | 'index' | 'attrib' | 'inBlock'>

/** Entity ids, in them the parts of the entity, in them the numbers of the matches. */
function targetedParts(targets: readonly Targets[]): Map<number, Map<number, Set<number>>> {
  const parts = new Map<number, Map<number, Set<number>>>()
  for (const { id, index, attrib = OWN, inBlock } of targets) {
    if (inBlock) continue
    const ofEntity = parts.get(id) ?? new Map<number, Set<number>>()
    const numbers = ofEntity.get(attrib) ?? new Set()
    parts.set(id, ofEntity.set(attrib, numbers.add(index)))
  }
  return parts
}

/** Replaces every match that isn't locked, or those of some results, in one step; returns how many. */
export function replaceInDocument(
  s: Session,
  query: string,
  replacement: string,
  options: FindOptions = {},
  targets: readonly Targets[] | null = null,
): number {
  if (!query) return 0
  const parts = targets && targetedParts(targets)
  const root = rootOf(s.doc)
  return s.transact('Replace text', (tx) => {
    let count = 0
    /** The new text of a part, or null when it stays. */
    const replaced = (entity: Entity, part: number, text: string, mtext: boolean) => {
      const only = parts ? parts.get(entity.id)?.get(part) : null
      if (only === undefined) return null
      const result = replaceInRaw(text, query, replacement, options, { mtext, only })
      // An attribute definition shows its tag.
      const isTag = part === OWN && isAttributeDefinition(entity)
      const written = isTag ? tagFrom(result.text) : result.text
      if (!result.count || written === text || (isTag && !written)) return null
      count += result.count
      return written
    }
    const changed = (entity: Entity): Entity | null => {
      if (isLocked(root, entity)) return null
      if (entity.type === 'TEXT' || entity.type === 'MTEXT' || entity.type === 'MLEADER') {
        const text = replaced(entity, OWN, entity.text ?? '', entity.type !== 'TEXT')
        if (text === null) return null
        const copy = { ...copyEntity(entity), text }
        if (isAttributeDefinition(copy)) copy.attdef.tag = text
        return copy
      }
      if (entity.type !== 'INSERT') return null
      let copy: InsertEntity | null = null
      for (const [place, attribute] of shownAttributes(entity)) {
        if (isLocked(root, attribute)) continue
        const text = replaced(entity, place, attribute.text ?? '', attribute.type === 'MTEXT')
        if (text === null) continue
        copy ??= copyEntity(entity)
        copy.attribs![place].text = text
      }
      return copy
    }
    for (const { entities } of spacesOf(s.doc)) {
      for (const [place, entity] of entities.entries()) {
        if (parts && !parts.has(entity.id)) continue
        const copy = changed(entity)
        if (copy) tx.replaceAt(entities, place, copy)
      }
    }
    return count
  })
}
