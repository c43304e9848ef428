/**
 * The spaces of an open drawing: the model and its layouts. A layout is worked on through a document that
 * is a live view of the drawing, with the layout's entities in place of the model's, so that tools,
 * panels and undo need not know what they work on.
 */
import { documentView } from '../model/documentView.ts'
import type { ChangeInfo } from '../model/session.ts'
import type { Document, Layout } from '../model/types.ts'
import type { SpatialIndex } from '../pick/spatialIndex.ts'
import { docWithFrozen } from '../scene/draw/paperSheet.ts'
import { buildScene, type Scene, updateScene } from '../scene/scene.ts'

export const MODEL = 'Model'

export interface SpaceDoc extends Document {
  readonly modelDoc: Document
  readonly layout: Layout
}

/** A layout seen as a document. It holds nothing itself: what is read or written is the drawing's own. */
export function spaceDoc(doc: Document, layout: Layout): SpaceDoc {
  const own = {
    layout,
    get entities() {
      return layout.entities
    },
    set entities(entities) {
      layout.entities = entities
    },
  }
  return documentView(doc, own) as SpaceDoc
}

export interface ShownModel {
  scene: Scene
  index: SpatialIndex
}

/**
 * The documents and scenes of a drawing's spaces. A layout's belong to its record: names can be changed, and
 * be given to another layout.
 */
export class Spaces {
  /** The model as VIEWPORTs show it, by the layers frozen in them. */
  readonly scenes = new Map<string, Scene>()
  /** What the model was last shown with, kept while something else is in front. */
  model: ShownModel | null = null
  private readonly doc: Document
  private readonly docs = new Map<Layout, SpaceDoc>()

  constructor(doc: Document) {
    this.doc = doc
  }

  /** Always the same document for the same space: undo steps are known by it. */
  docOf(layout: Layout | null): Document {
    if (!layout) return this.doc
    const known = this.docs.get(layout)
    if (known) return known
    const made = spaceDoc(this.doc, layout)
    this.docs.set(layout, made)
    return made
  }

  /** Keeps what the model was shown with. VIEWPORTs that freeze no layer draw the same scene. */
  keepModel(shown: ShownModel): void {
    this.model = shown
    this.scenes.set('', shown.scene)
  }

  /** Gives back what is left of it. */
  takeModel(): Partial<ShownModel> {
    const kept = this.model ?? { scene: this.scenes.get('') }
    this.model = null
    return kept
  }

  /** The model without the layers of these names. */
  modelScene(frozen: readonly string[]): Scene {
    const key = frozen.join('\u0001')
    const known = this.scenes.get(key)
    if (known) return known
    const scene = buildScene(docWithFrozen(this.doc, frozen))
    this.scenes.set(key, scene)
    return scene
  }

  /** Brings what is kept of the model up to date; `shown` is the scene that already is. */
  follow({ doc, ids, moved, structure }: ChangeInfo, shown: object): void {
    if (structure) {
      this.forgetModel()
    } else if (doc === this.doc) {
      for (const scene of this.scenes.values()) if (scene !== shown) updateScene(scene, ids, moved)
      this.model?.index.update(ids, moved)
    }
  }

  forgetModel(): void {
    this.scenes.clear()
    this.model = null
  }
}
