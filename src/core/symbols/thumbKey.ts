/**
 * Names the cached thumbnail of a symbol file, 16 hexadecimal digits. A changed file gets another
 * name, so its old picture is never shown; the case of the path makes no difference.
 */
export function thumbKey(path: string, mtimeMs: number, size: number): string {
  const time = Math.round(mtimeMs) || 0
  const text = `${path.toLowerCase()}|${time}|${size || 0}`
  return hash(text, 0x811c9dc5, 16777619) + hash(text, 0x01000193, 2246822519)
}

function hash(text: string, start: number, multiplier: number): string {
  let value = start
  for (let index = 0; index < text.length; index++)
    value = Math.imul(value ^ text.charCodeAt(index), multiplier)
  return (value >>> 0).toString(16).padStart(8, '0')
}
