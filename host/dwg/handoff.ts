/**
 * Hands converted drawings to the window: each waits under a secret token until the window fetches it,
 * once. They may be very large, so few are held and none for long.
 */
import { randomBytes } from 'node:crypto'

const TOKEN = /^[0-9a-f]{48}$/

export function createHandoffStore({ ttlMs = 60_000, maxEntries = 2 } = {}) {
  const entries = new Map<string, { bytes: Uint8Array; timer: NodeJS.Timeout }>()
  const waiting: (() => void)[] = []

  function forget(token: unknown): Uint8Array | null {
    if (typeof token !== 'string' || !TOKEN.test(token)) return null
    const entry = entries.get(token)
    if (!entry) return null
    clearTimeout(entry.timer)
    entries.delete(token)
    waiting.shift()?.()
    return entry.bytes
  }

  function put(bytes: Uint8Array): string {
    const token = randomBytes(24).toString('hex')
    const timer = setTimeout(() => forget(token), ttlMs)
    timer.unref()
    entries.set(token, { bytes, timer })
    while (entries.size > maxEntries) forget(entries.keys().next().value)
    return token
  }

  return {
    get size() {
      return entries.size
    },

    /** Drops the oldest when it holds too many. */
    put,

    /** Waits for room instead, so that drawings opened together don't push each other out. */
    async putWhenFree(bytes: Uint8Array): Promise<string> {
      while (entries.size >= maxEntries)
        await new Promise<void>((resolve) => void waiting.push(resolve))
      return put(bytes)
    },

    take: forget,
    release: (token: unknown): void => void forget(token),
  }
}
