import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { QuickShell } from './harness/quickShell.ts'
import { openQuillmere, sharedQuillmere } from './harness/quillmere.ts'

const PLAN = '0\nSECTION\n2\nENTITIES\n0\nLINE\n10\n0\n20\n0\n11\n9\n21\n9\n0\nENDSEC\n0\nEOF\n'

const quillmere = sharedQuillmere()

test('a drawing fragment of any length goes over the clipboard unharmed, other text does not', async () => {
  const { page, host } = quillmere()
  const shell = host.services.shell as QuickShell
  shell.usesSystemClipboard = true
  const answers = await page.evaluate(async (start) => {
    const text = `${start}999\nMaßstab 1:50 図面\n`.repeat(5000)
    const refused = await api.clipboardWriteDxf('some prose')
    const isWritten = await api.clipboardWriteDxf(text)
    return [refused, isWritten, (await api.clipboardReadDxf()) === text]
  }, PLAN)
  expect(answers).toEqual([false, true, true])
})

test('a PDF reaches the print viewer, and nothing of it stays in the page', async () => {
  const { page } = quillmere()
  const answer = await page.evaluate(() => api.print(new TextEncoder().encode('%PDF-1.4\n%%EOF')))
  expect(answer).toEqual({ ok: true })
  expect(await page.evaluate(() => document.querySelectorAll('iframe').length)).toBe(0)
})

test('the drawings of the last run come back when the user wants them', async () => {
  const { folder, userData: data } = quillmere()
  const userData = join(data, 'other')
  const plan = join(folder, 'plan.dxf')
  await writeFile(plan, PLAN)
  const first = await openQuillmere({ args: [plan], userData })
  await expect.poll(() => first.host.services.lastSession.recentFiles()).toHaveLength(1)
  await first.close()

  const { page } = await openQuillmere({ userData })
  await page.waitForSelector('#last-session button')
  await page.click('#last-session button')
  await expect.poll(() => page.evaluate(() => document.body.textContent)).toContain('plan.dxf')
})
