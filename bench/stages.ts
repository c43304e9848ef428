/**
 * The stages of work on one drawing, run and timed inside the window. What a stage leaves behind is kept, so
 * that the memory can be looked at between two stages.
 */
import type { App } from '../renderer/app/app.ts'
import { READING_SHARE, readDxfAsync } from '../renderer/app/opening/readerThread.ts'
import { applyProps } from '../renderer/dialogs/properties.ts'
import '../renderer/viewport/textMeasure.ts'
import type { Viewport } from '../renderer/viewport/viewport.ts'
import { compareSteps } from '../src/core/compare/compare.ts'
import { buildCompareSteps } from '../src/core/compare/drawing/compareDrawing.ts'
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import { setEntityProps } from '../src/core/edit/editCommands.ts'
import { codeOf } from '../src/core/model/errors.ts'
import type { Steps } from '../src/core/model/steps.ts'
import type { Document } from '../src/core/model/types.ts'
import { SpatialIndex } from '../src/core/pick/spatialIndex.ts'
import { exportPdf } from '../src/core/plot/pdf/exportPdf.ts'
import { buildSceneSteps, type Scene } from '../src/core/scene/scene.ts'

declare global {
  var app: App
}

/** Milliseconds; the floor is what the least work of this kind takes in the same run. */
export interface Measured {
  time: number
  floor?: number
}

const RUNS = 3
const POINTS = 500
const POINTING_RUNS = 20

let bytes = new Uint8Array(0)
let doc: Document | null = null
let scene: Scene | null = null
let index: SpatialIndex | null = null

function elapsed(work: () => unknown): number {
  const started = performance.now()
  work()
  return performance.now() - started
}

const best = (times: readonly number[]) => Math.min(...times)

export async function load(path: string): Promise<number> {
  const file = await api.readLargeFile?.(path)
  if (!file) throw new Error('The drawing could not be loaded.')
  bytes = new Uint8Array(await file.arrayBuffer())
  return bytes.length
}

/** Beside decoding the bytes to text and splitting that into lines. */
export function read(): Measured {
  const times: number[] = []
  const floors: number[] = []
  for (let run = 0; run < RUNS; run++) {
    doc = null
    times.push(
      elapsed(() => {
        doc = readDxf(bytes)
      }),
    )
    floors.push(elapsed(() => new TextDecoder().decode(bytes).split('\n').length))
  }
  return { time: best(times), floor: best(floors) }
}

/** Reading on the reader thread, and how much longer it takes until the window has all of the drawing. */
export async function readOnThread(): Promise<{ reading: Measured; handOff: Measured }> {
  const readings: number[] = []
  const handOffs: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const content = new Blob([bytes])
    const started = performance.now()
    let read = 0
    await readDxfAsync(content, {
      onProgress: (fraction) => {
        if (fraction >= READING_SHARE) read ||= performance.now()
      },
    })
    const ended = performance.now()
    readings.push((read || ended) - started)
    handOffs.push(ended - (read || ended))
  }
  return { reading: { time: best(readings) }, handOff: { time: best(handOffs) } }
}

function run<Result>(steps: Steps<Result>): { result: Result; time: number; longest: number } {
  const started = performance.now()
  let last = started
  let longest = 0
  for (;;) {
    const step = steps.next()
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    if (step.done) return { result: step.value, time: now - started, longest }
  }
}

export function buildScene(): Measured {
  const times: number[] = []
  for (let i = 0; i < RUNS; i++) {
    scene = null
    const { result, time } = run(buildSceneSteps(doc as Document))
    scene = result
    times.push(time)
  }
  return { time: best(times) }
}

export function buildIndex(): Measured {
  const times: number[] = []
  for (let i = 0; i < RUNS; i++) {
    times.push(
      elapsed(() => {
        index = new SpatialIndex(doc as Document)
      }),
    )
  }
  return { time: best(times) }
}

/** Lets go of everything; the rest is measured on the drawing that the window shows. */
export function forget(): void {
  bytes = new Uint8Array(0)
  doc = null
  scene = null
  index = null
}

