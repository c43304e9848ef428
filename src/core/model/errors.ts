/** An error a person may read: a plain sentence, and a short `code` that callers branch on. */
export class CodedError extends Error {
  readonly code: string

  constructor(message: string, code: string) {
    super(message)
    this.name = 'CodedError'
    this.code = code
  }
}

/** The `code` of whatever was thrown, or an empty text. */
export function codeOf(error: unknown): string {
  const code = (error as { code?: unknown } | null)?.code
  return typeof code === 'string' ? code : ''
}
