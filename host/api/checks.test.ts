/*
 * Writes a real temporary file and checks that reading it back by pieces loses or misplaces
 * nothing.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readGranted } from './checks.ts'

test('a file read in several pieces arrives whole', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmere-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  // 36,000,004 bytes make two pieces of 16 MiB and a shorter third; no value repeats, so a
  // misplaced piece would show.
  const content = Buffer.from(Uint32Array.from({ length: 9_000_001 }, (_, i) => i).buffer)
  const path = join(folder, 'large.dxf')
  await writeFile(path, content)
  expect(content.equals(await readGranted(path))).toBe(true)
})
