/** Opens a drawing as the host hands it over, and agrees to whatever the window asks on the way. */
import { basename } from 'node:path'
import type { Quillmere } from '../harness/launch.ts'

/** Null when it is open and in front, else what the window said. */
export async function openDrawing(quillmere: Quillmere, path: string): Promise<string | null> {
  const { host, page } = quillmere
  host.services.grants.grant(path)
  return page.evaluate(
    async (file) => {
      let said = ''
      const agree = setInterval(() => {
        const dialog = document.querySelector('dialog[open]')
        if (!dialog) return
        said = dialog.textContent ?? ''
        dialog.querySelector<HTMLElement>('button.primary')?.click()
      }, 20)
      const tab = await app.openFromFile(file).finally(() => clearInterval(agree))
      return tab ? null : said || document.getElementById('toast')?.textContent || 'not opened'
    },
    { path, name: basename(path) },
  )
}
