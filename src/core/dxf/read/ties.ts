/**
 * What ties hatches, dimensions and leaders to other objects. A tie is kept if all of these are, and says what is
 * known to be safe; else it counts as lost. Whoever is followed names its followers, so most entities cost nothing.
 */
import type { Entity, Pair, RawPair, Tie, TiedObject } from '../../model/types.ts'
import type { Rec } from '../records.ts'
import { FOLLOWERS, Measure, tiedObject } from '../ties.ts'
import { isReference, isStringCode } from '../tokens.ts'
import type { ReadContext } from './readContext.ts'

const [MARKER, HANDLE, OWN_LISTS, LAYER] = [100, 5, 102, 8]
/** Whom a record informs, and what a hatch or the tie of a dimension follows. */
const OBJECT = 330
/** In a hatch: its paths begin, a path, and the pattern that comes after all paths. */
const [PATHS, PATH, PATTERN] = [91, 92, 75]
/** What other programs find the paths with: a pixel's size, and points inside. */
const [PIXEL, SEEDS] = [47, 98]
const TEXT = 340
/** How a leader meets its text. */
const LEADER_CODES: ReadonlySet<number> = new Set([
  ...[73, 74, 75, 40, 41, TEXT],
  ...[211, 221, 231, 212, 222, 232, 213, 223, 233],
])
/** The points that a dimension follows: ends, middles and centres of objects. Other kinds bring more groups. */
const PLAIN_POINTS = /^( 1 72( 331)+ 73 91 40 10 20 30 75)+$/

interface Candidate {
  /** The object that follows, and the one that hears of changes in its place. */
  follower: number
  informed: number
  /** Null when they say more than is kept. */
  groups: readonly RawPair[] | null
}

interface Noted {
  entity: Entity['type']
  /** Null when its ties aren't kept. */
  measure: Measure | null
  list: Entity[]
  informs: ReadonlySet<number>
}

export class TieReader {
  private readonly candidates: Candidate[] = []
  /** Entities that may be tied, by their handles. */
  private readonly noted = new Map<number, Noted>()

  /** The tie of a dimension is an object of its own. */
  addAssociation(rec: Rec): void {
    const tags = rec.tags()
    const body = tags.slice(tags.findIndex(([code]) => code === MARKER))
    const start = body.findIndex(([code]) => code === 1)
    const points = body.slice(start)
    // Some converters have the first groups in another order.
    const head = [MARKER, OBJECT, 90, 70, 71].flatMap((code) => {
      const pair = body.slice(0, start).find((each) => each[0] === code)
      return pair ? [pair] : []
    })
    const isPlain = PLAIN_POINTS.test(points.map(([code]) => ` ${code}`).join(''))
    this.candidates.push({
      follower: Number.parseInt(head[1]?.[1] ?? '', 16),
      informed: handleOf(rec),
      groups: isPlain && head.length === 5 ? [...head, ...points] : null,
    })
  }

  note(rec: Rec, entity: Entity, list: Entity[]): void {
    const informs = informedBy(rec)
    const groups = groupsOf(rec)
    const mayFollow = groups || (entity.type === 'DIMENSION' && this.candidates.length > 0)
    if (!informs && !mayFollow) return
    const handle = handleOf(rec)
    if (groups) this.candidates.push({ follower: handle, informed: handle, groups })
    const measure = isWrittenAsRead(rec, entity, groups) ? new Measure(entity) : null
    this.noted.set(handle, { entity: entity.type, measure, list, informs: informs ?? NOBODY })
  }

  /** To be called when all entities are there. */
  finish(context: ReadContext): void {
    const ties: Tie[] = []
    for (const candidate of this.candidates) {
      const tie = this.tieOf(candidate, context)
      if (tie) ties.push(tie)
      else context.lose('tie')
    }
    if (ties.length) context.doc.ties = ties
  }

