// SPDX-License-Identifier: GPL-3.0-or-later
//
// Loads LibreDWG, compiled to WebAssembly.
import { readFileSync } from 'node:fs'
import { setFlagsFromString } from 'node:v8'
import { mended } from './mended.js'

const folder = new URL('../wasm/', import.meta.resolve('@mlightcad/libredwg-web'))

/** Node.js has it, but its types don't. */
const { WebAssembly } = /** @type {any} */ (globalThis)

/** The name of the drawing in the module's own file system. */
export const DRAWING = '/drawing.dwg'

export function version() {
  const program = readFileSync(new URL('libredwg-web.wasm', folder))
  const at = program.indexOf('LibreDWG 0.')
  return /\d+\.\d+(\.\d+)?/.exec(program.toString('latin1', at, at + 40))?.[0] ?? 'unknown'
}

/**
 * The module comes with 64 KB of stack, which some drawings need more than, and below it lies the list of free
 * memory.
 */
const STACK = 4 * 2 ** 20

/** All threads can share what is compiled once. */
export function compile() {
  // The optimising compiler would work on the module's largest function for ten seconds and more, and
  // the process could not end before that.
  setFlagsFromString('--liftoff-only')
  return WebAssembly.compile(mended(readFileSync(new URL('libredwg-web.wasm', folder))))
}

/** @param {unknown} compiled */
export async function load(compiled) {
  const { default: createModule } = await import(new URL('libredwg-web.js', folder).href)
  /** @type {any} */
  let program
  const module = await createModule({
    print: console.error,
    printErr: console.error,
    /** @param {unknown} imports @param {(instance: unknown) => void} use */
    instantiateWasm(imports, use) {
      const instance = new WebAssembly.Instance(compiled, imports)
      program = instance.exports
      use(instance)
      return program
    },
  })
  program._emscripten_stack_restore(program.malloc(STACK) + STACK)
  return module
}

/** @param {any} module @param {Uint8Array} dwg */
export function putDrawing(module, dwg) {
  module.FS.writeFile(DRAWING, dwg, { canOwn: true })
}
