/**
 * The model as the VIEWPORTs of a sheet show it, each without the layers that it freezes. Only one scene is
 * whole; from it another is derived by building anew what may lie on the layers that are frozen in addition.
 */
import { unionBox } from '../../geometry/matrix.ts'
import { vpFrozen } from '../../layouts/frozenLayers.ts'
import { nameKey } from '../../model/names.ts'
import { drain, type Steps } from '../../model/steps.ts'
import type { Box, Document, Entity } from '../../model/types.ts'
import { docWithFrozen } from '../../scene/draw/paperSheet.ts'
import { buildSceneSteps, type Scene } from '../../scene/scene.ts'
import type { ModelSceneSource, PlotItems, PlotScene } from './options.ts'

type Run = <Result>(steps: Steps<Result>) => Result | Promise<Result>

const layerSet = (names: readonly string[]): Set<string> => new Set(names.map(nameKey))

const keyOf = (layers: ReadonlySet<string>): string => [...layers].sort().join('\u0001')

/** `run` builds: at once, or in slices that leave the window its turns. */
export function memoModelScene(doc: Document, run: Run = drain): ModelSceneSource {
  let base: { scene: Scene; layers: Set<string> } | null = null
  let derived: { scene: PlotScene; key: string } | null = null

  const rebuild = async (layers: Set<string>): Promise<Scene> => {
    derived = null
    base = null
    const scene = await run(buildSceneSteps(docWithFrozen(doc, [...layers])))
    base = { scene, layers }
    return scene
  }
  const source: ModelSceneSource = async (frozen) => {
    const layers = layerSet(frozen)
    if (!base || ![...base.layers].every((layer) => layers.has(layer))) return rebuild(layers)
    const key = keyOf(layers)
    if (key === keyOf(base.layers)) return base.scene
    if (derived?.key !== key) {
      derived = null
      derived = { scene: await run(deriveScene(doc, base.scene, base.layers, layers)), key }
    }
    return derived.scene
  }
  source.prepare = async (lists) => {
    const [first = new Set<string>(), ...others] = lists.map(layerSet)
    const common = new Set([...first].filter((layer) => others.every((each) => each.has(layer))))
    if (!base || keyOf(base.layers) !== keyOf(common)) await rebuild(common)
  }
  return source
}

/** Entities looked at between two pauses. */
const TICK = 2000

/** The scene without the layers of `frozen`, from one that lacks only those of `baseFrozen`. */
function* deriveScene(
  doc: Document,
  base: Scene,
  baseFrozen: ReadonlySet<string>,
  frozen: ReadonlySet<string>,
): Steps<PlotScene> {
  const affected = new AffectedEntities(
    doc,
    [...frozen].filter((l) => !baseFrozen.has(l)),
  )
  const without = docWithFrozen(doc, [...frozen])
  const entities: Entity[] = []
  const ids = new Set<number>()
  for (let i = 0; i < doc.entities.length; i++) {
    if (i % TICK === 0) yield
    const entity = doc.entities[i]
    // Two with one id can't be told apart in a scene.
    if (entity.id === doc.entities[i - 1]?.id) return yield* buildSceneSteps(without)
    if (!affected.has(entity)) continue
    entities.push(entity)
    ids.add(entity.id)
  }
  const fresh = yield* buildSceneSteps({ ...without, entities })
  const { table } = base
  const isRenewed = (place: number): boolean => ids.has(table.idAt(place)!)
  let drawn: Box | null = null
  let placeholders: Box | null = null
  for (let page = 0; page < table.pages.length; page++) {
    const isHidden = (place: number) => isRenewed(place) || table.isPlaceholder(place)
    drawn = unionBox(drawn, table.extents(isHidden, page, page + 1))
    if (!drawn) placeholders = unionBox(placeholders, table.extents(isRenewed, page, page + 1))
    yield
  }
  return new MergedScene(base, fresh, ids, unionBox(drawn, fresh.bbox) ?? placeholders)
}

/** Tells which entities may show something on some layers. */
class AffectedEntities {
  private readonly doc: Document
  private readonly layers: readonly string[]
  private readonly blocks = new Map<string, boolean>()

  constructor(doc: Document, layers: readonly string[]) {
    this.doc = doc
    this.layers = layers
  }

  has(entity: Entity): boolean {
    if (vpFrozen({ frozen: this.layers }, entity.layer || '0')) return true
    switch (entity.type) {
      case 'DIMENSION':
      case 'MLINE':
      case 'MLEADER':
        return true
      case 'INSERT':
        return !!entity.attribs?.some((each) => this.has(each)) || this.hasInBlock(entity.block)
      default:
        return false
    }
  }

  private hasInBlock(name: string): boolean {
    let isAffected = this.blocks.get(name)
    if (isAffected === undefined) {
      // A block that holds itself counts as affected.
      this.blocks.set(name, true)
      isAffected = !!this.doc.blocks.get(name)?.entities.some((each) => each && this.has(each))
      this.blocks.set(name, isAffected)
    }
    return isAffected
  }
}

/** A scene in which the entities with some ids are as in another. */
class MergedScene implements PlotScene {
  readonly bbox: Box | null
  private readonly base: Scene
  private readonly fresh: Scene
  private readonly ids: ReadonlySet<number>

  constructor(base: Scene, fresh: Scene, ids: ReadonlySet<number>, bbox: Box | null) {
    this.bbox = bbox
    this.base = base
    this.fresh = fresh
    this.ids = ids
  }

  *itemList(box?: Box): Steps<PlotItems> {
    const { base, fresh, ids } = this
    const kept = box ? yield* base.placesIn(box) : yield* base.table.all()
    const renewed = box ? yield* fresh.placesIn(box) : yield* fresh.table.all()
    const keptItems = yield* base.table.list(kept)
    const renewedItems = yield* fresh.table.list(renewed)
    const firstOf = new Map<number, number>()
    for (let i = 0; i < renewed.length; i++) {
      if (i % TICK === 0) yield
      const id = fresh.table.idAt(renewed[i])!
      if (!firstOf.has(id)) firstOf.set(id, i)
    }
    /** Places in the one list, and from its end on in the other. */
    const order = new Uint32Array(kept.length + renewed.length)
    let length = 0
    let previous: number | undefined
    for (let i = 0; i < kept.length; i++) {
      if (i % TICK === 0) yield
      const id = base.table.idAt(kept[i])!
      if (!ids.has(id)) order[length++] = i
      else if (id !== previous) {
        let j = firstOf.get(id) ?? renewed.length
        for (; j < renewed.length && fresh.table.idAt(renewed[j]) === id; j++) {
          order[length++] = kept.length + j
        }
      }
      previous = id
    }
    return {
      length,
      at(i) {
        const at = order[i]
        return at < kept.length ? keptItems.at(at) : renewedItems.at(at - kept.length)
      },
    }
  }
}