export const held = () => [bytes, doc, scene, index].filter(Boolean).length

/**
 * What the window shows beside a revision in which a few lines are longer: compared, and the result made a
 * drawing. The longest step is how long a Cancel may have to wait.
 */
export function compareRevision(): { whole: Measured; held: Measured } | null {
  const earlier = app.fileDoc
  const entities = earlier.entities.map((e, i) =>
    i % 1000 || e.type !== 'LINE' ? e : { ...e, p2: { x: e.p2.x + 1, y: e.p2.y } },
  )
  const later = { ...earlier, entities }
  try {
    const compared = run(compareSteps(earlier, later, { tol: 1, align: 'auto' }))
    const drawn = run(buildCompareSteps(earlier, later, compared.result))
    const held = Math.max(compared.longest, drawn.longest)
    return { whole: { time: compared.time + drawn.time }, held: { time: held } }
  } catch (error) {
    // It doesn't fit in the memory of a window.
    if (codeOf(error) === 'TOO_LARGE') return null
    throw error
  }
}

/** Until the picture is whole, and how long the window was held before it first showed. */
export async function fullFrame(): Promise<{ whole: Measured; first: Measured }> {
  const { vp } = app
  const whole: number[] = []
  const first: number[] = []
  for (let i = 0; i < RUNS; i++) {
    vp.invalidate()
    const started = performance.now()
    vp.render()
    first.push(performance.now() - started)
    // What is in the making asks for the next frame until it is done.
    while (!isWhole()) await new Promise(requestAnimationFrame)
    whole.push(performance.now() - started)
  }
  return { whole: { time: best(whole) }, first: { time: best(first) } }
}

/** The frame is private to the viewport, but a measurement may look. */
function isWhole(): boolean {
  const { frames } = app.vp as unknown as { frames: { model: { isWhole: boolean } } }
  return frames.model.isWhole
}

/** Shows a room in the middle of the drawing. */
export function zoomToRoom(): void {
  const { vp } = app
  vp.zoomExtents()
  const { minx, maxx, miny, maxy } = vp.scene.bbox ?? { minx: 0, maxx: 1, miny: 0, maxy: 1 }
  const [cx, cy] = [(minx + maxx) / 2, (miny + maxy) / 2]
  vp.zoomBox({ minx: cx - 60, maxx: cx + 60, miny: cy - 40, maxy: cy + 40 })
}

/** On average over places spread over the window. The first runs are mostly the browser compiling. */
export function pointing(): { pick: Measured; snap: Measured } {
  const { vp } = app
  const { width, height } = vp.view
  const over = (act: (x: number, y: number) => void) => {
    const run = () => {
      for (let i = 0; i < POINTS; i++) act((i * 137) % width, (i * 71) % height)
    }
    return best(Array.from({ length: POINTING_RUNS }, () => elapsed(run))) / POINTS
  }
  return {
    pick: { time: over((x, y) => vp.pick(vp.toWorld(x, y))) },
    snap: { time: over((x, y) => vp.resolve(x, y)) },
  }
}

/** One object changed, the picture patched and drawn. */
export function editOne(): Measured {
  const { vp, session } = app
  const { entities } = vp.doc
  const edits = 100
  const time = elapsed(() => {
    for (let i = 0; i < edits; i++) {
      const { id } = entities[Math.floor((i * entities.length) / edits)]
      setEntityProps(session, [id], { color: 1 + (i % 6) })
      vp.render()
    }
  })
  return { time: time / edits }
}

/** Edits of everything selected, as a hand types them. */
const EDITS = {
  move: ['move', '0,0', '10,5'],
  copy: ['copy', '0,0', '10,5'],
  rotate: ['rotate', '0,0', '30'],
  scale: ['scale', '0,0', '2'],
  mirror: ['mirror', '0,0', '10,5'],
  explode: ['explode'],
} as const

export type Edit = keyof typeof EDITS | 'colour' | 'layer'

