/*
 * Runs the Windows and macOS dialogs on a Unix machine, with a shell script in place of each
 * system's helper program. `nativeDialogs` picks its dialogs by `process.platform` when it is
 * called, so the platform and the environment are replaced before that and put back when the test
 * ends. Each system has three scripts: one gives back the path it was handed, one ends as Cancel
 * does, and one fails.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { program, testFolder } from '../dwg/standIns.ts'
import { nativeDialogs } from './nativeDialogs.ts'
import { windowsProgram } from './windowsProgram.ts'

/** The dialogs of another system, whose program does what `script` says. */
async function dialogsOf(platform: NodeJS.Platform, name: string, script: string) {
  const folder = await testFolder()
  await program(folder, name, script)
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  vi.stubEnv('PSModulePath', '/newer/PowerShell')
  // The whole descriptor is kept, so that the property gets back its attributes as well as its
  // value.
  const own = Object.getOwnPropertyDescriptor(process, 'platform')!
  Object.defineProperty(process, 'platform', { ...own, value: platform })
  onTestFinished(() => {
    Object.defineProperty(process, 'platform', own)
    vi.unstubAllEnvs()
  })
  return nativeDialogs()
}

// The macOS script shifts its arguments up to `--`, so `$2` is the title and `$3` the folder. The
// Windows script prints PSModulePath after the path: had the stubbed value been passed on, the
// result would no longer equal the folder. The macOS failure has (-128) in a file name but ends
// with (-1743), so only the number at the end may decide.
describe.skipIf(process.platform === 'win32').each([
  {
    platform: 'win32',
    name: windowsProgram('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    given: 'printf %s "$QM_PATH$PSModulePath"',
    cancel: 'exit 3',
    failure: 'echo "not allowed here"; exit 1',
  },
  {
    platform: 'darwin',
    name: 'osascript',
    given: 'while [ "$1" != -- ]; do shift; done; printf %s "$3"',
    cancel: 'echo "execution error: Vom Benutzer abgebrochen. (-128)" >&2; exit 1',
    failure: 'echo "execution error: not allowed here: A(-128).dxf (-1743)" >&2; exit 1',
  },
] as const)('the dialogs of $platform', ({ platform, name, given, cancel, failure }) => {
  const open = async (script: string) =>
    (await dialogsOf(platform, name, script)).openFiles({ folder, filters: [], multiple: true })
  const folder = `/My plans/$(exit) "A" 'B' & %PATH%`

  test('take a path as it is', async () => {
    expect(await open(given)).toEqual([folder])
  })

  test('tell a failure from Cancel', async () => {
    expect(await open(cancel)).toEqual([])
    await expect(open(failure)).rejects.toThrow('not allowed here')
  })
})
