/**
 * What is typed or done on the canvas while a large edit is worked out or its picture built. It waits, and is then
 * done in its order, as if the hand had: the events themselves are sent again. Input anywhere else in the
 * window doesn't wait; whatever is held then comes first.
 */

/** What a press, a drag or a turn of the wheel on the canvas consists of. */
const ON_CANVAS = ['pointerdown', 'pointermove', 'pointerup', 'dblclick', 'wheel'] as const

interface Wait {
  readonly canvas: HTMLElement
  /** The command line: what is typed over the drawing arrives there. */
  readonly box: HTMLInputElement
  isBusy(): boolean
  /** Ends what input waits for, now. */
  finish(): void
}

export class HeldInput {
  private readonly held: Event[] = []
  private readonly wait: Wait

  constructor(wait: Wait) {
    this.wait = wait
    const options = { capture: true, passive: false }
    for (const type of ON_CANVAS) {
      addEventListener(type, (event) => this.onPointer(event), options)
    }
    addEventListener('keydown', (event) => this.onKey(event), options)
  }

  /** For when the place that it was meant for is no longer shown. */
  drop(): void {
    this.held.length = 0
  }

  /** Sends what is held again, until something of it has to be waited for. */
  release(): void {
    while (this.held.length && !this.wait.isBusy()) sendAgain(this.held.shift()!, this.wait.box)
  }

  private get holds(): boolean {
    return this.held.length > 0 || this.wait.isBusy()
  }

  private onPointer(event: Event): void {
    if (!event.isTrusted || !this.holds) return
    if (event.target === this.wait.canvas) {
      // Until something is pressed, the crosshair follows the pointer.
      if (event.type !== 'pointermove' || this.held.length) this.hold(event)
    } else if (event.type === 'pointerdown' && !(event.target as Element).closest('#toast')) {
      this.letPass()
    }
  }

  private onKey(event: KeyboardEvent): void {
    if (!event.isTrusted || event.isComposing || !this.holds) return
    const { canvas, box } = this.wait
    const isForDrawing = [canvas, box, document.body].includes(event.target as HTMLElement)
    if (!isForDrawing || document.querySelector('dialog[open]')) return
    event.preventDefault()
    this.hold(event)
  }

  private hold(event: Event): void {
    event.stopImmediatePropagation()
    if (event.type === 'wheel') event.preventDefault()
    this.held.push(event)
  }

  private letPass(): void {
    do {
      this.wait.finish()
      this.release()
    } while (this.holds)
  }
}

function sendAgain(event: Event, box: HTMLInputElement): void {
  if (!(event instanceof KeyboardEvent)) {
    const Same = event.constructor as typeof PointerEvent
    event.target?.dispatchEvent(new Same(event.type, event))
    return
  }
  const { key, ctrlKey, metaKey, altKey } = event
  const isTaken = !document.activeElement?.dispatchEvent(new KeyboardEvent(event.type, event))
  if (isTaken || ctrlKey || metaKey || altKey || document.activeElement !== box) return
  // What the browser would have done.
  const { selectionStart, selectionEnd } = box
  const [from, to] = [selectionStart ?? 0, selectionEnd ?? 0]
  if (key.length === 1) box.setRangeText(key, from, to, 'end')
  else if (key === 'Backspace')
    box.setRangeText('', from === to ? Math.max(0, from - 1) : from, to, 'end')
}
