/*
 * Checks that `mended` changes the bytes of the installed package's wasm module, and gives its
 * input back unchanged once a single byte in it differs.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { mended } from './libredwg/mended.js'

const module = new URL('../wasm/libredwg-web.wasm', import.meta.resolve('@mlightcad/libredwg-web'))

test('the LibreDWG that is installed is the one whose faults can be mended', () => {
  const program = readFileSync(module)
  expect(mended(readFileSync(module)).equals(program)).toBe(false)
  // One strange byte, and nothing is touched.
  program[0x101af8]++
  expect(mended(Buffer.from(program)).equals(program)).toBe(true)
})
