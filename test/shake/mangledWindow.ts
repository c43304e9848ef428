/**
 * Opens cut and mangled drawings in the real window and works on each: whatever a file holds, the window must
 * refuse it plainly or show it, and stay alive.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Quillmere } from '../harness/launch.ts'
import { loadDrawings, mangled } from './mangled.ts'
import { openDrawing } from './openDrawing.ts'

const STUCK_MS = 30_000

/** `start` opens a new window, after one that did not survive. Answers how many faults were found. */
export async function shakeWindow(
  start: () => Promise<Quillmere>,
  tries: number,
  seed: number,
  files: readonly string[],
): Promise<number> {
  const drawings = loadDrawings(files)
  let quillmere: Quillmere | null = null
  let opened = 0
  let faults = 0
  for (let attempt = 0; attempt < tries; attempt++) {
    if (!quillmere) {
      quillmere = await start()
      await quillmere.addModule('test/shake/witness.ts', 'witness')
    }
    const path = join(tmpdir(), `mangled-${seed}-${attempt}.dxf`)
    writeFileSync(path, mangled(drawings, seed, attempt))
    try {
      if (await inTime(openAndWork(quillmere, path))) opened++
      rmSync(path)
    } catch (error) {
      faults++
      console.log(`${path}: ${(error as Error).message}`)
      await inTime(quillmere.close()).catch(() => {})
      quillmere = null
    }
  }
  await quillmere?.close()
  console.log(`${tries} files, ${opened} of them opened, ${faults} with a fault.`)
  return faults
}

/** False when the file was refused. */
async function openAndWork(quillmere: Quillmere, path: string): Promise<boolean> {
  const { page, checkErrors } = quillmere
  const refused = await openDrawing(quillmere, path)
  checkErrors()
  if (refused) return false
  const fault = await page.evaluate(() => witness.workOn())
  checkErrors()
  if (fault) throw new Error(fault)
  await page.evaluate(() => {
    app.session.markSaved()
    return app.closeTab()
  })
  return true
}

function inTime<Result>(work: Promise<Result>): Promise<Result> {
  let timer: ReturnType<typeof setTimeout>
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('does not end')), STUCK_MS)
  })
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}
