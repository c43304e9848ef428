/** The outlines of what is selected. With all of a large drawing selected most are mere dots, drawn once a place. */
import { boxesTouch } from '../../geometry/boxes.ts'
import type { Steps } from '../../model/steps.ts'
import { infiniteItem } from '../infiniteItem.ts'
import { PAGE_BITS, PAGE_MASK } from '../itemTable.ts'
import type { Scene } from '../scene.ts'
import type { SceneItem } from '../sceneItems.ts'
import type { Frame } from './drawItems.ts'

const DASH = [6, 3]
const PERIOD = 9
const WIDTH_PX = 2
/** About so many lines in one stroke: the canvas takes far longer for one path with very many pieces. */
const STROKE_CHUNK = 128
/** What a single line takes in an outline. */
const LINE_OPS = 6
/** Up to so many selected objects all show their outline, however small. */
const FEW_SELECTED = 10_000
/** So many are quick to look up, even in a picture with less in it. */
const LOOKED_UP = 500

/** As how many lines an outline counts. */
function linesOf(item: SceneItem): number {
  return 'ops' in item ? Math.max(1, item.ops.length / LINE_OPS) : 1
}

/** Whether the outlines of these entities have at least so many lines. */
export function isOutlineLong(scene: Scene, ids: ReadonlySet<number>, lines: number): boolean {
  if (ids.size >= lines) return true
  let count = 0
  for (const id of ids) {
    for (const item of scene.byId.get(id) ?? []) count += linesOf(item)
    if (count >= lines) return true
  }
  return false
}

/** Outlines what is selected, above everything else. */
export function* drawHighlight(
  frame: Frame,
  scene: Scene,
  places: Uint32Array,
  ids: ReadonlySet<number>,
  colour: string,
): Steps<void> {
  const { canvas } = frame
  canvas.globalAlpha = 1
  canvas.strokeStyle = colour
  canvas.lineWidth = WIDTH_PX
  canvas.setLineDash(DASH)
  canvas.beginPath()
  let traced = 0
  for (const item of selectedItems(frame, scene, places, ids)) {
    if (item) traceOutline(frame, item)
    traced += item ? linesOf(item) : 1
    if (traced < STROKE_CHUNK) continue
    traced = 0
    canvas.stroke()
    canvas.beginPath()
    yield
  }
  canvas.stroke()
  canvas.setLineDash([])
}

/**
 * Few selected objects are looked up, because an outline reaches into view from just outside. Of many, those in
 * view are found among what was drawn.
 */
function* selectedItems(
  frame: Frame,
  scene: Scene,
  places: Uint32Array,
  ids: ReadonlySet<number>,
): Generator<SceneItem | null> {
  if (ids.size <= Math.min(Math.max(places.length, LOOKED_UP), FEW_SELECTED)) {
    for (const id of ids) yield* scene.byId.get(id) ?? []
    return
  }
  const { table } = scene
  const dots = ids.size > FEW_SELECTED ? new Dots(frame) : null
  for (const place of places) {
    const id = table.idAt(place)
    const isOutlined = id !== undefined && ids.has(id) && !dots?.standsFor(place)
    yield isOutlined ? table.itemAt(place) : null
  }
}

/** Items no larger than the highlight is wide, as dots that many can share. */
class Dots {
  private readonly frame: Frame
  private readonly columns: number
  private readonly rows: number
  private readonly drawn: Uint8Array

  constructor(frame: Frame) {
    this.frame = frame
    this.columns = Math.ceil(frame.view.width / WIDTH_PX)
    this.rows = Math.ceil(frame.view.height / WIDTH_PX)
    this.drawn = new Uint8Array(this.columns * this.rows)
  }

  /** Whether a dot shows the item at this place; adds it to the canvas's path when it is the first there. */
  standsFor(place: number): boolean {
    const { canvas, table, tracer, view } = this.frame
    const { boxes } = table.pages[place >> PAGE_BITS]
    const side = 4 * (place & PAGE_MASK)
    const width = boxes[side + 2] - boxes[side]
    const height = boxes[side + 3] - boxes[side + 1]
    if (!(Math.max(width, height) * view.zoom <= WIDTH_PX)) return false
    const column = Math.floor(tracer.sx(boxes[side] + width / 2) / WIDTH_PX)
    const row = Math.floor(tracer.sy(boxes[side + 1] + height / 2) / WIDTH_PX)
    if (column < 0 || row < 0 || column >= this.columns || row >= this.rows) return true
    const at = row * this.columns + column
    if (!this.drawn[at]) {
      this.drawn[at] = 1
      canvas.moveTo(column * WIDTH_PX, (row + 0.5) * WIDTH_PX)
      canvas.lineTo((column + 1) * WIDTH_PX, (row + 0.5) * WIDTH_PX)
    }
    return true
  }
}

function traceOutline({ canvas, tracer, reach, view }: Frame, item: SceneItem): void {
  const { bbox } = item
  if (!bbox) {
    const cut = item.kind === 'path' ? infiniteItem(item, reach, PERIOD / view.zoom) : null
    if (cut) tracer.strokePath(cut.ops, PERIOD)
    return
  }
  if (!boxesTouch(bbox, reach)) return
  if (item.kind === 'text' || item.kind === 'point') {
    const x = tracer.sx(bbox.minx) - 2
    const y = tracer.sy(bbox.maxy) - 2
    canvas.rect(x, y, tracer.sx(bbox.maxx) + 2 - x, tracer.sy(bbox.miny) + 2 - y)
  } else if (!tracer.traceIfTangled(item.ops)) {
    tracer.strokePath(item.ops, PERIOD, WIDTH_PX / 2)
  }
}
