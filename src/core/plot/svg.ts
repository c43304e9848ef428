/** A drawing as one SVG document. */
import { longerSide } from '../geometry/boxes.ts'
import type { Box, Document, Point } from '../model/types.ts'
import { PAPER_COLOUR } from '../scene/draw/paperSheet.ts'
import { luminance } from '../scene/draw/strokeLook.ts'
import { pixelIn } from '../scene/missingReference.ts'
import { buildSceneSteps, type Scene } from '../scene/scene.ts'
import { decimal, length } from './decimals.ts'
import { joined } from './joined.ts'
import { Pace, type Watcher } from './pace.ts'
import { exportNotes, markerSize, type Plot, plotItem } from './plotItem.ts'
import { type SvgLook, SvgWriter } from './svgItems.ts'
import { xmlEscape } from './svgText.ts'

export interface SvgOptions extends SvgLook, Watcher {
  scene?: Scene
  /** The colour of the sheet; null for none. */
  background?: string | null
  monochrome?: boolean
  keepGreys?: boolean
  /** A share of the larger side, free on all sides. */
  margin?: number
  /** Gets what the user should be told. */
  warnings?: string[]
}

/** Lines of the document that are put into bytes together. */
const BATCH = 500

/** The bytes of the document. Cancelled, it fails with the code CANCELLED. */
export async function exportSvg(
  doc: Document,
  options: SvgOptions = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const { background = PAPER_COLOUR, margin = 0.02, unitsPerMm = 0, warnings } = options
  const pace = new Pace(options, 'SVG')
  const scene = options.scene ?? (await pace.run(buildSceneSteps(doc), 0))
  const origin = originOf(scene.bbox)
  const { minx, miny, maxx, maxy } = sheetOf(scene.bbox, margin)
  const [width, height] = [maxx - minx, maxy - miny]
  const [x, y] = [decimal(minx - origin.x), decimal(origin.y - maxy)]
  const [w, h] = [length(width), length(height)]
  const isSized = unitsPerMm > 0
  const size = isSized
    ? `width="${length(width / unitsPerMm)}mm" height="${length(height / unitsPerMm)}mm"`
    : `width="${w}" height="${h}"`
  const lines = [
    '<?xml version="1.0" encoding="UTF-8" standalone="no"?>',
    `<svg xmlns="http://www.w3.org/2000/svg" version="1.1" ${size} viewBox="${x} ${y} ${w} ${h}" style="font-kerning:none">`,
  ]
  if (background !== null) {
    const fill = xmlEscape(background)
    lines.push(`<rect x="${x}" y="${y}" width="${w}" height="${h}" fill="${fill}"/>`)
  }
  lines.push('<g fill="none" stroke-linecap="round" stroke-linejoin="round">')

  const reach = { minx, miny, maxx, maxy }
  const plot: Plot = {
    doc,
    reach,
    markers: markerSize(scene.bbox),
    pixel: pixelIn(reach),
    table: options.plotStyle,
    losses: { objects: 0, tints: 0 },
  }
  const writer = new SvgWriter(lines, origin, options, background ?? PAPER_COLOUR, {
    monochrome: options.monochrome,
    keepGreys: options.keepGreys,
    compare: doc.isCompare,
    darkBackground: background !== null && isDark(background),
  })
  const encoder = new TextEncoder()
  const pieces: Uint8Array[] = []
  const flush = (): void => {
    pieces.push(encoder.encode(`${lines.join('\n')}\n`))
    lines.length = 0
  }
  const items = await pace.run(scene.itemList(), 0)
  for (let i = 0; i < items.length; i++) {
    if (pace.isDue) await pace.pause(i / items.length)
    const item = items.at(i)
    const waiting = item && plotItem(item, plot, writer)
    if (waiting) await waiting
    if (lines.length >= BATCH) flush()
  }
  lines.push('</g>', '</svg>')
  flush()

  warnings?.push(...exportNotes(plot.losses))
  const { lostPictures } = writer
  if (lostPictures) {
    warnings?.push(
      `${lostPictures === 1 ? '1 picture is' : `${lostPictures} pictures are`} left out`,
    )
  }
  return joined(pieces)
}

/** What the document shows of the drawing. */
function sheetOf(box: Box | null, margin: number): Box {
  if (!box) return { minx: 0, miny: -1, maxx: 1, maxy: 0 }
  const free = (longerSide(box) || 1) * margin
  const minx = box.minx - free
  const maxy = box.maxy + free
  const width = box.maxx + free - minx || 1
  const height = maxy - (box.miny - free) || 1
  return { minx, miny: maxy - height, maxx: minx + width, maxy }
}

/**
 * Programs that show SVG keep seven digits of a coordinate: too few for a site in survey coordinates, which
 * is therefore written from a point in its middle.
 */
function originOf(box: Box | null): Point {
  if (!box) return { x: 0, y: 0 }
  const { minx, miny, maxx, maxy } = box
  const away = Math.max(-minx, -miny, maxx, maxy)
  const size = longerSide(box) || 1
  if (!(away > 1000 * size)) return { x: 0, y: 0 }
  return { x: Math.round((minx + maxx) / 2), y: Math.round((miny + maxy) / 2) }
}

/** A colour that isn't written in six hexadecimal digits counts as light. */
const isDark = (colour: string): boolean =>
  /^#?[0-9a-f]{6}$/i.test(colour) && luminance(colour) < 0.5
