/** Programs for tests that stand in for the converters; they need a system that runs scripts. */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

export const DXF = '  0\r\nSECTION\r\n  2\r\nENTITIES\r\n  0\r\nENDSEC\r\n  0\r\nEOF\r\n'

export async function testFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'dwg-test-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}

export async function program(folder: string, name: string, shellScript: string): Promise<string> {
  const path = join(folder, name)
  await writeFile(path, `#!/bin/sh\n${shellScript}\n`)
  await chmod(path, 0o755)
  return path
}

/** What stand-ins do when they don't convert; `ready` tells that they have begun. */
export const misbehaviour = {
  hangs: 'echo ready >&2; sleep 60',
  launchesAnother: 'echo ready >&2; sleep 60 & wait',
  ignoresTermination: "trap '' TERM; echo ready >&2; while :; do sleep 0.05; done",
}
