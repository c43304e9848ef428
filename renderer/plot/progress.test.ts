import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CodedError } from '../../src/core/model/errors.ts'
import { type Run, withExportProgress } from './progress.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('progress shows only after a while, with what is done by then, and goes with the export', async () => {
  const shown: unknown[] = []
  let cancel = () => {}
  const show = (onCancel: () => void) => {
    cancel = onCancel
    return { set: (share: number) => shown.push(share), close: () => shown.push('closed') }
  }
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
  const exporting = (ms: number, ended?: (run: Run) => unknown) =>
    withExportProgress(
      async (run) => {
        run.onProgress(0.25)
        await wait(ms)
        run.onProgress(1)
        return ended ? ended(run) : 'file'
      },
      { show },
    )

  const quick = exporting(900)
  await vi.runAllTimersAsync()
  expect(await quick).toEqual({ cancelled: false, value: 'file' })
  expect(shown).toEqual([])

  const slow = exporting(2000)
  await vi.runAllTimersAsync()
  expect(await slow).toEqual({ cancelled: false, value: 'file' })
  expect(shown).toEqual([0.25, 1, 'closed'])

  const late = exporting(2000, () => {
    cancel()
    return 'file'
  })
  await vi.runAllTimersAsync()
  expect(await late).toEqual({ cancelled: true })

  const noticed = exporting(1, () => {
    throw new CodedError('stopped', 'CANCELLED')
  })
  await vi.runAllTimersAsync()
  expect(await noticed).toEqual({ cancelled: true })

  const broken = exporting(1, () => {
    throw new Error('broken')
  })
  const failure = expect(broken).rejects.toThrow('broken')
  await vi.runAllTimersAsync()
  await failure
})
