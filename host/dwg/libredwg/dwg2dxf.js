// SPDX-License-Identifier: GPL-3.0-or-later
//
// dwg2dxf: turns a DWG into a DXF with LibreDWG, compiled to WebAssembly. LibreDWG is free software
// under the GPL, and so is this small program around it. Quillmere runs it as it runs LibreDWG's own
// dwg2dxf: as a separate process, with a file to read and a file to write.
//
//   dwg2dxf [-y] -o DXFFILE DWGFILE
//   dwg2dxf --ahead
//   dwg2dxf --version
//
// With --ahead it gets ready at once, and takes its arguments from standard input, as a list in JSON. It
// ends when none come.
import { closeSync, existsSync, openSync, readFileSync, writeSync } from 'node:fs'
import { freemem } from 'node:os'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { setFlagsFromString } from 'node:v8'
import { Worker } from 'node:worker_threads'
import { isBeforeR13, rewriteObjects } from './beforeR13.js'
import { lackingKinds, writeWith } from './insert.js'
import { compile, DRAWING, load, putDrawing, version } from './module.js'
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

/** Loads LibreDWG in this thread and in one beside it, which reads each drawing as well. */
async function getReady() {
  new Worker(new URL('parent.js', import.meta.url), { workerData: process.ppid })
  const compiled = await compile()
  const reader = new Worker(new URL('facts.js', import.meta.url), { workerData: compiled })
  return { reader, module: await load(compiled) }
}

/**
 * @param {Worker} reader
 * @param {string} input
 * @returns {{ facts: Promise<Facts>, records(kinds: string[]): Promise<Insertion[]> }}
 */
function readBeside(reader, input) {
  reader.postMessage(input)
  /** @type {<Answer>(otherwise: Answer) => Promise<Answer>} */
  const answer = (otherwise) =>
    new Promise((resolve) => {
      const fail = (/** @type {unknown} */ error) => {
        if (error) console.error(`ERROR: not corrected: what the DXF lacks (${error})`)
        resolve(otherwise)
      }
      reader.once('message', resolve)
      reader.once('error', fail)
      reader.once('exit', () => fail(null))
    })
  return {
    facts: answer({ amendments: new Map(), isEmpty: false, ownKinds: [] }),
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
  const { amendments, isEmpty, ownKinds } = await beside.facts
  repairFile(output, amendments)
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
 * @param {Awaited<ReturnType<typeof getReady>>} ready
 */
async function convert(input, output, { module, reader }) {
  const dwg = readFileSync(input)
  const isOld = isBeforeR13(dwg)
  const beside = isOld ? null : readBeside(reader, input)
  if (dwg.length > LARGE && freemem() < MEMORY_FOR_BOTH) await beside?.facts
  putDrawing(module, dwg)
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

/**
 * @param {string[]} args
 * @param {ReturnType<typeof getReady>} [ready]
 */
async function run(args, ready) {
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: {
      version: { type: 'boolean' },
      overwrite: { type: 'boolean', short: 'y' },
      file: { type: 'string', short: 'o' },
    },
  })
  if (values.version) {
    console.log(`dwg2dxf ${version()}`)
    return 0
  }
  if (!values.file || positionals.length !== 1) {
    console.error(`Usage: ${fileURLToPath(import.meta.url)} [-y] -o DXFFILE DWGFILE`)
    return 2
  }
  if (!values.overwrite && existsSync(values.file)) {
    console.error(`ERROR: ${values.file} exists; -y overwrites it`)
    return 1
  }
  return convert(positionals[0], values.file, await (ready ?? getReady()))
}

async function runAhead() {
  // All of it is compiled now, not what each drawing turns out to need.
  setFlagsFromString('--no-wasm-lazy-compilation')
  const ready = getReady()
  const args = await text(process.stdin)
  return args ? run(JSON.parse(args), ready) : 0
}

const args = process.argv.slice(2)
// The thread beside may still be reading a drawing that this one could not read.
process.exit(await (args[0] === '--ahead' ? runAhead() : run(args)))
