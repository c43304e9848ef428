import { win32 } from 'node:path'

/** A program of Windows by its full path: a bare name would be looked for in the current folder first. */
export function windowsProgram(...place: string[]): string {
  return win32.join(process.env.SystemRoot || 'C:\\Windows', ...place)
}
