/** What converter programs print, and what can be told from the files they write. */

/** As much of a converter's messages as is kept. */
export const STDERR_READ = 262_144

export interface OutputCollector {
  push(chunk: Uint8Array): void
  finish(): { log: string }
}

/** Keeps the first `limit` bytes. */
export function stderrCollector(limit: number): OutputCollector {
  const chunks: Uint8Array[] = []
  let size = 0
  return {
    push(chunk) {
      const kept = chunk.subarray(0, limit - size)
      if (kept.length) chunks.push(kept)
      size += kept.length
    },
    finish: () => ({ log: Buffer.concat(chunks).toString('utf8') }),
  }
}

/** True for a DXF that was written to its end. */
export function endsWithEof(dxf: Uint8Array): boolean {
  const end = Buffer.from(dxf.buffer, dxf.byteOffset, dxf.length).subarray(-64)
  return /EOF\s*$/.test(end.toString('latin1'))
}
