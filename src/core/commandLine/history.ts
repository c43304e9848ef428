/**
 * The command history of a window: every line that was entered, with the prompt it answered, and what
 * commands reported. Earlier inputs can be recalled from it.
 */

const HISTORY_LIMIT = 500

export class CommandHistory {
  readonly limit: number
  /** The kept lines, oldest first. */
  readonly lines: string[] = []
  /** How many lines there ever were; a view compares it with what it has shown. */
  total = 0
  /** Earlier inputs, oldest first, never two equal neighbours. */
  readonly inputs: string[] = []
  /** The place in `inputs` being recalled. */
  private at: number | null = null

  constructor(limit = HISTORY_LIMIT) {
    this.limit = limit
  }

  /** Records an entered line and returns how it is shown. */
  input(prompt: string, text: string): string {
    const typed = text.trim()
    const line = `${prompt.replace(/:$/, '') || 'Command'}: ${typed}`.trimEnd()
    this.add([line])
    if (typed && typed !== this.inputs.at(-1)) {
      this.inputs.push(typed)
      if (this.inputs.length > this.limit) this.inputs.shift()
    }
    this.resetRecall()
    return line
  }

  /** Records a report of any number of lines and returns those kept of it. */
  message(text: string): string[] {
    const lines = text.split(/\r\n|\r|\n/).map((line) => line.trimEnd())
    while (lines.at(-1) === '') lines.pop()
    this.add(lines)
    return lines
  }

  last(count: number): string[] {
    return count > 0 ? this.lines.slice(-count) : []
  }

  toText(): string {
    return this.lines.map((line) => `${line}\n`).join('')
  }

  /** The next earlier input, staying at the oldest; null when there is none. */
  older(): string | null {
    if (!this.inputs.length) return null
    this.at = Math.max(0, (this.at ?? this.inputs.length) - 1)
    return this.inputs[this.at]
  }

  /** The next later input, '' after the newest; null when nothing is being recalled. */
  newer(): string | null {
    if (this.at === null) return null
    this.at += 1
    if (this.at < this.inputs.length) return this.inputs[this.at]
    this.resetRecall()
    return ''
  }

  get recalled(): string {
    return this.at === null ? '' : this.inputs[this.at]
  }

  resetRecall(): void {
    this.at = null
  }

  private add(lines: readonly string[]): void {
    for (const line of lines) this.lines.push(line)
    this.total += lines.length
    if (this.lines.length > this.limit) this.lines.splice(0, this.lines.length - this.limit)
  }
}
