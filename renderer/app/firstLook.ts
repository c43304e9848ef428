/**
 * The settings that shape the first picture of the window. The host puts them into the page's address, so
 * that nothing moves when the others arrive.
 */
export function firstLook(key: string): unknown {
  const text = new URLSearchParams(location.search).get(key)
  if (text === null) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
