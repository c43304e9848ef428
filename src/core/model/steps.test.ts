import { expect, it } from 'vitest'
import { drain, runSliced, type Steps } from './steps.ts'

function* counting(steps: number, log: string[] = []): Steps<string> {
  try {
    for (let i = 1; i <= steps; i++) yield i / steps
    return 'done'
  } finally {
    log.push('closed')
  }
}

it('gives the same result at once and in slices, with progress in between', async () => {
  expect(drain(counting(3))).toBe('done')
  const progress: unknown[] = []
  const onProgress = (share: number | undefined) => progress.push(share)
  expect(await runSliced(counting(4), { budgetMs: 0, onProgress })).toBe('done')
  expect(progress).toEqual([0.25, 0.5, 0.75, 1])
})

it('stops at a pause when cancelled, and cleans up', async () => {
  const signal = { aborted: false }
  const log: string[] = []
  const onProgress = () => {
    signal.aborted = true
  }
  const run = runSliced(counting(4, log), { budgetMs: 0, signal, onProgress, cancelMessage: 'No.' })
  await expect(run).rejects.toMatchObject({ message: 'No.', code: 'CANCELLED' })
  expect(log).toEqual(['closed'])
})
