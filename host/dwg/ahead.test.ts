import { expect, onTestFinished, test, vi } from 'vitest'
import { createConvertersAhead } from './ahead.ts'

test('a converter that was started for a DWG ends when the DWG does not come', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const end = vi.fn()
  const ahead = createConvertersAhead(async () => ({ take: () => null, end }))
  await ahead.whileChoosing(async () => {
    await vi.advanceTimersByTimeAsync(1000)
    return ['a.dwg']
  })
  await vi.advanceTimersByTimeAsync(1000)
  expect(end).not.toHaveBeenCalled()
  // It was in the cache, or the user cancelled.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(end).toHaveBeenCalledOnce()
  expect(await ahead.take()).toBeNull()
})
