/**
 * Asks for one point or one rectangle in the middle of something else: a command, a dialog that has closed
 * for it. The tool that ran before comes back afterwards, without taking the selection for its own.
 */
import type { Point } from '../../src/core/model/types.ts'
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
  ask(app, { prompt, picked, ended })
}

/** Calls `picked` with the two corners of a rectangle, which shows while the second is sought. */
export function pickWindow(
  app: AppHost,
  prompts: readonly [first: string, opposite: string],
  picked: (a: Point, b: Point) => void,
  ended?: () => void,
): void {
  const second = (a: Point) => {
    const draw: Painter = (ctx, _view, vp) => {
      const from = vp.toScreen(a)
      const to = vp.toScreen(vp.cursor)
      ctx.strokeStyle = vp.inkColor
      ctx.setLineDash([4, 3])
      ctx.strokeRect(from.x, from.y, to.x - from.x, to.y - from.y)
    }
    ask(app, { prompt: prompts[1], picked: (b) => picked(a, b), ended, draw, from: a })
  }
  ask(app, { prompt: prompts[0], picked: second, ended })
}

interface Question {
  prompt: string
  picked(p: Point): void
  /** Told when no point comes. */
  ended?(): void
  draw?: Painter
  /** Relative coordinates are measured from here. */
  from?: Point
}

function ask(app: AppHost, { prompt, picked, ended, draw, from }: Question): void {
  if (app.toolId === PICK) app.tool?.cancel?.()
  const tool = app.toolId ?? 'select'
  const { lastTool } = app
  let isOver = false

  const end = (p: Point | null) => {
    if (isOver) return
    isOver = true
    app.resumeTool(tool)
    app.lastTool = lastTool
    if (p) picked({ x: p.x, y: p.y })
    else ended?.()
  }
  const pick: ToolContract = {
    prompt,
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
      if (!dragged) end(p)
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
