/**
 * Small drawings that show what pictures can get wrong, drawn in the page. Their text is in the stroke
 * font, so that a picture doesn't depend on the fonts of a machine.
 */
import { createDimension } from '../../src/core/dimension/dimension.ts'
import { makeViewport } from '../../src/core/layouts/viewports.ts'
import { addBlock, addEntity, addLinetype, newDocument } from '../../src/core/model/document.ts'
import {
  makeArc,
  makeCircle,
  makeHatch,
  makeInsert,
  makeLeader,
  makeLine,
  makeMText,
  makePolyline,
  makeRect,
  makeText,
} from '../../src/core/model/entities.ts'
import { newLayout, paperRects } from '../../src/core/model/layouts.ts'
import type {
  Document,
  Entity,
  InsertClip,
  Point,
  WipeoutEntity,
} from '../../src/core/model/types.ts'
import { makeMLeader } from '../../src/core/objects/mleader.ts'
import { fitView } from '../../src/core/scene/displayView.ts'
import { drawScene, drawSceneSteps } from '../../src/core/scene/draw/drawScene.ts'
import { docWithFrozen, drawLayout } from '../../src/core/scene/draw/paperSheet.ts'
import { buildScene } from '../../src/core/scene/scene.ts'

const at = (x: number, y: number): Point => ({ x, y })

function emptyDrawing(): Document {
  const doc = newDocument()
  doc.textStyles.get('STANDARD')!.font = 'simplex.shx'
  addLinetype(doc, { name: 'DASHDOT', pattern: [6, -2, 0, -2] })
  return doc
}

function square(x: number, y: number, size: number) {
  const corners = [at(x, y), at(x + size, y), at(x + size, y + size), at(x, y + size)]
  return { pts: corners.map((p) => ({ ...p, bulge: 0 })), closed: true }
}

function wipeout(x: number, y: number, width: number, height: number): WipeoutEntity {
  return {
    ...makeLine(at(0, 0), at(0, 0)),
    type: 'WIPEOUT',
    p: at(x, y),
    u: at(width, 0),
    v: at(0, height),
    size: at(1, 1),
    clip: { on: false, type: 1, pts: [] },
    flags: 7,
    brightness: 50,
    contrast: 50,
    fade: 0,
  } as unknown as WipeoutEntity
}

/** Solid and patterned hatches with holes, see-through fills, and wipeouts over and under lines. */
function surfaces(): Document {
  const doc = emptyDrawing()
  const add = (...entities: Entity[]) => entities.forEach((entity) => void addEntity(doc, entity))
  add(
    makeHatch([square(0, 0, 40), square(10, 10, 20)], { color: 1 }),
    makeHatch([square(45, 0, 40), square(55, 10, 20)], {
      solid: false,
      pattern: 'ANSI31',
      color: 2,
    }),
    makeHatch([square(90, 0, 40)], { solid: false, pattern: 'DASH', color: 3, angle: 30 }),
    makeHatch([square(90, 45, 40)], { solid: false, pattern: 'NET', color: 4, scale: 0.02 }),
    makeLine(at(0, 60), at(85, 60), { color: 6 }),
    makeHatch([square(20, 45, 25)], { color: 5, alpha: 128 }),
    makeLine(at(0, 65), at(85, 50), { color: 6 }),
    wipeout(30, 48, 25, 30),
    wipeout(45, 52, 25, 30),
    makeLine(at(0, 50), at(85, 75), { color: 7 }),
  )
  return doc
}

/** A block turned, stretched, mirrored, in an array, and clipped from inside and outside. */
function blocks(): Document {
  const doc = emptyDrawing()
  addBlock(doc, 'SIGN', at(0, 0), [
    makeCircle(at(10, 10), 10),
    makeHatch([square(5, 2, 10)], { color: 0, solid: false, pattern: 'ANSI31', scale: 0.5 }),
    makeArc(at(10, 10), 6, 0, 120, { color: 3 }),
    makeText(at(4, 14), 4, 'R', { color: 0 }),
  ])
  const clip = (pts: Point[], inverted = false): InsertClip => ({
    pts,
    enabled: true,
    inverted,
    showFrame: true,
  })
  const corner = [at(0, 0), at(20, 0), at(20, 20), at(10, 20), at(10, 10), at(0, 10)]
  const inserts = [
    makeInsert('SIGN', at(0, 0), { color: 1 }),
    makeInsert('SIGN', at(50, 0), { color: 2, rot: 45 }),
    makeInsert('SIGN', at(90, 0), { color: 4, sx: -1 }),
    makeInsert('SIGN', at(95, 0), { color: 5, sx: 2, sy: 0.8, rot: 10 }),
    makeInsert('SIGN', at(0, 30), { cols: 3, rows: 2, colSp: 22, rowSp: 21 }),
    { ...makeInsert('SIGN', at(70, 45), { color: 6 }), clip: clip([at(0, 0), at(12, 15)]) },
    { ...makeInsert('SIGN', at(95, 45), { color: 6 }), clip: clip(corner) },
    { ...makeInsert('SIGN', at(120, 45), { color: 6, rot: 15 }), clip: clip(corner, true) },
  ]
  for (const insert of inserts) addEntity(doc, insert)
  return doc
}

