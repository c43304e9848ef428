/**
 * Messages between page and host are JSON; byte arrays, Blobs and long texts in them travel apart. Packing
 * takes them out and notes where they were, unpacking puts them back.
 */

/** The browser's connection takes more than a second for a million characters. */
const LONG_TEXT = 20_000

/** What the host tells the bridge before the page runs. */
export interface BridgeSetup {
  startUrl: string
  operations: string[]
  /** Name of the global function that reaches the host; taken away before the page runs. */
  sender: string
  /** Name under which the host finds the function that takes its messages. */
  receiver: string
  /** Content larger than this is refused by the host and not even sent. */
  largestParcel: number
  developerTools: boolean
}

/** Where a byte array or text belongs in a message, and the name of the parcel that carries it. */
export interface Attachment {
  at: (string | number)[]
  /** The parcel holds a text in UTF-8. */
  isText?: boolean
  /** Absent when the content was too large to be sent. */
  parcel?: string
}

/** What the page asks, tells or answers. */
export type PageMessage =
  | { kind: 'request'; id: number; operation: string; args: unknown[]; attachments: Attachment[] }
  /** The window moved or changed its size. */
  | { kind: 'moved' }
  /** The window can be seen again, and the keys don't reach it. */
  | { kind: 'shown' }
  /** The window begins to close. */
  | { kind: 'closing' }

export type HostMessage =
  | { kind: 'answer'; id: number; value: unknown; attachments: Attachment[] }
  | { kind: 'failure'; id: number; message: string; code?: string }
  | { kind: 'event'; event: string; data: unknown }

export interface Packed {
  value: unknown
  parts: { at: (string | number)[]; content: Uint8Array | Blob | string }[]
}

/** Copies the lists and records of `value` without what travels apart. */
export function pack(value: unknown): Packed {
  const parts: Packed['parts'] = []
  const copy = (part: unknown, at: (string | number)[]): unknown => {
    if (part instanceof ArrayBuffer) return copy(new Uint8Array(part), at)
    if (part instanceof Uint8Array || part instanceof Blob) {
      parts.push({ at, content: part })
      return null
    }
    if (typeof part === 'string' && part.length > LONG_TEXT) {
      parts.push({ at, content: part })
      return null
    }
    if (Array.isArray(part)) return part.map((item, index) => copy(item, [...at, index]))
    if (typeof part !== 'object' || part === null || 'toJSON' in part) return part
    return Object.fromEntries(
      Object.entries(part).map(([key, item]) => [key, copy(item, [...at, key])]),
    )
  }
  return { value: copy(value, []), parts }
}

/** Puts `content` where it was taken out. Only places that exist are filled. */
export function putBack(
  message: { value: unknown },
  { at, isText }: Attachment,
  content: unknown,
): void {
  let holder = message as Record<string | number, unknown>
  let key: string | number = 'value'
  for (const step of at) {
    const next = holder[key]
    if (typeof next !== 'object' || next === null || !Object.hasOwn(next, step)) return
    holder = next as Record<string | number, unknown>
    key = step
  }
  holder[key] =
    isText && content instanceof Uint8Array
      ? new TextDecoder('utf-8', { ignoreBOM: true }).decode(content)
      : content
}
