/** Which raster images can be shown: the host looks for no others. */
export const PICTURE_TYPES: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.bmp', 'image/bmp'],
  ['.gif', 'image/gif'],
])

export function canBeShown(path: string): boolean {
  const extension = /\.\w+$/.exec(path)?.[0] ?? ''
  return PICTURE_TYPES.has(extension.toLowerCase())
}