/** Text at its points, dimensions with their arrows, leaders, linetypes, and a polyline with a width. */
function annotations(): Document {
  const doc = emptyDrawing()
  addEntity(doc, makeRect(at(0, 0), at(80, 40)))
  addEntity(doc, makeText(at(40, 40), 4, 'Top centre', { hAlign: 1, vAlign: 3 }))
  addEntity(doc, makeText(at(80, 0), 4, 'Right', { hAlign: 2 }))
  addEntity(doc, makeMText(at(2, 30), 4, 'Walls\\PC30/37 \\C1;red', { width: 40 }))
  createDimension(doc, { kind: 'aligned', p1: at(0, 0), p2: at(80, 0), at: at(40, -12) })
  createDimension(doc, { kind: 'aligned', p1: at(80, 0), p2: at(80, 40), at: at(92, 20) })
  createDimension(doc, { kind: 'radius', center: at(50, 18), p: at(58, 18) })
  addEntity(doc, makeCircle(at(50, 18), 8, { linetype: 'DASHDOT', color: 1 }))
  addEntity(doc, makeLeader([at(60, 60), at(75, 55), at(85, 55)], { color: 3 }))
  const callout = makeMLeader(at(20, 50), at(35, 62), 'Note', { textHeight: 4 })
  addEntity(doc, { ...callout, textFrame: true })
  const wide = makePolyline([at(100, 0), { ...at(110, 0), bulge: 1 }, at(110, 20), at(100, 20)])
  addEntity(doc, { ...wide, width: 3, color: 5 })
  addEntity(doc, makeLine(at(100, 30), at(100, 65), { linetype: 'DASHDOT' }))
  return doc
}

const WIDTH = 480
const HEIGHT = 300
const drawings = { surfaces, blocks, annotations }

function canvasOf(): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = HEIGHT
  return canvas.getContext('2d', { willReadFrequently: true })!
}

/** The model upright on dark, or twisted on light in slices; or a layout that looks at it twice. */
function picture(name: string): CanvasRenderingContext2D {
  const canvas = canvasOf()
  const [drawing, way] = name.split('-') as [keyof typeof drawings, string | undefined]
  const doc = drawings[drawing]()
  if (way === 'sheet') {
    drawSheet(canvas, doc)
    return canvas
  }
  const scene = buildScene(doc)
  if (way === 'twisted') {
    const view = fitView(scene.bbox, WIDTH, HEIGHT, 0.05, 0.4)
    const options = { background: '#ffffff', showLineweight: true }
    for (const _ of drawSceneSteps(canvas, scene, view, options));
  } else {
    drawScene(canvas, scene, fitView(scene.bbox, WIDTH, HEIGHT))
  }
  return canvas
}

function drawSheet(canvas: CanvasRenderingContext2D, doc: Document): void {
  const { bbox } = buildScene(doc)
  const layout = newLayout('Sheet', 1)
  const { printable } = paperRects(layout)
  const middle = (printable.minx + printable.maxx) / 2
  const left = makeViewport(at(printable.minx, printable.miny), at(middle, printable.maxy), bbox)
  const right = makeViewport(
    at(middle, printable.miny),
    at(printable.maxx, printable.maxy),
    bbox,
    3,
  )
  right.twist = Math.PI / 2
  const paper = { ...doc, entities: layout.entities, layout, modelDoc: doc }
  for (const viewport of [left, right]) addEntity(paper, viewport)
  const view = fitView(paperRects(layout).sheet, WIDTH, HEIGHT)
  drawLayout(canvas, buildScene(paper), view, layout, paperRects, (frozen) =>
    buildScene(docWithFrozen(doc, frozen)),
  )
}

/** A channel may differ by this much: edges are smoothed a little differently from browser to browser. */
const TOLERANCE = 70

/** The picture, and how many of its pixels differ from the reference, with a picture of where. */
export async function compare(name: string, reference: string | null) {
  const drawn = picture(name)
  const made = drawn.canvas.toDataURL()
  if (!reference) return { made, differing: 0, difference: made }
  const image = new Image()
  image.src = reference
  await image.decode()
  const expected = canvasOf()
  expected.drawImage(image, 0, 0)
  const a = drawn.getImageData(0, 0, WIDTH, HEIGHT)
  const b = expected.getImageData(0, 0, WIDTH, HEIGHT)
  let differing = 0
  for (let i = 0; i < a.data.length; i += 4) {
    const isSame = [0, 1, 2].every((c) => Math.abs(a.data[i + c] - b.data[i + c]) <= TOLERANCE)
    if (isSame) {
      for (let c = 0; c < 3; c++) a.data[i + c] = 128 + a.data[i + c] / 4
    } else {
      differing++
      a.data.set([255, 0, 0], i)
    }
  }
  expected.putImageData(a, 0, 0)
  return { made, differing, difference: expected.canvas.toDataURL() }
}
