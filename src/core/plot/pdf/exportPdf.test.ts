import { inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { makeViewport } from '../../layouts/viewports.ts'
import { addBlock, addEntity, newDocument } from '../../model/document.ts'
import {
  makeHatch,
  makeInsert,
  makeLine,
  makePoint,
  makeSolid,
  makeXline,
} from '../../model/entities.ts'
import { IS_CENTRED, newLayout, PLOTS_EXTENTS } from '../../model/layouts.ts'
import type { Document, Entity } from '../../model/types.ts'
import { exportPdf, exportPdfPages } from './exportPdf.ts'
import type { PdfOptions } from './options.ts'
import { PT_PER_MM } from './placement.ts'

const at = (x: number, y: number) => ({ x, y })

function drawing(...entities: Entity[]): Document {
  const doc = newDocument()
  for (const entity of entities) addEntity(doc, entity)
  return doc
}

/** The file with its streams decompressed. */
function readable(bytes: Uint8Array): string {
  const file = Buffer.from(bytes)
  let text = ''
  let from = 0
  for (const found of file.toString('latin1').matchAll(/\/Length (\d+)>>\nstream\n/g)) {
    const start = found.index + found[0].length
    const end = start + Number(found[1])
    text += file.toString('latin1', from, start) + inflateSync(file.subarray(start, end))
    from = end
  }
  return text + file.toString('latin1', from)
}

async function plotted(doc: Document, options: PdfOptions = {}) {
  const { bytes, warnings } = await exportPdf(doc, options)
  return { text: readable(bytes), warnings }
}

/** The length of the first line on the page, in points. */
function firstLine(text: string): number {
  const [, x0, y0, x1, y1] = /([\d.-]+) ([\d.-]+) m\n([\d.-]+) ([\d.-]+) l\nS/
    .exec(text)!
    .map(Number)
  return Math.hypot(x1 - x0, y1 - y0)
}

test.each(['fit', 'A4', 'A0', 'Letter'])('100 mm at 1:1 are 100 mm on %s', async (pageSize) => {
  const doc = drawing(makeLine(at(5e5, 5.4e6), at(5e5 + 100, 5.4e6)))
  const { text } = await plotted(doc, { pageSize, scale: 1 })
  expect(firstLine(text)).toBeCloseTo(283.4646, 3)
})

test('each page sets its own colours', async () => {
  const fill = makeSolid([at(0, 0), at(1, 0), at(0, 1), at(1, 1)])
  const doc = drawing({ ...makeLine(at(0, 0), at(1, 0)), color: 1 }, { ...fill, color: 3 })
  const sheet = { doc }
  await plotted(doc)
  const { bytes } = await exportPdfPages([sheet, sheet])
  expect(readable(bytes).match(/1 0 0 RG|0 1 0 rg/g)).toEqual(
    Array(2).fill(['1 0 0 RG', '0 1 0 rg']).flat(),
  )
})

test('nothing that has no place on a page gets into the file, and it is told', async () => {
  const far = makeLine(at(0, 0), at(1e308, 0))
  const lost = makeLine(at(0, 0), at(Number.NaN, 0))
  const doc = drawing(far, lost, makeLine(at(0, 0), at(1e-9, 5)))
  const region = { minx: 0, miny: 0, maxx: 10, maxy: 10 }
  const { text, warnings } = await plotted(doc, { region, pageSize: 'A4', scale: 10 })
  expect(text).not.toMatch(/NaN|Infinity|\de[+-]?\d/)
  expect(warnings).toContain('1 object could not be drawn (invalid coordinates)')
})

test('objects on layers that are not plotted, and what a window leaves out, are not in the file', async () => {
  const doc = drawing(makeLine(at(0, 0), at(1, 0)), makeLine(at(50, 0), at(60, 0)))
  addEntity(doc, makeLine(at(0, 0), at(1, 1), { layer: 'GUIDES' }))
  doc.layers.set('GUIDES', { ...doc.layers.get('0')!, name: 'GUIDES', plot: false })
  const lines = ({ text }: { text: string }) => text.match(/ l\nS\n/g)?.length
  expect(lines(await plotted(doc))).toBe(2)
  const region = { minx: 0, miny: -1, maxx: 10, maxy: 1 }
  expect(lines(await plotted(doc, { region }))).toBe(1)
})

test('a wipeout covers what was drawn before it, unless its layer is not plotted', async () => {
  const place = { p: at(0, 0), u: at(1, 0), v: at(0, 1), size: at(2, 1), clip: { pts: [] } }
  const wipeout = { ...makePoint(at(0, 0)), ...place, type: 'WIPEOUT', layer: 'MASKS' } as never
  const doc = drawing(makeLine(at(0, 0), at(2, 1)), wipeout, makeLine(at(0, 1), at(2, 0)))
  doc.header.wipeoutFrame = 0
  const drawn = async () => {
    const { text, warnings } = await plotted(doc)
    expect(warnings).toEqual([])
    return text.match(/1 1 1 rg|f\*|S$/gm)
  }
  expect(await drawn()).toEqual(['S', '1 1 1 rg', 'f*', 'S'])
  doc.layers.set('MASKS', { ...doc.layers.get('0')!, name: 'MASKS', plot: false })
  expect(await drawn()).toEqual(['S', 'S'])
})

test('the frame of a VIEWPORT is plotted like any object on its layer', async () => {
  const doc = drawing()
  const layer = { ...doc.layers.get('0')!, name: 'FRAMES', color: 1 }
  doc.layers.set('FRAMES', layer)
  const viewport = { ...makeViewport(at(0, 0), at(72, 36)), layer: 'FRAMES' }
  const layout = { ...newLayout('Sheet', 1), entities: [viewport] }
  const frames = async () => (await plotted(doc, { layout })).text.match(/1 0 0 RG[^S]*S/g)?.length
  expect(await frames()).toBe(1)
  layer.plot = false
  expect(await frames()).toBeUndefined()
  Object.assign(layer, { plot: true, visible: false })
  expect(await frames()).toBeUndefined()
})

test('a damaged VIEWPORT shows its part at 1:1, as wide as the lines of the paper', async () => {
  const doc = drawing({ ...makeLine(at(0, 0), at(100, 0)), lineweight: 1 })
  const viewport = { ...makeViewport(at(0, 0), at(200, 100)), viewHeight: 0 }
  const layout = { ...newLayout('Sheet', 1), entities: [viewport] }
  const { text } = await plotted(doc, { layout })
  expect(text).not.toMatch(/NaN|Infinity/)
  expect(firstLine(text)).toBeCloseTo(100 * 283.4646, 1)
  expect(text).toContain('2.834645669291339 w')
})

test('the extents of a layout hold its viewports, but for damaged ones', async () => {
  const doc = drawing(makeLine(at(0, 0), at(100, 0)))
  const viewport = { ...makeViewport(at(0, 0), at(200, 100)), viewHeight: 100 }
  const damaged = { ...viewport, c: at(1e100, 0) }
  const entities = [viewport, damaged, makeLine(at(9, 9), at(10, 9))]
  const layout = { ...newLayout('Sheet', 1), entities }
  const { text } = await plotted(doc, { layout, area: 'extents', paper: 'A4' })
  expect(firstLine(text)).toBeCloseTo((287 / 200) * 283.4646, 1)
})

test.each([
  ['holds', [0, 400], [0, 400]],
  ['holds where the paper lies elsewhere', [100, 500], [10, 410]],
  ['gives way to what is larger than the paper', [0, 820], [5, 415]],
])('the scale that a page setup names beside a fit %s', async (_, [left, right], ends) => {
  const layout = newLayout('Sheet', 1)
  Object.assign(layout.plot, { plotType: PLOTS_EXTENTS, stdScale: 0, flags: IS_CENTRED })
  const putAside = makePoint(at(5000, 9))
  layout.entities.push(makeLine(at(left, 9), at(right, 9)), putAside)
  const { text, warnings } = await plotted(drawing(), { layout, asSetUp: true, paper: 'layout' })
  const [, from, to] = /([\d.-]+) [\d.-]+ m\n([\d.-]+) [\d.-]+ l\nS/.exec(text)!
  expect(Number(from) / PT_PER_MM).toBeCloseTo(ends[0], 2)
  expect(Number(to) / PT_PER_MM).toBeCloseTo(ends[1], 2)
  expect(warnings).toEqual([])
})

test('an endless line crosses the whole sheet', async () => {
  const ray = makeXline('XLINE', at(9, 9), at(1, 0))!
  const layout = { ...newLayout('Sheet', 1), entities: [ray, makeLine(at(9, 9), at(10, 9))] }
  const { text } = await plotted(drawing(), { layout })
  expect(firstLine(text)).toBeCloseTo(1190.55, 2)
})

test('dots of lines and hatches have some length, as some viewers leave out others', async () => {
  const pattern = [500, -200, 0, -200]
  const square = [at(0, 0), at(900, 0), at(900, 900)].map((p) => ({ ...p, bulge: 0 }))
  const loops = [{ pts: square, closed: true }]
  const hatch = makeHatch(loops, { solid: false, pattern: 'DOTS', color: 1 })
  hatch.patLines = [{ angle: 0, base: at(0, 0), offset: at(0, 300), dashes: pattern }]
  const doc = drawing(makeLine(at(0, 0), at(900, 0), { linetype: 'CENTER' }), hatch)
  doc.linetypes.set('CENTER', { name: 'CENTER', description: '', pattern })
  const { text } = await plotted(doc, { pageSize: 'A4', scale: 0.1 })
  const written = Array.from(text.matchAll(/\[(.+)\] 0 d/g), ([, dashes]) => dashes.split(' '))
  expect(written).toHaveLength(2)
  for (const dashes of written) {
    expect(Number(dashes[2])).toBe(0.0025)
    expect(dashes.reduce((total, dash) => total + Number(dash), 0)).toBeCloseTo(90 * PT_PER_MM, 9)
  }
})

test.each([
  ['the paper', 1, 2],
  ['the model', 0, 0.25],
])(
  'a dashed line ends with a dash in a window whose dashes go by %s',
  async (_name, psltscale, mm) => {
    const doc = drawing(makeLine(at(0, 0), at(270, 0), { linetype: 'DASHED' }))
    doc.linetypes.set('DASHED', { name: 'DASHED', description: '', pattern: [10, -5] })
    doc.header.psltscale = psltscale
    const viewport = {
      ...makeViewport(at(0, 0), at(100, 100)),
      viewCenter: at(0, 0),
      viewHeight: 1000,
    }
    const layout = { ...newLayout('Sheet', 1), entities: [viewport] }
    expect(firstLine((await plotted(doc, { layout })).text)).toBeCloseTo(mm * PT_PER_MM, 2)
  },
)

test('a point is as small on a sheet with a part of the drawing as on one with all of it', async () => {
  const doc = drawing(makePoint(at(0, 0)), makePoint(at(4e5, 3e5)))
  const cross = async (viewHeight: number) => {
    const viewport = { ...makeViewport(at(0, 0), at(400, 300)), viewCenter: at(0, 0), viewHeight }
    const layout = { ...newLayout('Sheet', 1), entities: [viewport] }
    return firstLine((await plotted(doc, { layout })).text)
  }
  // Two thirds of a 400th of the diagonal of an A3, or of this drawing.
  expect(await cross(300)).toBeCloseTo(Math.hypot(420, 297) / 600 / (25.4 / 72), 3)
  expect(await cross(3e5)).toBeCloseTo(500 / 600 / (25.4 / 72), 3)
})

test('the path of a missing reference stays as small on a sheet in inches as on screen', async () => {
  const doc = drawing()
  addBlock(doc, 'PLAN').xref = { path: 'plan.dwg', status: 'notfound' }
  const height = async (units: number) => {
    const { plot, ...layout } = newLayout('Sheet', 1)
    const sheet = { ...layout, plot: { ...plot, units }, entities: [makeInsert('PLAN', at(1, 1))] }
    return Number(/([\d.]+) Tf/.exec((await plotted(doc, { layout: sheet })).text)?.[1])
  }
  // The most and the least pixels that it has there.
  expect((await height(0)) / (await height(1))).toBeCloseTo(17 / 8)
})

test('what is edited during a plot is plotted as it was', async () => {
  const doc = drawing()
  for (let i = 0; i < 3000; i++) addEntity(doc, makeLine(at(i, 0), at(i, 9)))
  const { bytes } = await exportPdf(doc)
  const again = await exportPdf(doc, {
    onProgress: () => {
      doc.entities.splice(0, 1)
      doc.layers.get('0')!.plot = false
    },
  })
  expect(doc.entities.length).toBeLessThan(3000)
  expect(readable(again.bytes)).toBe(readable(bytes))
})

test('a cancelled plot ends with the code CANCELLED', async () => {
  const doc = drawing(makeLine(at(0, 0), at(1, 0)))
  const signal = { aborted: false }
  const onProgress = () => {
    signal.aborted = true
  }
  await expect(exportPdf(doc, { signal, onProgress })).rejects.toMatchObject({ code: 'CANCELLED' })
})

test('a picture is stored once, with a mask only where it is transparent', async () => {
  const pixels = (alpha: number) => ({
    width: 2,
    height: 1,
    rgba: Uint8Array.of(1, 2, 3, alpha, 4, 5, 6, 255),
  })
  const doc = drawing()
  doc.images = new Map()
  for (const [path, alpha] of [
    ['a.png', 255],
    ['b.png', 9],
    ['gone.png', 0],
  ] as const) {
    const bitmap = path === 'gone.png' ? {} : pixels(alpha)
    doc.images.set(path, { status: 'loaded', bitmap })
    const image = { p: at(0, 0), u: at(1, 0), v: at(0, 1), size: at(2, 1), path, fade: 40 }
    for (let i = 0; i < 2; i++)
      addEntity(doc, { ...makePoint(at(0, 0)), ...image, type: 'IMAGE' } as never)
  }
  const { text, warnings } = await plotted(doc)
  expect(text.match(/DeviceRGB/g)).toHaveLength(2)
  expect(text.match(/\/SMask /g)).toHaveLength(1)
  expect(text.match(/ Do\n/g)).toHaveLength(4)
  expect(text).toContain('/ca 0.6')
  expect(warnings).toEqual(['2 pictures are left out'])
})
