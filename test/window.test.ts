import { expect, test } from 'vitest'
import { openQuillmere } from './harness/quillmere.ts'

test('the window opens', async () => {
  const { page, screenshot } = await openQuillmere()
  expect(await page.title()).toBe('Quillmere')
  expect(await page.evaluate('api.version()')).toBe('test')
  await screenshot('window')
})
