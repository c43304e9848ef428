// SPDX-License-Identifier: GPL-3.0-or-later
//
// dwg2dxf: turns a DWG into a DXF with LibreDWG, compiled to WebAssembly. LibreDWG is free software
// under the GPL, and so is this small program around it. Quillmere runs it as it runs LibreDWG's own
// dwg2dxf: as a separate process, with a file to read and a file to write.
//
//   dwg2dxf [-y] -o DXFFILE DWGFILE
//   dwg2dxf --version
import { closeSync, existsSync, openSync, readFileSync, writeSync } from 'node:fs'
import { freemem } from 'node:os'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { Worker } from 'node:worker_threads'
import { isBeforeR13, rewriteObjects } from './beforeR13.js'
import { lackingKinds, writeWith } from './insert.js'
import { DRAWING, load, version } from './module.js'
import { repairFile } from './repair.js'

/** @typedef {import('./facts.js').Facts} Facts */
/** @typedef {import('./leftOut.js').Insertion} Insertion */

/** The exit code for a drawing that needs more memory than WebAssembly has. */
const OUT_OF_MEMORY = 12
/** Every error from here on means that the drawing was not read whole. */
const CRITICAL = 128
/** LibreDWG asks for memory in large steps, so the last refused one may come well below the limit. */
const NEARLY_ALL_MEMORY = 2.5 * 2 ** 30
/** Larger drawings are read twice at the same time only where there is memory for both. */
const LARGE = 32 * 2 ** 20
const MEMORY_FOR_BOTH = 9 * 2 ** 30
const PIECE = 2 ** 20
/** Tells an empty drawing from one whose objects were lost on the way. */
const EMPTY = 'The drawing has no objects.'

/**
 * A file of the module's own file system that goes straight to the disk, because a DXF kept in memory
 * would double what a large drawing takes.
 *
 * @param {any} files
 * @param {string} name
 * @param {number} target
 */
function writeThrough(files, name, target) {
  const piece = Buffer.alloc(PIECE)
  let filled = 0
  const flush = () => {
    for (let at = 0; at < filled; ) at += writeSync(target, piece, at, filled - at)
    filled = 0
  }
  const device = files.makedev(64, 0)
  files.registerDevice(device, {
    open() {},
    close() {},
    /**
     * @param {unknown} _stream
     * @param {Uint8Array} memory
     * @param {number} start
     * @param {number} length
     */
    write(_stream, memory, start, length) {
      for (let done = 0; done < length; ) {
        if (filled === PIECE) flush()
        const step = Math.min(length - done, PIECE - filled)
        piece.set(memory.subarray(start + done, start + done + step), filled)
        filled += step
        done += step
      }
      return length
    },
  })
  files.mkdev(name, 0o666, device)
  return flush
}

/**
 * @param {string} input
 * @returns {{ facts: Promise<Facts>, records(kinds: string[]): Promise<Insertion[]> }}
 */
function readBeside(input) {
  const reader = new Worker(new URL('facts.js', import.meta.url), { workerData: input })
  /** @type {<Answer>(otherwise: Answer) => Promise<Answer>} */
  const answer = (otherwise) =>
    new Promise((resolve) => {
      const fail = (/** @type {unknown} */ error) => {
        if (error) console.error(`ERROR: what the DXF lacks could not be read (${error})`)
        resolve(otherwise)
      }
      reader.once('message', resolve)
      reader.once('error', fail)
      reader.once('exit', () => fail(null))
    })
  return {
    facts: answer({ offLayers: [], alongX: [], isEmpty: false, ownKinds: [] }),
    records(kinds) {
      reader.postMessage(kinds)
      return answer([])
    },
  }
}

/**
 * Corrects the DXF, and adds what LibreDWG left out.
 *
 * @param {string} output
 * @param {ReturnType<typeof readBeside>} beside
 */
async function complete(output, beside) {
  const { offLayers, alongX, isEmpty, ownKinds } = await beside.facts
  repairFile(output, { offLayers: new Set(offLayers), alongX: new Map(alongX) })
  if (ownKinds.length) {
    const dxf = readFileSync(output)
    const lacking = lackingKinds(dxf, ownKinds)
    if (lacking.length) writeWith(output, dxf, await beside.records(lacking))
  }
  return isEmpty
}

/**
 * @param {string} input
 * @param {string} output
 */
async function convert(input, output) {
  const dwg = readFileSync(input)
  const isOld = isBeforeR13(dwg)
  const beside = isOld ? null : readBeside(input)
  if (dwg.length > LARGE && freemem() < MEMORY_FOR_BOTH) await beside?.facts
  const module = await load(dwg)
  const target = openSync(output, 'w')
  let isWhole = false
  try {
    const flush = writeThrough(module.FS, '/drawing.dxf', target)
    const error = module.dwg_write_dxf(DRAWING, '/drawing.dxf')
    flush()
    if (error) console.error(`ERROR 0x${error.toString(16)}`)
    isWhole = error < CRITICAL
  } catch (error) {
    console.error(`ERROR: ${error instanceof Error ? error.message : error}`)
  } finally {
    closeSync(target)
  }
  if (!isWhole) return module.HEAPU8.length > NEARLY_ALL_MEMORY ? OUT_OF_MEMORY : 1
  const isEmpty = beside ? await complete(output, beside) : !rewriteObjects(output, module)
  if (isEmpty) console.error(EMPTY)
  return 0
}

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    version: { type: 'boolean' },
    overwrite: { type: 'boolean', short: 'y' },
    file: { type: 'string', short: 'o' },
  },
})
if (values.version) console.log(`dwg2dxf ${version()}`)
else if (!values.file || positionals.length !== 1) {
  console.error(`Usage: ${fileURLToPath(import.meta.url)} [-y] -o DXFFILE DWGFILE`)
  process.exitCode = 2
} else if (!values.overwrite && existsSync(values.file)) {
  console.error(`ERROR: ${values.file} exists; -y overwrites it`)
  process.exitCode = 1
} else {
  // The thread beside may still be reading a drawing that this one could not read.
  process.exit(await convert(positionals[0], values.file))
}
