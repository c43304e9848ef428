/**
 * Drawing fragments on the system clipboard, as DXF text that other windows and programs can take.
 * Nothing but DXF passes in either direction.
 */
import type { Services } from '../services.ts'
import type { PlainTextClipboard } from '../shell/shell.ts'
import type { Handlers } from './handlers.ts'

const MAX_DXF_CHARS = 64 * 1024 * 1024

/** How a DXF begins: with its first section, or with a comment line. */
const DXF_START = /^\uFEFF?\s*(?:0[^\S\n]*\n\s*SECTION|999[^\S\n]*\n)/

const isDxf = (text: unknown): text is string =>
  typeof text === 'string' && text.length <= MAX_DXF_CHARS && DXF_START.test(text)

function createClipboardBridge(clipboard: PlainTextClipboard) {
  return {
    /** False when the text was refused; the clipboard is as it was then. */
    async write(dxf: unknown): Promise<boolean> {
      if (!isDxf(dxf)) return false
      await clipboard.writeText(dxf)
      return true
    },

    async read(): Promise<string | null> {
      const text = await clipboard.readText()
      return isDxf(text) ? text : null
    },
  }
}

export function clipboardHandlers({
  shell,
}: Services): Pick<Handlers, 'clipboardWriteDxf' | 'clipboardReadDxf'> {
  const bridge = createClipboardBridge(shell.clipboard)
  return {
    clipboardWriteDxf: (dxf) => bridge.write(dxf),
    clipboardReadDxf: () => bridge.read(),
  }
}
