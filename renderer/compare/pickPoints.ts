/** Picks the points by which two drawings are laid on one another, first in the one, then in the other. */
import type { Point } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import type { DocState } from '../app/docState.ts'
import { showPlace } from '../app/place.ts'
import { Tool, type ToolKey } from '../tools/tool.ts'
import type { CompareSource } from './chooseDrawings.ts'

export interface PickedPoints {
  a1: Point
  a2: Point | null
  b1: Point
  b2: Point | null
}

const PICK = 'comparepick'

const PROMPTS = [
  'Compare: pick a base point in A',
  'Compare: pick a second point in A (Enter for none)',
  'Compare: pick a base point in B',
  'Compare: pick a second point in B (Enter for none)',
]

interface Job {
  slots: (Point | null)[]
  later: DocState
  done(points: PickedPoints | null): void
}

/** Null when the picking was cancelled. A drawing that was only read gets a tab, which stays. */
export async function pickPoints(
  app: App,
  a: CompareSource,
  b: CompareSource,
): Promise<PickedPoints | null> {
  for (const { tab, label } of [a, b]) {
    if (tab?.places.block) throw new Error(`Close the block editor of ${label} first (BCLOSE).`)
  }
  const [earlier, later] = [shownTab(app, a), shownTab(app, b)]
  const known = app.tools[PICK]
  const tool = known instanceof ComparePickTool ? known : new ComparePickTool(app)
  app.tools[PICK] = tool
  showModel(app, earlier)
  return new Promise((done) => tool.start({ slots: [], later, done }))
}

function shownTab(app: App, source: CompareSource): DocState {
  if (!source.tab || !app.tabs.includes(source.tab)) {
    source.tab = app.installDoc(source.doc, source.file)
  }
  return source.tab
}

/** Only models are compared, so its points and marks are those of the model. */
export function showModel(app: App, tab: DocState): void {
  if (app.active !== tab || tab.places.shown !== tab.places.model) {
    showPlace(app, tab, tab.places.model)
  }
}

class ComparePickTool extends Tool {
  override readonly withSelected = 'leaves'
  override readonly followsDialog = true
  private readonly app: App
  private job: Job | null = null

  constructor(app: App) {
    super(app)
    this.app = app
    app.settlers.add(async (_tab, why) => {
      if (why === 'close') this.end(null)
      return true
    })
  }

  start(job: Job): void {
    this.job = job
    const { lastCommand } = this.h
    this.h.setTool(PICK)
    // Enter is to repeat what was used before.
    this.h.lastCommand = lastCommand
  }

  override get prompt(): string {
    return PROMPTS[this.job?.slots.length ?? 0] ?? ''
  }

  override deactivate(): void {
    super.deactivate()
    // Another drawing coming to the front starts it anew at once; another tool ends it.
    queueMicrotask(() => {
      if (this.h.toolId !== PICK) this.end(null)
    })
  }

  override click({ x, y }: Point): void {
    this.advance({ x, y })
  }

  override key({ key }: ToolKey): boolean {
    if (key === 'Escape') this.end(null)
    else if (key !== 'Enter') return false
    else if (this.job && this.job.slots.length % 2) this.advance(null)
    return true
  }

  override cancel(): void {
    this.end(null)
  }

  private advance(point: Point | null): void {
    const { job } = this
    if (!job) return
    const { slots } = job
    slots.push(point)
    // A direction needs a second point in both.
    if (slots.length === 3 && !slots[1]) slots.push(null)
    const [a1, a2, b1, b2] = slots
    if (slots.length === 4 && a1 && b1) {
      this.end({ a1, a2, b1, b2 })
      return
    }
    this.vp.lastPoint = point
    if (slots.length === 2) {
      showModel(this.app, job.later)
      this.vp.lastPoint = null
    }
    this.h.refreshPrompt()
  }

  private end(points: PickedPoints | null): void {
    const { job } = this
    if (!job) return
    this.job = null
    if (this.h.toolId === PICK) this.h.setTool('select')
    job.done(points)
  }
}
