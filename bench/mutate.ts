/**
 * Reads cut and mangled drawings, looking for any that does not end soon in a document or a plain
 * error. Every try can be made again from its seed; what is found is saved as a file.
 *
 *   node scripts/bench.js mutate [tries] [seed] [drawings...]
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isMainThread, Worker, workerData } from 'node:worker_threads'
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import { codeOf } from '../src/core/model/errors.ts'
import { generateDrawing } from './generateDrawing.ts'

/**
 * Handed to the worker as its data. tries is the number at which to stop and not how many are
 * left, so a restarted worker gets the same value with a later from.
 */
interface Task {
  files: string[]
  seed: number
  from: number
  tries: number
  /** The try under way, and how many files opened. */
  state: Int32Array
}

const SLOW_MS = 2000
const STUCK_MS = 15_000
const MEMORY_MB = 400

/**
 * Values put in place of real ones: counts too large to allocate, numbers that overflow or do not
 * parse, names that mean something to script objects, and words that open or close structures.
 */
const NASTY = [
  ...[
    '',
    '0',
    '-1',
    '2',
    '16',
    '2147483647',
    '4294967295',
    '2000000000',
    '1e308',
    '-1e308',
    '1e999',
  ],
  ...['NaN', '1e-320', 'constructor', '__proto__', '*Paper_Space', '*Model_Space', '*', '\\U+D800'],
  ...[
    'SECTION',
    'ENDSEC',
    'EOF',
    'BLOCK',
    'ENDBLK',
    'POLYLINE',
    'VERTEX',
    'INSERT',
    'HATCH',
    '{',
    '}',
  ],
]
const CODES = [
  '0',
  '1',
  '2',
  '5',
  '10',
  '20',
  '40',
  '42',
  '70',
  '72',
  '91',
  '92',
  '93',
  '95',
  '97',
  '210',
  '220',
  '230',
  '330',
  '360',
  '1001',
]

/**
 * Files are read as latin1, one character per byte, so that mutated can write the same bytes back.
 * The made-up drawing comes first, so there is a drawing even when no files are given.
 */
function loadDrawings(files: readonly string[]): string[][] {
  const drawings = files.map((file) => readFileSync(file, 'latin1'))
  const text = new TextDecoder().decode(generateDrawing(60))
  return [text, ...drawings].map((drawing) => drawing.split(/\r?\n/))
}

/** The drawing of one try: a piece of a drawing with some lines changed, repeated, moved or dropped. */
function mutated(drawings: readonly string[][], seed: number, attempt: number): Uint8Array {
  // The state depends on nothing but seed and attempt, so the same pair over the same drawings
  // gives the same bytes on any thread. Adding one keeps the first try from losing its part of the
  // mix.
  let state = Math.imul(seed, 0x9e3779b1) ^ Math.imul(attempt + 1, 0x85ebca6b)
  const below = (limit: number) => {
    state ^= state << 13
    state ^= state >>> 17
    state ^= state << 5
    // The shift by zero makes the number unsigned, as a negative one would give a negative index.
    // A limit of 0 yields 0, which covers lists that have become empty.
    return (state >>> 0) % Math.max(1, limit)
  }
  const pick = <Item>(items: readonly Item[]) => items[below(items.length)]
  // A copy, since the drawings are used again for later tries.
  const lines = pick(drawings).slice()
  for (let changes = 1 + below(12); changes > 0; changes--) {
    const at = below(lines.length)
    const pairAt = at - (at % 2)
    switch (below(8)) {
      case 0:
        lines[pairAt + 1] = pick(NASTY)
        break
      case 1:
        lines[pairAt] = pick(CODES)
        break
      case 2:
        lines.splice(pairAt, 2 * below(20))
        break
      case 3:
        // Takes out one line instead of a pair, so that from here on codes are read as values and
        // values as codes.
        lines.splice(at, 1)
        break
      case 4: {
        const piece = lines.slice(pairAt, pairAt + 2 * below(40))
        // Up to 29 copies of at most 39 pairs, put in front of the original.
        for (let copies = below(30); copies > 0; copies--) lines.splice(pairAt, 0, ...piece)
        break
      }
      case 5: {
        const other = pick(drawings)
        const from = 2 * below(other.length / 2)
        lines.splice(pairAt, 0, ...other.slice(from, from + 2 * below(200)))
        break
      }
      case 6:
        lines[at] = (lines[at] ?? '').slice(below(8)) + pick(NASTY)
        break
      case 7:
        // Cuts off the rest in one of four cases, as this leaves little for the other changes to
        // work on.
        if (below(4) === 0) lines.length = at
        break
    }
  }
  const text = lines.join('\n')
  // One try in twenty is also cut at any character, which can fall in the middle of a line.
  return Uint8Array.from(
    Buffer.from(text.slice(0, below(20) ? undefined : below(text.length)), 'latin1'),
  )
}

