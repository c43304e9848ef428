/**
 * Long work, written once as a step generator and run either straight through or in slices that give
 * the thread back between them.
 */
import { CodedError } from './errors.ts'

/** Pauses now and then with the share of the work done (0 to 1) or nothing, and ends with its result. */
export type Steps<Result> = Generator<number | undefined, Result, void>

export interface SliceOptions {
  budgetMs?: number
  signal?: { readonly aborted: boolean } | null
  onProgress?: ((progress: number | undefined) => void) | null
  cancelMessage?: string
}

/** Runs a step generator to its end at once. */
export function drain<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}

/** Runs a step generator in slices, so that input and painting go on in between. */
export async function runSliced<Result>(
  steps: Steps<Result>,
  options: SliceOptions = {},
): Promise<Result> {
  const { budgetMs = 12, signal, onProgress, cancelMessage = 'Opening was cancelled.' } = options
  if (signal?.aborted) throw new CodedError(cancelMessage, 'CANCELLED')
  let started = performance.now()
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
    if (performance.now() - started < budgetMs) continue
    onProgress?.(step.value)
    await nextTask()
    if (signal?.aborted) {
      steps.return(undefined as never)
      throw new CodedError(cancelMessage, 'CANCELLED')
    }
    started = performance.now()
  }
}

let channel: MessageChannel | null = null
const waiting: (() => void)[] = []

/**
 * Completes on a later turn of the event loop. A message rather than a timer: timers are held back to
 * 4 ms when chained, and to a second in a window that isn't shown.
 */
export function nextTask(): Promise<void> {
  if (!channel) {
    channel = new MessageChannel()
    const port = channel.port1
    port.onmessage = () => {
      waiting.shift()?.()
      if (!waiting.length) holdProcess(port, false)
    }
  }
  const { port1, port2 } = channel
  holdProcess(port1, true)
  return new Promise((resolve) => {
    waiting.push(resolve)
    port2.postMessage(null)
  })
}

/** Outside a page an open port keeps the process alive: only while somebody waits. */
function holdProcess(port: object, held: boolean): void {
  const { ref, unref } = port as { ref?: () => void; unref?: () => void }
  if (held) ref?.call(port)
  else unref?.call(port)
}
