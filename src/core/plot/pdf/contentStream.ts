/**
 * What a page shows, as text that is compressed while it is written: the operators of a large drawing would
 * fill the memory many times over.
 */
import { Deflater } from './deflater.ts'

/** Characters handed to the compressor at a time. */
const CHUNK = 65536

const encoder = new TextEncoder()

export class ContentStream {
  private text = ''
  private readonly deflater = new Deflater()

  /** Whole operators with their operands, each on its line. */
  write(operators: string): void {
    this.text += operators
  }

  get isFull(): boolean {
    return this.text.length >= CHUNK
  }

  async flush(): Promise<void> {
    const { text } = this
    this.text = ''
    for (let at = 0; at < text.length; at += CHUNK) {
      await this.deflater.write(encoder.encode(text.slice(at, at + CHUNK)))
    }
  }

  async finish(): Promise<Uint8Array[]> {
    await this.flush()
    return this.deflater.finish()
  }

  abandon(): void {
    this.deflater.abandon()
  }
}
