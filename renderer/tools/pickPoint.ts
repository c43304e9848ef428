/**
 * Asks for one point or one rectangle in the middle of something else: a command, a dialog that has closed
 * for it. The tool that ran before comes back afterwards, without taking the selection for its own.
 */
import { boxBetween } from '../../src/core/geometry/boxes.ts'
import type { Box, Point } from '../../src/core/model/types.ts'
import type { AppHost, ToolContract } from '../app/host.ts'
import type { Painter } from '../viewport/types.ts'

const PICK = 'pickpoint'

/** Calls `picked` with the point; never when the user cancels or begins something else. */
export function pickPoint(
  app: AppHost,
  prompt: string,
  picked: (p: Point) => void,
  ended?: () => void,
): void {
  ask(app, { prompt, picked, ended, tracks: true })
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
    const ended = () => resolve(null)
    const second = (a: Point) => {
      const spans = (b: Point) => Math.abs(a.x - b.x) > SAME && Math.abs(a.y - b.y) > SAME
      const draw: Painter = (ctx, _view, vp) => {
        const b = vp.cursor
        // Its edges lie along the axes of the drawing, however the view is turned.
        const corners = [a, { x: b.x, y: a.y }, b, { x: a.x, y: b.y }].map((p) => vp.toScreen(p))
        ctx.strokeStyle = vp.inkColor
        ctx.setLineDash([4, 3])
        ctx.beginPath()
        for (const { x, y } of corners) ctx.lineTo(x, y)
        ctx.closePath()
        ctx.stroke()
      }
      const picked = (b: Point) => resolve(spans(b) ? boxBetween(a, b) : null)
      const accepts = insists ? spans : undefined
      ask(app, { prompt: prompts[1], picked, ended, accepts, draw, from: a })
    }
    ask(app, { prompt: prompts[0], picked: second, ended })
  })
}

interface Question {
  prompt: string
  picked(p: Point): void
  /** Told when no point comes. */
  ended?(): void
  /** Other points are passed over. */
  accepts?(p: Point): boolean
  draw?: Painter
  /** As with a tool that draws, grid snap applies. */
  tracks?: boolean
  /** The first corner, when the point sought is the opposite one. */
  from?: Point
}

function ask(
  app: AppHost,
  { prompt, picked, ended, accepts = () => true, draw, tracks, from }: Question,
): void {
  if (app.toolId === PICK) app.tool?.cancel?.()
  const tool = app.toolId ?? 'select'
  const { lastTool } = app
  let isOver = false

  const end = (p: Point | null) => {
    if (isOver || (p && !accepts(p))) return
    isOver = true
    app.resumeTool(tool)
    app.lastTool = lastTool
    if (p) picked({ x: p.x, y: p.y })
    else ended?.()
  }
  const pick: ToolContract = {
    prompt,
    withSelected: 'leaves',
    tracks,
    seeksCorner: from !== undefined,
    followsDialog: true,
    activate() {
      if (!isOver) {
        if (draw) app.vp.preview = draw
        if (from) app.vp.lastPoint = from
        return
      }
      // Another drawing or space came to the front: the question was about the one before.
      app.setTool('select')
      app.lastTool = lastTool
    },
    deactivate() {
      app.vp.lastPoint = null
      if (isOver) return
      isOver = true
      app.lastTool = lastTool
      ended?.()
    },
    cancel: () => end(null),
    click: (p) => end(p),
    up(p, { dragged }) {
      if (dragged) return
      app.vp.givenPoint = p
      end(p)
    },
    rightClick: () => end(null),
    key({ key }) {
      if (key === 'Escape') end(null)
      return key === 'Escape' || key === 'Enter'
    },
  }
  app.tools[PICK] = pick
  app.setTool(PICK)
  app.lastTool = lastTool
}
