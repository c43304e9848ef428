/**
 * How a large drawing is shown: building its scene in slices, drawing all of it and a room of it, and
 * following an edit. The canvas does nothing here, so that the figures are this program's own.
 *
 *   node scripts/bench.js scene [entities] [runs]
 */
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import type { Steps } from '../src/core/model/steps.ts'
import type { DisplayView } from '../src/core/model/types.ts'
import { fitView } from '../src/core/scene/displayView.ts'
import type { DrawingContext } from '../src/core/scene/drawingContext.ts'
import { drawSceneSteps } from '../src/core/scene/drawScene.ts'
import { buildSceneSteps, type Scene, updateScene } from '../src/core/scene/scene.ts'
import { generateDrawing } from './generateDrawing.ts'

/** All times in milliseconds, the best of the runs. */
export interface SceneTimes {
  items: number
  build: number
  /** The longest that the window would be held while building. */
  buildPause: number
  everything: number
  /** Until the first line of everything is on the canvas. */
  firstStroke: number
  drawingPause: number
  room: number
  edit: number
}

export function measureScene(count: number, runs: number): SceneTimes {
  const doc = readDxf(generateDrawing(count))
  const best: SceneTimes = {
    items: 0,
    build: Infinity,
    buildPause: Infinity,
    everything: Infinity,
    firstStroke: Infinity,
    drawingPause: Infinity,
    room: Infinity,
    edit: Infinity,
  }
  for (let run = 0; run < runs; run++) {
    const built = timed(buildSceneSteps(doc))
    const scene = built.result
    const whole = fitView(scene.bbox, 1600, 1000)
    const canvas = silentCanvas()
    const drawn = timed(drawSceneSteps(canvas.context, scene, whole))
    best.items = scene.count
    best.build = Math.min(best.build, built.total)
    best.buildPause = Math.min(best.buildPause, built.longest)
    best.everything = Math.min(best.everything, drawn.total)
    best.drawingPause = Math.min(best.drawingPause, drawn.longest)
    best.firstStroke = Math.min(best.firstStroke, canvas.firstStroke() - drawn.started)
    best.room = Math.min(best.room, roomTime(scene, whole))
    best.edit = Math.min(best.edit, editTime(scene))
  }
  return best
}

function timed<Result>(steps: Steps<Result>) {
  const started = performance.now()
  let last = started
  let longest = 0
  for (;;) {
    const step = steps.next()
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    if (step.done) return { result: step.value, started, total: now - started, longest }
  }
}

/** Takes every call; remembers when it was first told to put something on itself. */
function silentCanvas() {
  let first = 0
  const note = (): void => {
    first ||= performance.now()
  }
  const silent = (): void => {}
  const calls = ['save', 'restore', 'setTransform', 'transform', 'translate', 'rotate', 'scale']
  const path = ['beginPath', 'moveTo', 'lineTo', 'rect', 'arc', 'ellipse', 'clip', 'setLineDash']
  const context = Object.fromEntries([
    ...[...calls, ...path, 'fillRect'].map((name) => [name, silent]),
    ...['fill', 'stroke', 'fillText', 'drawImage'].map((name) => [name, note]),
    ['measureText', (text: string) => ({ width: 50 * text.length })],
  ]) as unknown as DrawingContext
  return { context, firstStroke: () => first }
}

/** A frame of a room in the middle of the drawing, the best of several. */
function roomTime(scene: Scene, whole: DisplayView): number {
  const room = { ...whole, zoom: whole.zoom * 500 }
  let best = Infinity
  for (let frame = 0; frame < 10; frame++) {
    best = Math.min(best, timed(drawSceneSteps(silentCanvas().context, scene, room)).total)
  }
  return best
}

/** Following an edit of one entity, on average over many. */
function editTime(scene: Scene): number {
  const { entities } = scene.doc
  const edits = Math.min(entities.length, 500)
  const started = performance.now()
  for (let i = 0; i < edits; i++) {
    const at = Math.floor((i * entities.length) / edits)
    entities[at] = { ...entities[at], color: 1 + (i % 7) }
    updateScene(scene, [entities[at].id])
  }
  return (performance.now() - started) / edits
}