/** What is wrong with the reading of these bytes, or nothing. */
function faultIn(bytes: Uint8Array, state: Int32Array): string | null {
  const started = performance.now()
  try {
    const doc = readDxf(bytes)
    Atomics.add(state, 1, 1)
    // Entities are found in the document itself, in its layouts and in its blocks, and all three
    // are searched for numbers that are not finite.
    const lists = [doc, ...(doc.layouts ?? []), ...doc.blocks.values()]
    const odd = lists.flatMap(({ entities }) => entities).find((entity) => !holdsFinite(entity))
    if (odd) return `numbers without a value in ${odd.type}`
  } catch (error) {
    // These two codes are the plain errors that a bad file may end in. Anything else thrown is a
    // fault, told with its stack where there is one.
    if (codeOf(error) !== 'BAD_DXF' && codeOf(error) !== 'BINARY_DXF') {
      return error instanceof Error ? (error.stack ?? error.message) : String(error)
    }
  }
  const elapsed = performance.now() - started
  return elapsed > SLOW_MS ? `${Math.round(elapsed)} ms` : null
}

/**
 * Goes down through arrays and objects; text, booleans and missing values pass.
 */
function holdsFinite(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value)
  return typeof value !== 'object' || value === null || Object.values(value).every(holdsFinite)
}

function work({ files, seed, from, tries, state }: Task): void {
  const drawings = loadDrawings(files)
  for (let attempt = from; attempt < tries; attempt++) {
    // Noted before the try begins, so that the main thread knows which one was under way if this
    // thread hangs or dies.
    Atomics.store(state, 0, attempt)
    const bytes = mutated(drawings, seed, attempt)
    const fault = faultIn(bytes, state)
    if (fault) save(bytes, seed, attempt, fault)
  }
  // Lets the loop in mutate end, as it goes on from the number after this one.
  Atomics.store(state, 0, tries)
}

function save(bytes: Uint8Array, seed: number, attempt: number, fault: string): void {
  const file = join(tmpdir(), `mutated-${seed}-${attempt}.dxf`)
  writeFileSync(file, bytes)
  console.log(`${file}: ${fault}`)
}

/** Runs the tries on a thread that can be ended when one of them hangs or eats all memory. */
export async function mutate(tries: number, seed: number, ...files: string[]): Promise<string> {
  // Eight bytes for two counters, shared so that they outlive a worker that is ended.
  const state = new Int32Array(new SharedArrayBuffer(8))
  let from = 0
  while (from < tries) {
    const task: Task = { files, seed, from, tries, state }
    const fault = await watch(task)
    const attempt = Atomics.load(state, 0)
    // The bytes are gone with the worker, so they are made again from the seed. The next worker
    // starts behind this try: a hang at 40 goes on from 41.
    if (fault) save(mutated(loadDrawings(files), seed, attempt), seed, attempt, fault)
    from = attempt + 1
  }
  return `${tries} files read, ${Atomics.load(state, 1)} of them opened.`
}

function watch(task: Task): Promise<string | null> {
  return new Promise((resolve) => {
    const worker = new Worker(new URL(import.meta.url), {
      workerData: task,
      resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
    })
    let last = -1
    const timer = setInterval(() => {
      const attempt = Atomics.load(task.state, 0)
      // Two looks in a row at the same number mean that a try is stuck, so it is ended after 15 to
      // 30 seconds. Starting last at -1 keeps the first look from ending anything.
      if (attempt === last) end('does not end')
      last = attempt
    }, STUCK_MS)
    // May be called more than once, as an error or the ending of the thread is followed by its
    // exit. The first call settles the promise, so the later null does not hide a fault.
    const end = (fault: string | null) => {
      clearInterval(timer)
      worker.terminate()
      resolve(fault)
    }
    // Running out of the memory allowed to the worker arrives here as an error and is reported
    // like any other fault.
    worker.once('error', (error) => end(error.message))
    worker.once('exit', () => end(null))
  })
}

// watch starts this same module as the worker, which begins its work here. On the main thread
// nothing runs until mutate is called.
if (!isMainThread) work(workerData as Task)
