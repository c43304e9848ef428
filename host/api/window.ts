/** The window itself: its title, its launch files, closing, and the way out to other programs. */
import type { Services } from '../services.ts'
import { asBytes } from './checks.ts'
import type { Handlers } from './handlers.ts'

/** The only sites that the window's links lead to. */
const LINKED_HOSTS = new Set(['www.opendesign.com', 'opendesign.com'])

type WindowHandlers = Pick<
  Handlers,
  'version' | 'getLaunchFiles' | 'closeWindow' | 'setTitle' | 'showItem' | 'print' | 'openExternal'
>

export function windowHandlers(services: Services): WindowHandlers {
  const { shell, grants, launch } = services
  return {
    version: () => services.version,

    getLaunchFiles: () => launch.take(),

    closeWindow() {
      // On the next turn, so that this answer reaches the window first.
      setTimeout(() => void services.window()?.close(), 0)
      return true
    },

    async setTitle(title) {
      if (typeof title !== 'string') throw new TypeError('title must be a string')
      // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones to replace
      const shown = title.replace(/[\u0000-\u001f\u007f]/g, ' ').slice(0, 200)
      await services.window()?.setTitle(shown)
    },

    async showItem(path) {
      await shell.showItem(grants.grantedPath(path))
      return true
    },

    async print(pdf) {
      const bytes = asBytes(pdf, 'PDF data')
      if (Buffer.from(bytes.subarray(0, 5)).toString('latin1') !== '%PDF-')
        throw new TypeError('not a PDF document')
      await shell.print(bytes)
      return { ok: true }
    },

    async openExternal(address) {
      const url = new URL(String(address))
      if (url.protocol !== 'https:' || !LINKED_HOSTS.has(url.host))
        throw new Error('link not allowed')
      await shell.openAddress(url.href)
      return true
    },
  }
}
