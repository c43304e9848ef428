/** A long export with its progress and a way to cancel it, which only show once it takes a while. */
import { progressToast, toast } from '../dialogs/kit.ts'

const DELAY_MS = 1000

export interface Run {
  onProgress(share: number): void
  signal: AbortSignal
}

interface ProgressDisplay {
  set(share: number): void
  close(): void
}

interface ProgressOptions {
  delayMs?: number
  show(onCancel: () => void): ProgressDisplay
}

export type Outcome<Value> = { cancelled: true } | { cancelled: false; value: Value }

export async function withExportProgress<Value>(
  run: (run: Run) => Promise<Value>,
  { delayMs = DELAY_MS, show }: ProgressOptions,
): Promise<Outcome<Value>> {
  const cancel = new AbortController()
  const { signal } = cancel
  let done = 0
  let display: ProgressDisplay | null = null
  const timer = setTimeout(() => {
    display = show(() => cancel.abort())
    display.set(done)
  }, delayMs)
  const onProgress = (share: number) => {
    done = share
    display?.set(share)
  }
  try {
    const value = await run({ onProgress, signal })
    // Who cancels at the last moment doesn't want it either.
    return signal.aborted ? { cancelled: true } : { cancelled: false, value }
  } catch (error) {
    if (signal.aborted || (error as { code?: unknown }).code === 'CANCELLED') {
      return { cancelled: true }
    }
    throw error
  } finally {
    clearTimeout(timer)
    ;(display as ProgressDisplay | null)?.close()
  }
}

/** Null when the user cancelled, who has been told that nothing came of it. */
export async function withPlotProgress<Value>(
  text: string,
  cancelledText: string,
  run: (run: Run) => Promise<Value>,
): Promise<Value | null> {
  const outcome = await withExportProgress(run, {
    show: (onCancel) => progressToast(text, onCancel),
  })
  if (!outcome.cancelled) return outcome.value
  toast(cancelledText, 2500)
  return null
}
