/**
 * Reads cut and mangled drawings, looking for any that does not end soon in a document or a plain
 * error. Every try can be made again from its seed; what is found is saved as a file.
 *
 *   npm run shake -- reading [tries] [seed] [drawings...]
 */
import { writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isMainThread, Worker, workerData } from 'node:worker_threads'
import { readDxf } from '../../src/core/dxf/read/readDxf.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import { loadDrawings, mangled } from './mangled.ts'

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

/** What is wrong with the reading of these bytes, or nothing. */
function faultIn(bytes: Uint8Array, state: Int32Array): string | null {
  const started = performance.now()
  try {
    const doc = readDxf(bytes)
    Atomics.add(state, 1, 1)
    const lists = [doc, ...(doc.layouts ?? []), ...doc.blocks.values()]
    const odd = lists.flatMap(({ entities }) => entities).find((entity) => !holdsFinite(entity))
    if (odd) return `numbers without a value in ${odd.type}`
  } catch (error) {
    if (codeOf(error) !== 'BAD_DXF' && codeOf(error) !== 'BINARY_DXF') {
      return error instanceof Error ? (error.stack ?? error.message) : String(error)
    }
  }
  const elapsed = performance.now() - started
  return elapsed > SLOW_MS ? `${Math.round(elapsed)} ms` : null
}

function holdsFinite(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value)
  return typeof value !== 'object' || value === null || Object.values(value).every(holdsFinite)
}

function work({ files, seed, from, tries, state }: Task): void {
  const drawings = loadDrawings(files)
  for (let attempt = from; attempt < tries; attempt++) {
    Atomics.store(state, 0, attempt)
    const bytes = mangled(drawings, seed, attempt)
    const fault = faultIn(bytes, state)
    if (fault) save(bytes, seed, attempt, fault)
  }
  Atomics.store(state, 0, tries)
}

function save(bytes: Uint8Array, seed: number, attempt: number, fault: string): void {
  const file = join(tmpdir(), `mangled-${seed}-${attempt}.dxf`)
  writeFileSync(file, bytes)
  console.log(`${file}: ${fault}`)
}

/** Runs the tries on a thread that can be ended when one of them hangs or eats all memory. */
export async function shakeReading(
  tries: number,
  seed: number,
  ...files: string[]
): Promise<string> {
  const state = new Int32Array(new SharedArrayBuffer(8))
  let from = 0
  while (from < tries) {
    const task: Task = { files, seed, from, tries, state }
    const fault = await watch(task)
    const attempt = Atomics.load(state, 0)
    if (fault) save(mangled(loadDrawings(files), seed, attempt), seed, attempt, fault)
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
      if (attempt === last) end('does not end')
      last = attempt
    }, STUCK_MS)
    const end = (fault: string | null) => {
      clearInterval(timer)
      worker.terminate()
      resolve(fault)
    }
    worker.once('error', (error) => end(error.message))
    worker.once('exit', () => end(null))
  })
}

if (!isMainThread) work(workerData as Task)
