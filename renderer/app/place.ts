/**
 * Where the user is in a drawing: in the model, on a layout, in the model through a window of a layout, or
 * in the working copy of a block. A place knows its session, what the canvas draws and how it was last seen;
 * `showPlace` is the only function that brings one on screen. Each tab stands at one place.
 *
 * A further kind of place is made by whoever opens it, and shown like the others.
 */
import { type BlockEdit, discardBlockEdit } from '../../src/core/blocks/blockEditor.ts'
import { MODEL, Spaces } from '../../src/core/layouts/spaces.ts'
import type { Session } from '../../src/core/model/session.ts'
import type { Box, DisplayView, Document, Layout } from '../../src/core/model/types.ts'
import type { SpatialIndex } from '../../src/core/pick/spatialIndex.ts'
import type { Scene } from '../../src/core/scene/scene.ts'
import type { ModelWindow } from '../layouts/modelWindow.ts'
import type { Viewport } from '../viewport/viewport.ts'
import type { App } from './app.ts'
import type { DocState } from './docState.ts'
import { savedTwist } from './savedView.ts'

export type SavedView = Required<Pick<DisplayView, 'cx' | 'cy' | 'zoom' | 'rot'>>

/** What is kept of a place while something else is on screen. */
export interface Seen {
  view?: SavedView | null
  selection?: ReadonlySet<number>
  scene?: Scene | null
  index?: SpatialIndex | null
}

export interface Place {
  readonly kind: 'model' | 'layout' | 'window' | 'block'
  /** The drawing's own session, or the block editor's. */
  readonly session: Session
  /** What the session works on while it is here. */
  readonly doc: Document
  /** The sheet that the canvas draws; null where there is none. */
  readonly layout: Layout | null
  /** Set for the model seen through a layout's window. */
  readonly mspace: ModelWindow | null
  /** Names the stack of earlier views, among the places of one drawing. */
  readonly key: string
  /** Where the tab stands again once another tab was in front; without it, here. */
  readonly base?: Place
  seen: Seen
}

/** The working copy of a block. */
export interface BlockPlace extends Place {
  readonly kind: 'block'
  readonly edit: BlockEdit
  /** Where the editor was opened, and returns to. */
  readonly from: Place
}

/** Why work that is no undo step yet must become one now; 'take back' is about the command under way alone. */
export type HandOver = 'leave' | 'take back' | 'undo' | 'save'

/** The places of one drawing, and at which of them its tab stands. */
export class Places {
  readonly spaces: Spaces
  readonly model: Place
  shown: Place
  /** The block editor's working copy, while it is open. */
  block: BlockPlace | null = null
  /** How many blocks were opened: what was seen or copied of one says nothing about the next. */
  private edits = 0
  private readonly sheets = new Map<Layout, Place>()

  constructor(doc: Document, session: Session) {
    this.spaces = new Spaces(doc)
    this.model = {
      kind: 'model',
      session,
      doc,
      layout: null,
      mspace: null,
      key: MODEL,
      seen: {},
    }
    this.shown = this.model
  }

  /** The place of a layout, or of the model for null. */
  of(layout: Layout | null): Place {
    if (!layout) return this.model
    const known = this.sheets.get(layout)
    if (known) return known
    const made: Place = {
      kind: 'layout',
      session: this.model.session,
      doc: this.spaces.docOf(layout),
      layout,
      mspace: null,
      get key() {
        return layout.name
      },
      seen: {},
    }
    this.sheets.set(layout, made)
    return made
  }

  addBlock(edit: BlockEdit, from: Place): void {
    const { session, doc, name } = edit
    const key = `block ${++this.edits} ${name}`
    this.block = {
      kind: 'block',
      session,
      doc,
      layout: null,
      mspace: null,
      key,
      seen: {},
      edit,
      from,
    }
  }

  /** Gives up the working copy. */
  removeBlock(): void {
    if (!this.block) return
    discardBlockEdit(this.block.edit)
    this.block = null
    // What was changed in the editor never reached the scenes of the other places.
    this.spaces.forgetModel()
  }

  /** For when the same objects look different now: what is kept for showing them again is out of date. */
  forgetScenes(): void {
    this.spaces.forgetModel()
    const places = [this.model, ...this.sheets.values(), this.shown, this.block]
    for (const place of places) if (place) place.seen.scene = null
  }

  /** The layout whose tab is marked; null for the model. */
  get layout(): Layout | null {
    return this.shown.layout
  }
}

export interface ShowPlace {
  /** Shows all of it, whatever was seen of it before. */
  fit?: boolean
  /** The view that the file was saved with. */
  initialView?: Box | null
}

/**
 * Leaves what is on screen and shows a place of a tab. A half-done command is dropped. A drawing in which a
 * block is edited shows nothing else until the editor is closed.
 */
export function showPlace(
  app: App,
  tab: DocState,
  wanted: Place,
  { fit = false, initialView = null }: ShowPlace = {},
): void {
  const { vp, documents } = app
  // First: what the hand has done by now may lead to another place.
  if (documents.active) app.handOver('leave')
  const place = tab.places.block ?? wanted
  const before = documents.active
  const changesTab = before !== tab
  app.restartTool(() => {
    if (before && app.tabs.includes(before)) leave(vp, before, changesTab)
    const { seen } = place
    const kept = place.doc === tab.doc ? tab.places.spaces.takeModel() : seen
    documents.active = tab
    tab.places.shown = place
    place.session.doc = place.doc
    vp.setSession(place.session, {
      layout: place.layout,
      mspace: place.mspace,
      fit: fit || !seen.view,
      view: fit ? null : seen.view,
      scene: kept.scene,
      index: kept.index,
      initialView,
      rot: place.kind === 'block' ? 0 : savedTwist(tab.doc),
    })
    // The viewport owns them now.
    seen.scene = null
    seen.index = null
  })
  // Last: a command that is started again must not take it for its choice.
  if (changesTab) vp.setSelection(place.seen.selection ?? [])
  app.refreshPanels()
  app.refreshStatus()
  app.updateTitle()
}

/** Keeps what is seen of a tab for when it comes back; the viewport gives up its scene and index. */
function leave(vp: Viewport, { doc, places }: DocState, changesTab: boolean): void {
  const { shown, spaces } = places
  const { scene, index } = vp
  shown.seen = {
    view: viewOf(vp.view),
    selection: vp.selection,
  }
  if (shown.doc === doc) spaces.keepModel({ scene, index })
  // Another place of the same drawing may change what these show.
  else if (changesTab) Object.assign(shown.seen, { scene, index })
  if (!shown.base) return
  if (shown.mspace) shown.base.seen = { view: viewOf(shown.mspace.paperView) }
  if (changesTab) places.shown = shown.base
}

function viewOf({ cx, cy, zoom, rot = 0 }: DisplayView): SavedView {
  return { cx, cy, zoom, rot }
}

/** Whether a drawing holds changes that no file has, those of an open block editor among them. */
export function hasChanges({ session, places }: DocState): boolean {
  return session.dirty || places.block?.session.dirty === true
}
