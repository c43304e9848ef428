/** The raster pictures that a drawing names: finds their files, unpacks them, and gives their pixels. */
import type { FoundImage, RefFile } from '../../../src/api/contract.ts'
import type { Document, LoadedImage, Point } from '../../../src/core/model/types.ts'
import { pictureSize } from '../../../src/core/objects/pictureSize.ts'
import type { RefusalTracker } from '../../../src/core/xref/loading.ts'

/** For all pictures of a drawing together: a gigabyte once they are unpacked. */
const MOST_PIXELS = 2 ** 28

export interface ImageReader {
  imageRead(drawing: string, path: string): Promise<RefFile<FoundImage>>
  /** Notes which pictures are there, but not allowed yet. */
  tracker: RefusalTracker
}

export interface ImageLoading {
  /** Leaves alone what is loaded already. */
  retry?: boolean
  signal?: AbortSignal | null
}

/** The paths of all IMAGE entities, in blocks and loaded references too, with each as its own file writes it. */
export function imagePaths(
  doc: Pick<Document, 'entities' | 'blocks' | 'layouts'>,
): Map<string, string> {
  const paths = new Map<string, string>()
  for (const { entities } of [doc, ...doc.blocks.values(), ...(doc.layouts ?? [])]) {
    for (const entity of entities)
      if (entity.type === 'IMAGE' && entity.path)
        paths.set(entity.path, entity.def?.path || entity.path)
  }
  return paths
}

/** Fills the drawing's table of pictures and answers the paths that could not be loaded. */
export async function loadDrawingImages(
  { imageRead, tracker }: ImageReader,
  doc: Document,
  drawing: string | null,
  { retry = false, signal }: ImageLoading = {},
): Promise<string[]> {
  const written = imagePaths(doc)
  const paths = [...written.keys()]
  if (!paths.length) return []
  const images = (retry && doc.images) || new Map<string, LoadedImage>()
  doc.images = images
  const wanted = paths.filter((path) => images.get(path)?.status !== 'loaded')
  let pixels = MOST_PIXELS
  for (const { bitmap } of images.values()) pixels -= pixelsOf(bitmap as ImageBitmap | undefined)
  const found: FoundPicture[] = []
  const read = tracker.wrap(imageRead)
  for (const path of wanted) {
    if (signal?.aborted) break
    const picture = await findPicture(async () => {
      if (!drawing) return null
      const found = await read(drawing, path)
      const asWritten = written.get(path)
      if (found || tracker.held(path) || !asWritten || asWritten === path) return found
      // A reference may also count from the folder of the drawing that shows it.
      return read(drawing, asWritten)
    })
    if (typeof picture === 'string') images.set(path, { status: picture })
    else found.push({ ...picture, path })
  }
  const wished = found.reduce((sum, { size }) => sum + size.x * size.y, 0)
  const scale = Math.min(1, Math.sqrt(Math.max(0, pixels) / wished))
  for (const picture of found) {
    if (signal?.aborted) break
    images.set(picture.path, await unpack(picture, scale))
  }
  return paths.filter((path) => images.get(path)?.status !== 'loaded')
}

const pixelsOf = (bitmap?: ImageBitmap) => (bitmap ? bitmap.width * bitmap.height : 0)

interface FoundPicture {
  /** As the drawing writes it. */
  path: string
  file: string
  version?: string
  /** The browser keeps what is in it out of the window's memory. */
  content: Blob
  size: Point
}

async function findPicture(
  read: () => Promise<FoundImage | null>,
): Promise<Omit<FoundPicture, 'path'> | 'notfound' | 'unreadable'> {
  try {
    const found = await read()
    if (!found) return 'notfound'
    const { path: file, bytes, mime, version } = found
    const size = pictureSize(bytes)
    if (!size || size.x * size.y > MOST_PIXELS) return 'unreadable'
    const content = new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mime })
    return { file, version, size, content }
  } catch {
    return 'unreadable'
  }
}

/** Small files can hold pictures that fill the memory: all are kept smaller then, by the same scale. */
async function unpack(
  { file, version, size, content }: FoundPicture,
  scale: number,
): Promise<LoadedImage> {
  const smaller: ImageBitmapOptions = {
    resizeWidth: Math.max(1, Math.floor(size.x * scale)),
    resizeHeight: Math.max(1, Math.floor(size.y * scale)),
    resizeQuality: 'medium',
  }
  try {
    const bitmap = await createImageBitmap(content, scale < 1 ? smaller : undefined)
    return { status: 'loaded', bitmap, file, version }
  } catch {
    return { status: 'unreadable' }
  }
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
