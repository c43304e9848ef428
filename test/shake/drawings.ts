/**
 * Opens drawings one after another in one window, edits each with the hand, saves it as DXF, opens that file
 * and holds it against the drawing.
 */
import { basename, join } from 'node:path'
import type { Document } from '../../src/core/model/types.ts'
import type { Quillmere } from '../harness/launch.ts'
import { openDrawing } from './openDrawing.ts'

declare global {
  /** The drawing as it was saved. */
  var original: Document
}

/** What is wrong with each drawing that doesn't come back as it was saved. */
export async function editAndReopen(
  quillmere: Quillmere,
  drawings: readonly string[],
): Promise<string[]> {
  await quillmere.addModule('test/shake/witness.ts', 'witness')
  const faults: string[] = []
  for (const drawing of drawings) {
    const started = performance.now()
    const fault = await roundTrip(quillmere, drawing).catch((error: Error) => error.message)
    const seconds = ((performance.now() - started) / 1000).toFixed(1)
    console.log(`${basename(drawing)}, ${seconds} s: ${fault ?? 'the same'}`)
    if (fault) faults.push(`${basename(drawing)}: ${fault}`)
  }
  return faults
}

async function roundTrip(quillmere: Quillmere, drawing: string): Promise<string | null> {
  const { page, folder, dialogs, checkErrors } = quillmere
  const refused = await openDrawing(quillmere, drawing)
  if (refused) return `refused: ${refused}`

  const { mouse, keyboard } = page
  const type = async (...entries: string[]) => {
    for (const entry of entries) {
      await keyboard.type(entry)
      await keyboard.press('Enter')
    }
  }
  const chord = async (key: 'a' | 'z' | 'y') => {
    await keyboard.down('Control')
    await keyboard.press(key)
    await keyboard.up('Control')
  }
  await page.evaluate(() => witness.lostEdit())
  await mouse.click(600, 400)
  await keyboard.press('Escape')
  await type('line', '1,2', '30,40', '')
  await chord('a')
  await type('move', '0,0', '10,5')
  await keyboard.press('Escape')
  await mouse.click(700, 300)
  await keyboard.press('Delete')
  for (let i = 0; i < 3; i++) await chord('z')
  for (let i = 0; i < 3; i++) await chord('y')
  const lost = await page.evaluate(() => witness.lostEdit())
  if (lost) return lost

  const saved = join(folder, `${basename(drawing)}.saved.dxf`)
  dialogs.answerNext(saved)
  const isSaved = await page.evaluate(async () => {
    const { active } = app
    globalThis.original = active.doc
    const isWritten = await app.saveAs('dxf')
    active.session.markSaved()
    await app.closeTab(active)
    return isWritten
  })
  if (!isSaved) return 'not saved'
  const unread = await openDrawing(quillmere, saved)
  if (unread) return `its DXF is refused: ${unread}`
  const difference = await page.evaluate(async () => {
    const difference = witness.documentDifference(original, app.active.doc)
    await app.closeTab()
    return difference
  })
  checkErrors()
  return difference
}
