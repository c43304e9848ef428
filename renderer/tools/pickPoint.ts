/**
 * Asks for one point or one rectangle in the middle of something else: a command, a dialog that has closed
 * for it. The tool that ran before comes back afterwards, without taking the selection for its own.
 */
import { boxBetween } from '../../src/core/geometry/boxes.ts'
import type { Box, Point } from '../../src/core/model/types.ts'
import type { AppHost, ToolContract } from '../app/host.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { previewStroke, strokePoints, takeLastPoint } from './tool.ts'

const PICK = 'pickpoint'

/** Calls `picked` with the point; never when the user cancels or begins something else. */
export function pickPoint(
  app: AppHost,
  prompt: string,
  picked: (p: Point) => void,
  ended?: () => void,
): void {
  ask(app, { prompts: [prompt], picked: ([p]) => picked(p), ended, tracks: true })
}

/** Corners nearer than this span nothing. */
const SAME = 1e-12

/**
 * Asks for a box by two corners; it shows while the second is sought. Null when the user cancels or begins
 * something else, or for corners that span nothing; with `insists` such a corner is passed over.
 */
export function pickBox(
  app: AppHost,
  prompts: readonly [first: string, opposite: string],
  insists = false,
): Promise<Box | null> {
  return new Promise((resolve) => {
    const spans = ([a, b]: readonly Point[]) =>
      Math.abs(a.x - b.x) > SAME && Math.abs(a.y - b.y) > SAME
    ask(app, {
      prompts,
      picked: (corners) => resolve(spans(corners) ? boxBetween(corners[0], corners[1]) : null),
      ended: () => resolve(null),
      accepts: insists ? spans : undefined,
    })
  })
}

/** Its edges lie along the axes of the drawing, however the view is turned. */
function drawBox(ctx: CanvasRenderingContext2D, vp: Viewport, a: Point, b: Point): void {
  previewStroke(ctx, vp)
  strokePoints(ctx, vp, [a, { x: b.x, y: a.y }, b, { x: a.x, y: b.y }], true)
}

interface Question {
  /** For each point. */
  prompts: readonly string[]
  picked(points: readonly Point[]): void
  /** Told when they don't come. */
  ended?(): void
  /** A last point that makes others of them is passed over. */
  accepts?(points: readonly Point[]): boolean
  /** As with a tool that draws, grid snap applies. */
  tracks?: boolean
}

function ask(
  app: AppHost,
  { prompts, picked, ended, accepts = () => true, tracks }: Question,
): void {
  if (app.toolId === PICK) app.tool?.cancel?.()
  const tool = app.toolId ?? 'select'
  const { lastCommand, vp } = app
  const points: Point[] = []
  let isOver = false

  const end = (isAnswered: boolean) => {
    if (isOver) return
    isOver = true
    app.resumeTool(tool)
    app.lastCommand = lastCommand
    if (isAnswered) picked(points)
    else ended?.()
  }
  const take = ({ x, y }: Point) => {
    const all = [...points, { x, y }]
    const isLast = all.length === prompts.length
    if (isLast && !accepts(all)) return
    points.push({ x, y })
    vp.lastPoint = { x, y }
    if (isLast) end(true)
  }
  const pick: ToolContract = {
    get prompt() {
      return prompts[points.length]
    },
    withSelected: 'leaves',
    tracks,
    get ignoresOrtho() {
      return points.length > 0
    },
    followsDialog: true,
    activate() {
      if (!isOver) {
        vp.preview = (ctx) => {
          if (points.length) drawBox(ctx, vp, points[0], vp.cursor)
        }
        return
      }
      // Another drawing or space came to the front: the question was about the one before.
      app.setTool('select')
      app.lastCommand = lastCommand
    },
    deactivate() {
      vp.lastPoint = null
      if (isOver) return
      isOver = true
      app.lastCommand = lastCommand
      ended?.()
    },
    cancel: () => end(false),
    click: take,
    up(p, { dragged }) {
      if (dragged) return
      vp.givenPoint = p
      take(p)
    },
    takeBack: () => takeLastPoint(vp, points),
    rightClick: () => end(false),
    key({ key }) {
      if (key === 'Escape') end(false)
      return key === 'Escape' || key === 'Enter'
    },
  }
  app.tools[PICK] = pick
  app.setTool(PICK)
  app.lastCommand = lastCommand
}