  private tieOf({ follower, informed, groups }: Candidate, context: ReadContext): Tie | null {
    const own = this.noted.get(follower)
    if (!groups?.every(isSound) || !own || (own.entity === 'DIMENSION') !== (follower !== informed))
      return null
    const places = new Map([[follower, 0]])
    const marked = groups.map(([code, value]): Pair => {
      if (!isReference(code)) return [code, value]
      const handle = Number.parseInt(value, 16)
      if (!places.has(handle)) places.set(handle, places.size)
      return [code, places.get(handle)!]
    })
    const blockOf = (list: Entity[]) =>
      list === context.doc.entities || context.isPaper(list) ? null : list
    const objects: TiedObject[] = []
    for (const handle of places.keys()) {
      const noted = this.noted.get(handle)
      if (!noted?.measure || blockOf(noted.list) !== blockOf(own.list)) return null
      if (noted !== own && !(canFollow(own, noted) && noted.informs.has(informed))) return null
      const object = tiedObject(noted.measure, own.entity)
      if (!object) return null
      objects.push(object)
    }
    return objects.length > 1 ? { objects, groups: marked } : null
  }
}

const canFollow = (own: Noted, { entity }: Noted): boolean =>
  own.entity === 'LEADER' ? entity === 'MTEXT' : !FOLLOWERS.has(entity)

/** Other programs refuse the whole file for one damaged number. */
const isSound = ([code, value]: RawPair): boolean =>
  isStringCode(code) || (/\d/.test(value) && Number.isFinite(Number(value)))

const NOBODY: ReadonlySet<number> = new Set()

function handleOf(rec: Rec): number {
  const pair = rec.find(HANDLE)
  return pair < 0 ? Number.NaN : rec.tk.handle(pair)
}

/** The objects that a record's head says to hear of its changes. */
function informedBy({ tk, a, b }: Rec): Set<number> | null {
  const { codes } = tk
  let informed: Set<number> | null = null
  let isInside = false
  for (let i = a + 1; i < b && codes[i] !== MARKER && codes[i] !== LAYER; i++) {
    if (codes[i] === OWN_LISTS) {
      isInside = tk.is(i, '{ACAD_REACTORS')
      if (isInside) informed ??= new Set()
    } else if (isInside && codes[i] === OBJECT) informed?.add(tk.handle(i))
  }
  return informed
}

/** What a hatch or leader says of the objects that it follows; nothing when it follows none. */
function groupsOf(rec: Rec): RawPair[] | null {
  if (rec.type === 'HATCH') return rec.int(71) === 1 ? hatchGroups(rec) : null
  if (rec.type !== 'LEADER' || !/[1-9a-f]/i.test(rec.str(TEXT))) return null
  return rec.tags().filter(([code]) => LEADER_CODES.has(code))
}

/** Groups mean other things in other places, so they are taken by position. */
function hatchGroups({ tk, a, b }: Rec): RawPair[] | null {
  const groups: RawPair[] = []
  let place = 0
  let follows = false
  for (let i = a + 1; i < b; i++) {
    const code = tk.codes[i]
    if (code === PATHS || code === PATTERN || code === SEEDS) place = code
    const isInPath = place === PATHS && (code === PATH || code === OBJECT)
    const isSeed = place === SEEDS && [SEEDS, 10, 20].includes(code)
    if (isInPath || isSeed || (place === PATTERN && code === PIXEL)) groups.push([code, tk.val(i)])
    if (isInPath && code === OBJECT) follows = true
  }
  return follows ? groups : null
}

/**
 * Whether other programs find the same object after a save. Those on another plane are brought into this one, some
 * are joined from parts, a leader may have got another point, and a damaged hatch may announce what it lacks.
 */
function isWrittenAsRead(rec: Rec, entity: Entity, groups: readonly RawPair[] | null): boolean {
  if (rec.num(210) || rec.num(220) || rec.num(230, 1) < 0) return false
  switch (entity.type) {
    case 'HATCH': {
      const count = (code: number) => groups?.filter((each) => each[0] === code).length
      const seeds = Number(groups?.find(([code]) => code === SEEDS)?.[1])
      return count(PATH) === entity.loops.length && count(10) === seeds && count(20) === seeds
    }
    case 'LEADER':
      return rec.all(10).length === entity.pts.length
    case 'DIMENSION':
      return true
    default:
      return rec.type === entity.type
  }
}
