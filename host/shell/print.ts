/**
 * Prints a PDF through the system's print dialog. The browser's own PDF viewer holds it in a frame
 * that is never seen, so the drawing window itself is not printed.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { type CDPSession, CDPSessionEvent, type Page } from 'puppeteer-core'

const LOAD_MS = 60_000
/** How long the dialog may take to open, and to close for good. */
const OPEN_MS = 5000
const CLOSE_MS = 1000
/** The viewer answers at once, except while it is busy or its dialog is open. */
const STANDS_STILL_MS = 250

/**
 * Settles when the user is done with the dialog; the browser doesn't tell whether it was cancelled.
 * `address` is where the page finds the PDF.
 */
export async function printPdf(page: Page, address: string): Promise<void> {
  const frame = `document.getElementById(${JSON.stringify(address)})`
  const session = await page.createCDPSession()
  try {
    const viewer = viewerOfNextFrame(session)
    await page.evaluate(`new Promise((resolve) => {
      const frame = document.createElement('iframe')
      frame.id = frame.src = ${JSON.stringify(address)}
      frame.style.cssText = 'position: fixed; width: 0; height: 0; border: 0'
      frame.onload = resolve
      document.body.append(frame)
    })`)
    const content = await Promise.race([viewer, sleep(LOAD_MS, null, { ref: false })])
    if (!content) throw new Error('The browser could not open the PDF for printing.')
    await answersFor(content, CLOSE_MS)
    await page.evaluate(`${frame}.contentWindow.print()`)
    await answersFor(content, OPEN_MS, CLOSE_MS)
  } finally {
    await page.evaluate(`${frame}?.remove()`).catch(() => {})
    await session.detach().catch(() => {})
  }
}

/** The viewer shows the PDF in a frame within its own frame. */
function viewerOfNextFrame(page: CDPSession): Promise<CDPSession> {
  const nextFrame = (session: CDPSession) =>
    new Promise<CDPSession>((resolve, reject) => {
      session.once(CDPSessionEvent.SessionAttached, resolve)
      const options = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
      session.send('Target.setAutoAttach', options).catch(reject)
    })
  return nextFrame(page).then(nextFrame)
}

/** Waits until the viewer has answered at once for `calm` ms; after a standstill, `calmAgain` will do. */
async function answersFor(viewer: CDPSession, calm: number, calmAgain = calm): Promise<void> {
  let wanted = calm
  let since = Date.now()
  while (Date.now() - since < wanted) {
    const asked = Date.now()
    await viewer.send('Runtime.evaluate', { expression: '0' }, { timeout: 0 })
    if (Date.now() - asked > STANDS_STILL_MS) {
      wanted = calmAgain
      since = Date.now()
    }
    await sleep(50)
  }
}
