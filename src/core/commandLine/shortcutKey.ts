/**
 * What a key is called in a shortcut, such as "S" or "F8". Keyboards of other scripts have no S, and French
 * ones type digits with Shift only: there, the place of the key tells.
 */
export function shortcutKey({ key, code }: { key: string; code: string }): string {
  if (key.length > 1) return key
  if (/[a-z\d]/i.test(key)) return key.toUpperCase()
  const [, letter, digit] = /^(?:Key(.)|Digit(.))$/.exec(code) ?? []
  // Some Latin keyboards have a comma or an é where others have W: that closes no drawing.
  const isOtherScript = /\p{Letter}/u.test(key) && !/\p{Script=Latin}/u.test(key)
  return digit ?? (isOtherScript ? letter : undefined) ?? key
}

interface KeyPress {
  key: string
  code: string
  metaKey: boolean
}

/** With Command, a Mac quits a program, hides it or minimises its window by these: they are left to it. */
export function isForMac(press: KeyPress, userAgent: string): boolean {
  return press.metaKey && userAgent.includes('Mac OS') && /^[QHM]$/.test(shortcutKey(press))
}
