/** Drawings handed over from outside: on the command line, or by a second start of the program. */
import { basename, resolve } from 'node:path'
import type { OpenedFile } from '../src/api/contract.ts'
import { mayBeFile } from './api/checks.ts'
import type { Grants } from './api/grants.ts'
import type { ShellWindow } from './shell/shell.ts'

const DRAWING_EXT = /\.(dxf|dwg)$/i

export type LaunchFiles = ReturnType<typeof createLaunchFiles>

/** The drawings that a command line names, the program itself left out. */
export async function drawingArgs(
  argv: readonly unknown[],
  cwd = process.cwd(),
): Promise<string[]> {
  return (await lookedFor(argv, cwd)).flatMap(({ path, isThere }) => (isThere ? [path] : []))
}

/** What the user is told of the drawings that a command line names and that aren't there; null without any. */
export async function missingText(argv: readonly unknown[], cwd: string): Promise<string | null> {
  const found = await lookedFor(argv, cwd)
  const missing = found.flatMap(({ path, isThere }) => (isThere ? [] : [path]))
  // Node.js puts this sign in the place of bytes that are no UTF-8, so the file can't be found by the name.
  const isReadable = (path: string) => !path.includes('\ufffd')
  const groups = [
    ['Not opened, because there is no such file:', missing.filter(isReadable)],
    [
      "Not opened, because the name isn't written in UTF-8; rename the file first:",
      missing.filter((path) => !isReadable(path)),
    ],
  ] as const
  const texts = groups.flatMap(([why, paths]) => (paths.length ? [[why, ...paths].join('\n')] : []))
  return texts.join('\n\n') || null
}

function lookedFor(argv: readonly unknown[], cwd: string) {
  const paths = argv
    .slice(1)
    .filter((argument): argument is string => typeof argument === 'string')
    .filter((argument) => !argument.startsWith('-') && DRAWING_EXT.test(argument))
    .map((argument) => resolve(cwd, argument))
  return Promise.all(paths.map(async (path) => ({ path, isThere: await mayBeFile(path) })))
}

/** Files wait here until the window asks for them; later ones go straight to it. */
export function createLaunchFiles(grants: Grants, window: () => ShellWindow | null) {
  let waiting: OpenedFile[] = []
  let windowIsReady = false

  return {
    get windowIsReady() {
      return windowIsReady
    },
    get isEmpty() {
      return waiting.length === 0
    },

    forward(path: string): void {
      const granted = grants.grant(path)
      const file = { path: granted, name: basename(granted) }
      const open = windowIsReady ? window() : null
      if (open) open.send('onOpenFile', file)
      else waiting.push(file)
    },

    /** Answers what waits and notes that the window is ready. */
    take(): OpenedFile[] {
      windowIsReady = true
      const files = waiting
      waiting = []
      return files
    },

    windowClosed(): void {
      windowIsReady = false
    },
  }
}
