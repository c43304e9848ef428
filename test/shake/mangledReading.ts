/**
 * Reads cut and mangled files, looking for any that does not end soon in a plain error, or in something that
 * can be used. Every try can be made again from its seed; what is found is saved as a file.
 */
import { writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isMainThread, Worker, workerData } from 'node:worker_threads'
import { readDxf } from '../../src/core/dxf/read/readDxf.ts'
import { loadDrawings, mangled } from './mangled.ts'
import { DEFINITIONS, isRefusal, takeDrawing } from './takers.ts'

interface Task {
  /** What kind of file: a drawing, or one with definitions. */
  ending: string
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
function faultIn(ending: string, bytes: Uint8Array, state: Int32Array): string | null {
  const started = performance.now()
  try {
    if (ending !== 'dxf') {
      const taken = DEFINITIONS[ending].take(bytes)
      Atomics.add(state, 1, 1)
      return holdsFinite(taken) ? null : 'numbers without a value'
    }
    const doc = readDxf(bytes)
    Atomics.add(state, 1, 1)
    takeDrawing(doc)
    const lists = [doc, ...(doc.layouts ?? []), ...doc.blocks.values()]
    const odd = lists.flatMap(({ entities }) => entities).find((entity) => !holdsFinite(entity))
    if (odd) return `numbers without a value in ${odd.type}`
  } catch (error) {
    if (!isRefusal(error)) {
      return error instanceof Error ? (error.stack ?? error.message) : String(error)
    }
  }
  const elapsed = performance.now() - started
  return elapsed > SLOW_MS ? `${Math.round(elapsed)} ms` : null
}

function holdsFinite(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value)
  if (value instanceof Map) return [...value.values()].every(holdsFinite)
  return typeof value !== 'object' || value === null || Object.values(value).every(holdsFinite)
}

/** The files that those of a task are made from, as lines. */
const sourcesOf = ({ ending, files }: Pick<Task, 'ending' | 'files'>) =>
  ending === 'dxf' ? loadDrawings(files) : [DEFINITIONS[ending].text.split(/\r?\n/)]

function fileOf(
  { ending, seed }: Pick<Task, 'ending' | 'seed'>,
  sources: string[][],
  attempt: number,
): Uint8Array {
  const text = mangled(sources, seed, attempt)
  return DEFINITIONS[ending]?.file?.(text) ?? text
}

/** A few damaged files of every kind into a folder, for whoever chooses files there. */
export function writeDamaged(folder: string, seed: number): void {
  for (const ending of ['dxf', ...Object.keys(DEFINITIONS)]) {
    const sources = sourcesOf({ ending, files: [] })
    for (let i = 0; i < 3; i++) {
      writeFileSync(join(folder, `damaged-${i}.${ending}`), fileOf({ ending, seed }, sources, i))
    }
  }
}

async function work(task: Task): Promise<void> {
  const { ending, from, tries, state } = task
  const sources = sourcesOf(task)
  for (let attempt = from; attempt < tries; attempt++) {
    Atomics.store(state, 0, attempt)
    const bytes = fileOf(task, sources, attempt)
    const fault = faultIn(ending, bytes, state)
    if (fault) save(task, bytes, attempt, fault)
    // Some of what a try leaves is only given back between turns.
    if (attempt % 100 === 0) await nextTurn()
  }
  Atomics.store(state, 0, tries)
}

function save({ ending, seed }: Task, bytes: Uint8Array, attempt: number, fault: string): void {
  const file = join(tmpdir(), `mangled-${seed}-${attempt}.${ending}`)
  writeFileSync(file, bytes)
  console.log(`${file}: ${fault}`)
}

/** Runs the tries on a thread that can be ended when one of them hangs or eats all memory. */
export async function shakeReading(
  ending: string,
  tries: number,
  seed: number,
  ...files: string[]
): Promise<string> {
  const state = new Int32Array(new SharedArrayBuffer(8))
  let from = 0
  while (from < tries) {
    const task: Task = { ending, files, seed, from, tries, state }
    const fault = await watch(task)
    const attempt = Atomics.load(state, 0)
    if (fault) save(task, fileOf(task, sourcesOf(task), attempt), attempt, fault)
    from = attempt + 1
  }
  return `${tries} .${ending} files read, ${Atomics.load(state, 1)} of them taken.`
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

if (!isMainThread) await work(workerData as Task)
