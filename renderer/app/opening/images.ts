/** The raster pictures that a drawing names: finds their files, unpacks them, and gives their pixels. */
import type { FoundImage } from '../../../src/api/contract.ts'
import type { Document, LoadedImage } from '../../../src/core/model/types.ts'
import { pictureSize } from '../../../src/core/objects/pictureSize.ts'

/** For all pictures of a drawing together: a gigabyte once they are unpacked. */
const MOST_PIXELS = 2 ** 28

export interface ImageReader {
  imageRead(drawing: string, path: string): Promise<FoundImage | null>
}

export interface ImageLoading {
  /** Leaves alone what is loaded already. */
  retry?: boolean
  signal?: AbortSignal | null
}

/** The paths of all IMAGE entities, in blocks and loaded references too. */
function imagePaths(doc: Document): string[] {
  const paths = new Set<string>()
  for (const { entities } of [doc, ...doc.blocks.values(), ...(doc.layouts ?? [])]) {
    for (const entity of entities)
      if (entity.type === 'IMAGE' && entity.path) paths.add(entity.path)
  }
  return [...paths]
}

/** Fills the drawing's table of pictures and answers the paths that could not be loaded. */
export async function loadDrawingImages(
  { imageRead }: ImageReader,
  doc: Document,
  drawing: string | null,
  { retry = false, signal }: ImageLoading = {},
): Promise<string[]> {
  const paths = imagePaths(doc)
  if (!paths.length) return []
  const images = (retry && doc.images) || new Map<string, LoadedImage>()
  doc.images = images
  const wanted = paths.filter((path) => images.get(path)?.status !== 'loaded')
  let pixels = MOST_PIXELS
  for (const { bitmap } of images.values()) pixels -= pixelsOf(bitmap as ImageBitmap | undefined)
  for (const [i, path] of wanted.entries()) {
    if (signal?.aborted) break
    const image = await loadImage(
      async () => (drawing ? imageRead(drawing, path) : null),
      pixels / (wanted.length - i),
    )
    images.set(path, image)
    pixels -= pixelsOf(image.bitmap as ImageBitmap | undefined)
  }
  return paths.filter((path) => images.get(path)?.status !== 'loaded')
}

const pixelsOf = (bitmap?: ImageBitmap) => (bitmap ? bitmap.width * bitmap.height : 0)

async function loadImage(
  read: () => Promise<FoundImage | null>,
  mostPixels: number,
): Promise<LoadedImage> {
  try {
    const file = await read()
    if (!file) return { status: 'notfound' }
    return { status: 'loaded', bitmap: await unpack(file, mostPixels), file: file.path }
  } catch {
    return { status: 'unreadable' }
  }
}

/** A small file can hold a picture that fills the memory; one above its share is kept smaller. */
async function unpack({ bytes, mime }: FoundImage, mostPixels: number): Promise<ImageBitmap> {
  const size = pictureSize(bytes)
  if (!size || size.x * size.y > MOST_PIXELS)
    throw new RangeError('not a picture that can be shown')
  const content = new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mime })
  const scale = Math.sqrt(mostPixels / (size.x * size.y))
  if (scale >= 1) return createImageBitmap(content)
  return createImageBitmap(content, {
    resizeWidth: Math.max(1, Math.floor(size.x * scale)),
    resizeHeight: Math.max(1, Math.floor(size.y * scale)),
    resizeQuality: 'medium',
  })
}

/** Four bytes a pixel, rows from the top. */
export function bitmapRgba(bitmap: ImageBitmap): {
  width: number
  height: number
  rgba: Uint8ClampedArray
} {
  const { width, height } = bitmap
  const context = new OffscreenCanvas(width, height).getContext('2d')
  if (!context) throw new Error('There is no canvas for the pixels of a picture.')
  context.drawImage(bitmap, 0, 0)
  return { width, height, rgba: context.getImageData(0, 0, width, height).data }
}
