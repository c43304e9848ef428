/** Compresses what comes in pieces as PDF's FlateDecode reads it. */
export class Deflater {
  private readonly stream = new CompressionStream('deflate')
  private readonly writer = this.stream.writable.getWriter()
  private readonly output = gathered(this.stream.readable.getReader())

  constructor() {
    // Told to whoever waits for the end; a plot that was cancelled has nobody who does.
    this.output.catch(() => {})
  }

  async write(piece: Uint8Array<ArrayBuffer>): Promise<void> {
    await this.writer.write(piece)
  }

  /** All that came out, in pieces: a large page is never copied together. */
  async finish(): Promise<Uint8Array[]> {
    await this.writer.close()
    return this.output
  }

  /** Lets go of everything. */
  abandon(): void {
    this.writer.abort().catch(() => {})
  }
}

interface Reader {
  read(): Promise<{ value?: unknown }>
}

async function gathered(reader: Reader): Promise<Uint8Array[]> {
  const pieces: Uint8Array[] = []
  for (;;) {
    const { value } = await reader.read()
    if (!value) return pieces
    pieces.push(value as Uint8Array)
  }
}

const PIECE = 1 << 20

export async function deflated(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array[]> {
  const deflater = new Deflater()
  for (let at = 0; at < bytes.length; at += PIECE) {
    await deflater.write(bytes.subarray(at, at + PIECE))
  }
  return deflater.finish()
}
