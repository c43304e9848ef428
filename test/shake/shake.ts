/**
 * Looks for what no test thought of, for as long as one likes:
 *
 *   npm run shake -- walk [events] [seed] [drawings...]     random events in the real window
 *   npm run shake -- drawings <drawings...>                 edits, saves, reopens and compares each
 *   npm run shake -- mangled [tries] [seed] [drawings...]   damaged files in the real window
 *   npm run shake -- reading [tries] [seed] [drawings...]   damaged files, many more, without a window
 */
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { isMainThread } from 'node:worker_threads'
import { launch } from '../harness/launch.ts'
import { editAndReopen } from './drawings.ts'
import { shakeReading, writeDamaged } from './mangledReading.ts'
import { shakeWindow } from './mangledWindow.ts'
import { writeMaterial } from './material.ts'
import { openDrawing } from './openDrawing.ts'
import { DEFINITIONS } from './takers.ts'
import { RandomDialogs, Walk } from './walk.ts'

const appFolder = dirname(fileURLToPath(import.meta.url))

async function walk(events = '3000', seed = '1', ...drawings: string[]): Promise<void> {
  const answers = new RandomDialogs(Number(seed))
  const quillmere = await launch(appFolder, { answers })
  const { folder } = quillmere
  answers.folder = folder
  const untouched = join(folder, 'untouched')
  mkdirSync(untouched)
  const way = new Walk(quillmere, Number(seed), [...writeMaterial(untouched, 150), ...drawings])
  try {
    for (const drawing of drawings) copyFileSync(drawing, join(folder, basename(drawing)))
    writeDamaged(folder, Number(seed))
    for (const drawing of writeMaterial(folder, 150)) await openDrawing(quillmere, drawing)
    const steps = await way.run(Number(events))
    console.log(`${events} events from seed ${seed} made ${steps} undo steps: nothing found.`)
  } catch (error) {
    const picture = await quillmere.screenshot(`walk-${seed}`)
    writeFileSync(picture.replace('.png', '.txt'), way.done.join('\n'))
    console.error(`The whole way is beside ${picture}.`)
    throw error
  } finally {
    await quillmere.close()
  }
}

async function drawings(...paths: string[]): Promise<void> {
  const quillmere = await launch(appFolder)
  try {
    const faults = await editAndReopen(quillmere, paths)
    if (faults.length) throw new Error(`${faults.length} of ${paths.length} drawings differ.`)
  } finally {
    await quillmere.close()
  }
}

async function mangledDrawings(tries = '300', seed = '1', ...paths: string[]): Promise<void> {
  const faults = await shakeWindow(() => launch(appFolder), Number(tries), Number(seed), paths)
  if (faults) process.exitCode = 1
}

async function reading(tries = '3000', seed = '1', ...paths: string[]): Promise<void> {
  for (const ending of ['dxf', ...Object.keys(DEFINITIONS)]) {
    console.log(await shakeReading(ending, Number(tries), Number(seed), ...paths))
  }
}

const shakes: Record<string, (...args: string[]) => Promise<void>> = {
  walk,
  drawings,
  mangled: mangledDrawings,
  reading,
}

async function main([what, ...args]: string[]): Promise<void> {
  if (!Object.hasOwn(shakes, what))
    throw new Error(`Name one of: ${Object.keys(shakes).join(', ')}.`)
  await shakes[what](...args)
}

// The reader's shake starts this file again, as a thread that does something else.
if (isMainThread) {
  await main(process.argv.slice(2)).catch((error: Error) => {
    console.error(error.message)
    process.exitCode = 1
  })
}
