/** A drawing as one SVG document. */
import { drain } from '../model/steps.ts'
import type { Box, Document, Point } from '../model/types.ts'
import { luminance } from '../scene/draw/strokeLook.ts'
import { buildScene, type Scene } from '../scene/scene.ts'
import { decimal, length } from './decimals.ts'
import { exportNotes, markerSize, type Plot, plotItem } from './plotItem.ts'
import { type SvgLook, SvgWriter } from './svgItems.ts'
import { xmlEscape } from './svgText.ts'

export interface SvgOptions extends SvgLook {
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

export function exportSvg(doc: Document, options: SvgOptions = {}): string {
  const { background = '#ffffff', margin = 0.02, unitsPerMm = 0, warnings } = options
  const scene = options.scene ?? buildScene(doc)
  const origin = originOf(scene.bbox)
  const { minx, miny, maxx, maxy } = sheetOf(scene.bbox, margin)
  const [width, height] = [maxx - minx, maxy - miny]
  const [x, y] = [decimal(minx - origin.x), decimal(origin.y - maxy)]
  const [w, h] = [length(width), length(height)]
  const isSized = unitsPerMm > 0
  const size = isSized
    ? `width="${decimal(width / unitsPerMm)}mm" height="${decimal(height / unitsPerMm)}mm"`
    : `width="${w}" height="${h}"`
  const lines = [
    '<?xml version="1.0" encoding="UTF-8" standalone="no"?>',
    `<svg xmlns="http://www.w3.org/2000/svg" version="1.1" ${size} viewBox="${x} ${y} ${w} ${h}">`,
  ]
  if (background !== null) {
    const fill = xmlEscape(background)
    lines.push(`<rect x="${x}" y="${y}" width="${w}" height="${h}" fill="${fill}"/>`)
  }
  lines.push('<g fill="none" stroke-linecap="round" stroke-linejoin="round">')

  const plot: Plot = {
    doc,
    reach: { minx, miny, maxx, maxy },
    markers: markerSize(scene.bbox),
    table: options.plotStyle,
    losses: { objects: 0, tints: 0 },
  }
  const writer = new SvgWriter(lines, origin, options, {
    monochrome: options.monochrome,
    keepGreys: options.keepGreys,
    compare: doc.isCompare,
    darkBackground: background !== null && isDark(background),
  })
  const items = drain(scene.itemList())
  for (let i = 0; i < items.length; i++) {
    const item = items.at(i)
    if (item) plotItem(item, plot, writer)
  }
  lines.push('</g>', '</svg>', '')

  warnings?.push(...exportNotes(plot.losses.objects, plot.losses.tints))
  const { lostPictures } = writer
  if (lostPictures) {
    warnings?.push(
      `${lostPictures === 1 ? '1 picture is' : `${lostPictures} pictures are`} left out`,
    )
  }
  return lines.join('\n')
}

/** What the document shows of the drawing. */
function sheetOf(box: Box | null, margin: number): Box {
  if (!box) return { minx: 0, miny: -1, maxx: 1, maxy: 0 }
  const free = (Math.max(box.maxx - box.minx, box.maxy - box.miny) || 1) * margin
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
  const size = Math.max(maxx - minx, maxy - miny) || 1
  if (!(away > 1000 * size)) return { x: 0, y: 0 }
  return { x: Math.round((minx + maxx) / 2), y: Math.round((miny + maxy) / 2) }
}

/** A colour that isn't written in six hexadecimal digits counts as light. */
const isDark = (colour: string): boolean =>
  /^#?[0-9a-f]{6}$/i.test(colour) && luminance(colour) < 0.5
