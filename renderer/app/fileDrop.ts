/** Drawings dropped on the drawing area are opened as if they had been chosen. */
import { api } from '../bridge.ts'
import { toast } from '../dialogs/kit.ts'
import type { App } from './app.ts'

/**
 * Linux allows names that aren't UTF-8, and the browser ends as soon as such a file is dropped on it. Until then it
 * tells only types: this one for such names, and for programs, but for no drawing with another name.
 */
const TYPE_OF_BAD_NAMES = 'application/octet-stream'

const mayEndBrowser = ({ type }: DataTransferItem) =>
  type === TYPE_OF_BAD_NAMES && navigator.userAgent.includes('Linux')

const dragged = ({ dataTransfer }: DragEvent) => [...(dataTransfer?.items ?? [])]

/** A drawing among what is dragged is never refused for what the rest may be. */
const isRefused = (event: DragEvent) =>
  dragged(event).length > 0 && dragged(event).every(mayEndBrowser)

export function bindDrop(app: App, area: HTMLElement): void {
  document.addEventListener('dragenter', (event) => {
    if (event.relatedTarget) return
    if (isRefused(event))
      toast(
        "Drop a DWG or DXF file. If it is one, its name isn't written in UTF-8; rename it first.",
      )
    // The rest may end the browser after all.
    else if (dragged(event).some(mayEndBrowser)) void app.autosave.keepCopies()
  })
  // Anywhere else, the browser would open the file in a window of its own. Who lets go at once has only entered.
  for (const kind of ['dragenter', 'dragover'] as const) {
    document.addEventListener(kind, (event) => {
      event.preventDefault()
      if (event.dataTransfer && isRefused(event)) event.dataTransfer.dropEffect = 'none'
    })
  }
  document.addEventListener('drop', (event) => event.preventDefault())
  const mark = (on: boolean) => area.classList.toggle('dragover', on)
  area.addEventListener('dragover', (event) => {
    event.preventDefault()
    mark(!isRefused(event))
  })
  area.addEventListener('dragleave', (event) => {
    if (!area.contains(event.relatedTarget as Node | null)) mark(false)
  })
  area.addEventListener('drop', (event) => {
    event.preventDefault()
    mark(false)
    void openDropped(app, [...(event.dataTransfer?.files ?? [])])
  })
}

async function openDropped(app: App, files: readonly File[]): Promise<void> {
  const drawings = files.filter(({ name }) => /\.(dwg|dxf)$/i.test(name))
  if (files.length && !drawings.length) toast('Drop a DWG or DXF file.')
  for (const file of drawings) {
    const known = await api.openDropped?.(file).catch(() => null)
    if (known?.path) await app.openFromFile(known)
    else await app.openFromFile({ path: null, name: file.name, bytes: await contentOf(file) })
  }
}

/** Nothing for what can't be read, such as a folder: opening it says so. */
async function contentOf(file: File): Promise<Uint8Array | undefined> {
  const content = await file.arrayBuffer().catch(() => null)
  return content ? new Uint8Array(content) : undefined
}
