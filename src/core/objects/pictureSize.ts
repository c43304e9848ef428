/** The size of a picture as its file states it, known before anything is unpacked. */
import type { Point } from '../model/types.ts'

/** Null for anything but a sound PNG, JPEG, BMP or GIF. */
export function pictureSize(bytes: Uint8Array): Point | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  try {
    const size = sizeIn(view)
    return size && size.x > 0 && size.y > 0 ? size : null
  } catch {
    // It ends too early.
    return null
  }
}

function sizeIn(view: DataView): Point | null {
  switch (view.getUint16(0)) {
    case 0x8950: // PNG
      return { x: view.getUint32(16), y: view.getUint32(20) }
    case 0xffd8:
      return jpegSize(view)
    case 0x424d: // BM, with a header of 12 bytes in the oldest files
      return view.getUint32(14, true) === 12
        ? { x: view.getUint16(18, true), y: view.getUint16(20, true) }
        : { x: view.getInt32(18, true), y: Math.abs(view.getInt32(22, true)) }
    case 0x4749: // GIF
      return { x: view.getUint16(6, true), y: view.getUint16(8, true) }
    default:
      return null
  }
}

function jpegSize(view: DataView): Point | null {
  for (let at = 2; ; ) {
    if (view.getUint8(at) !== 0xff) return null
    const marker = view.getUint8(at + 1)
    // Frames are C0 to CF, apart from three tables among them.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) return { x: view.getUint16(at + 7), y: view.getUint16(at + 5) }
    const isFill = marker === 0xff
    at += isFill ? 1 : 2 + view.getUint16(at + 2)
  }
}