interface Edited {
  whole: Measured
  held: Measured
}

/** Everything changed in one step, and that taken back: each until the picture shows it. */
export async function editAll(name: Edit): Promise<{ edit: Edited; undo: Edited }> {
  const { session, doc } = app
  const [layer] = [...doc.layers.keys()].slice(-1)
  if (name === 'layer') app.vp.setSelection([])
  else app.selectAll()
  const edit = await untilShown(() => {
    if (name === 'layer') session.transact('Layer', (tx) => tx.layer(layer, { visible: false }))
    else if (name === 'colour') applyProps(app, { color: 3 })
    else for (const line of EDITS[name]) app.submit(line)
  })
  app.setTool('select')
  return { edit, undo: await untilShown(() => app.undo()) }
}

async function untilShown(change: () => void): Promise<Edited> {
  const holds = watchHolds()
  // Only tasks that begin from now on are watched.
  await new Promise((resolve) => setTimeout(resolve))
  const started = performance.now()
  change()
  while (!isSettled()) await new Promise((resolve) => setTimeout(resolve, 5))
  const time = performance.now() - started
  return { whole: { time }, held: { time: await holds.longest() } }
}

/** What is running is private to the window, but a measurement may look. */
function isSettled(): boolean {
  const { longEdits, vp } = app as unknown as { longEdits: { current: unknown }; vp: Viewport }
  return !longEdits.current && vp.isDrawn
}

/** Beside writing the same bytes to the same place. */
export async function save(): Promise<{ whole: Measured; held: Measured }> {
  const path = app.file.path as string
  const holds = watchHolds()
  const started = performance.now()
  if (!(await app.save())) throw new Error('The drawing was not saved.')
  const time = performance.now() - started
  const held = await holds.longest()
  const file = await api.readLargeFile?.(path)
  const written = new Uint8Array((await file?.arrayBuffer()) as ArrayBuffer)
  const again = performance.now()
  await api.writeFile(path, written)
  return { whole: { time, floor: performance.now() - again }, held: { time: held } }
}

/** All of the drawing on one sheet, as a PDF. */
export async function plot(): Promise<{ whole: Measured; held: Measured }> {
  const holds = watchHolds()
  const started = performance.now()
  await exportPdf(app.fileDoc, { scene: app.vp.scene, pageSize: 'A0' })
  const time = performance.now() - started
  return { whole: { time }, held: { time: await holds.longest() } }
}

/** Watches how long the window is held at a time. */
function watchHolds(): { longest(): Promise<number> } {
  let longest = 0
  const observer = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  })
  observer.observe({ type: 'longtask' })
  return {
    async longest() {
      // The last one is told a moment later.
      await new Promise((resolve) => setTimeout(resolve, 500))
      observer.disconnect()
      return longest
    },
  }
}

/** Notes from now on when the window is held and when the picture of a new drawing is there. */
export function watchOpening(): Promise<{ progress: number; picture: number; held: number }> {
  const started = performance.now()
  let progress = 0
  const holds = watchHolds()
  const toast = document.getElementById('toast')
  const said = toast?.textContent
  return new Promise((resolve) => {
    const look = () => {
      const now = performance.now() - started
      if (toast?.textContent !== said) progress ||= now
      if (!app.file.path) {
        requestAnimationFrame(look)
        return
      }
      // The drawing's own frame was asked for before this one, so it is on the canvas in the next.
      requestAnimationFrame(async () => {
        const picture = performance.now() - started
        resolve({ progress, picture, held: await holds.longest() })
      })
    }
    look()
  })
}

/** The times between the display's frames while `watching`. */
export async function frameGaps(milliseconds: number): Promise<number[]> {
  const gaps: number[] = []
  const until = performance.now() + milliseconds
  let last = await new Promise(requestAnimationFrame)
  while (last < until) {
    const now = await new Promise(requestAnimationFrame)
    gaps.push(now - last)
    last = now
  }
  return gaps.sort((a, b) => a - b)
}
