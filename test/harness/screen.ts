/** A screen that nobody sees, with what belongs to a real window: focus, a window manager, a mouse and keys. */
import { execFile, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { onTestFinished, vi } from 'vitest'
import { findOnPath } from '../../host/shell/findBrowser.js'

export const hasPrograms = (...names: string[]) => names.every((name) => findOnPath(name))

/** For this test only; it opens its windows there. */
export async function startScreen(size = '1600x1000'): Promise<void> {
  // Left to choose, it may take the number of a screen that is just ending, which then removes its socket.
  const display = `:${randomInt(100, 50_000)}`
  const server = spawn('Xvfb', [display, '-displayfd', '3', '-screen', '0', `${size}x24`], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  onTestFinished(() => void server.kill())
  await once(server.stdio[3] as Readable, 'data')
  vi.stubEnv('DISPLAY', display)
  onTestFinished(() => void vi.unstubAllEnvs())
}

export function startWindowManager(): void {
  const manager = spawn('openbox', { stdio: 'ignore' })
  onTestFinished(() => void manager.kill())
}

/** Does these steps of `xdotool` on the screen, and answers what they say. */
export async function hand(...steps: (string | number)[]): Promise<string> {
  return (await promisify(execFile)('xdotool', steps.map(String))).stdout.trim()
}
