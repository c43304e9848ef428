/** Raster pictures on a canvas. */
import type { Document } from '../../model/types.ts'
import { pictureMatrix, pictureOpacity } from '../drawn/pictures.ts'
import type { ImageItem, PreviewPicture, SceneImage } from '../sceneItems.ts'
import type { PathTracer } from './deepZoom.ts'
import type { Bitmap, DrawingContext } from './drawingContext.ts'

interface OffscreenSurface {
  getContext(kind: '2d'): {
    createImageData(width: number, height: number): { data: Uint8ClampedArray }
    putImageData(pixels: object, x: number, y: number): void
  } | null
}

/** Pages and workers have it; elsewhere previews can't be shown. */
const platform = globalThis as {
  OffscreenCanvas?: new (width: number, height: number) => OffscreenSurface
}

const previews = new WeakMap<PreviewPicture, Bitmap | null>()

/** The pixels of a preview as something a canvas can draw; made once. */
function oleSource(preview: PreviewPicture): Bitmap | null {
  const known = previews.get(preview)
  if (known !== undefined) return known
  const made = bitmapOf(preview)
  previews.set(preview, made)
  return made
}

function bitmapOf({ width, height, rgba }: PreviewPicture): Bitmap | null {
  if (!platform.OffscreenCanvas) return null
  try {
    const surface = new platform.OffscreenCanvas(width, height)
    const context = surface.getContext('2d')
    if (!context) return null
    const pixels = context.createImageData(width, height)
    pixels.data.set(rgba)
    context.putImageData(pixels, 0, 0)
    return surface
  } catch {
    return null
  }
}

/** What a picture's pixels are drawn from; null while they aren't there. */
export function pictureSource(doc: Document, { ole, path = '' }: SceneImage): Bitmap | null {
  if (ole) return oleSource(ole)
  return (doc.images?.get(path)?.bitmap as Bitmap | undefined) ?? null
}

export function drawImageItem(
  canvas: DrawingContext,
  tracer: PathTracer,
  zoom: number,
  doc: Document,
  { image }: ImageItem,
): void {
  const bitmap = pictureSource(doc, image)
  if (!bitmap) return
  canvas.save()
  const ring = image.clipPts
  if (ring && ring.length >= 3) {
    canvas.beginPath()
    for (const p of ring) canvas.lineTo(tracer.sx(p.x), tracer.sy(p.y))
    canvas.closePath()
    canvas.clip()
  }
  canvas.globalAlpha = pictureOpacity(image)
  const { size } = image
  const [a, b, c, d, e, f] = pictureMatrix(image)
  canvas.transform(a * zoom, -b * zoom, c * zoom, -d * zoom, tracer.sx(e), tracer.sy(f))
  canvas.drawImage(bitmap, 0, 0, size.x, size.y)
  canvas.restore()
}
