/** An error a person may read: a plain sentence, and a short `code` that callers branch on. */
export class CodedError extends Error {
  readonly code: string
  /** The same for the user, where the message isn't meant for people. */
  readonly words: string | null

  constructor(message: string, code: string, words: string | null = null) {
    super(message)
    this.name = 'CodedError'
    this.code = code
    this.words = words
  }
}

/** The `code` of whatever was thrown, or an empty text. */
export function codeOf(error: unknown): string {
  const code = (error as { code?: unknown } | null)?.code
  return typeof code === 'string' ? code : ''
}
