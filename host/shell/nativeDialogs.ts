/**
 * The operating system's own dialogs, shown by its small helper programs. Every text and path is an
 * argument or an environment value of such a program, never part of a script.
 */
import { execFile } from 'node:child_process'
import { basename, dirname, join } from 'node:path'
import type { FileFilter } from '../../src/api/contract.ts'
import { utf8Environment } from './desktop.ts'
import { findOnPath } from './findBrowser.js'
import type { Dialogs } from './shell.ts'
import { windowsProgram } from './windowsProgram.ts'

interface Asking {
  /**
   * Laid over the environment from `utf8Environment`. A key set to undefined hides the inherited
   * one, and Node leaves it out of what the program gets.
   */
  values?: NodeJS.ProcessEnv
  /** Tells Cancel from a failure by how the program ended. */
  isRefusal?(code: unknown, complaint: string): boolean
}

/** What the program printed, without the line break at its end; null when the user refused. */
function ask(program: string, args: string[], asking: Asking = {}) {
  // Without a rule of its own, a caller gets exit code 1 as Cancel, which is how zenity and
  // kdialog report it. When the program can't be started, the code is a string such as ENOENT, so
  // that still rejects.
  const { values, isRefusal = (code) => code === 1 } = asking
  return new Promise<string | null>((resolve, reject) => {
    // Room for 16 MiB of output, since a choice of many files prints many paths. More than that
    // ends in an error, not in a shortened list.
    const options = { env: { ...utf8Environment(), ...values }, maxBuffer: 1 << 24 }
    // Nobody waits for its answer once the host has ended.
    const close = () => void dialog.kill()
    // `close` names `dialog` before it is declared, which works because the event can't fire until
    // this function has returned. The callback takes the listener off again, or one would pile up
    // with each dialog.
    process.once('exit', close)
    const dialog = execFile(program, args, options, (error, output, complaint) => {
      process.off('exit', close)
      // One line break goes and nothing else is trimmed, because a file name may end in a space.
      // "/a\n/b\n" becomes "/a\n/b", ready to be split.
      if (!error) resolve(output.replace(/\r?\n$/, ''))
      else if (isRefusal(error.code, complaint)) resolve(null)
      else {
        // Error output comes first. Standard output is next because the Windows script prints its
        // exception there, and Node's own message is left for a program that said nothing or never
        // started.
        const why = complaint.trim() || output.trim() || error.message
        reject(new Error(`The system's dialog could not be shown. ${why}`))
      }
    })
  })
}

/**
 * Windows and macOS bring their helper programs along, so their dialogs are settled here once.
 * Other systems get a thin layer that chooses between zenity and kdialog, with zenity first when
 * both are there.
 */
export function nativeDialogs(): Dialogs {
  if (process.platform === 'win32') return windowsDialogs()
  if (process.platform === 'darwin') return macDialogs()
  // Looked up at each dialog: the user may install one while the program runs.
  const current = () => {
    if (findOnPath('zenity')) return zenityDialogs
    if (findOnPath('kdialog')) return kdialogDialogs
    throw new Error('No program for file dialogs was found. Install zenity or kdialog.')
  }
  // These wrappers are async so that the error thrown by `current` reaches the caller as a
  // rejected promise, like any other failure of a dialog.
  return {
    openFiles: async (options) => current().openFiles(options),
    saveFile: async (options) => current().saveFile(options),
    openFolder: async (options) => current().openFolder(options),
    inform: async (options) => current().inform(options),
    confirm: async (options) => current().confirm(options),
  }
}

/** "*.dxf *.DXF": these dialogs tell upper from lower case. */
const patterns = ({ extensions }: FileFilter) =>
  extensions
    .flatMap((extension) =>
      extension === '*' ? ['*'] : [`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`],
    )
    .join(' ')

/**
 * A bar divides the name from its patterns, so bars inside the name become spaces. The name
 * "Drawings" with the extension dxf gives "--file-filter=Drawings | *.dxf *.DXF".
 */
const zenityFilters = (filters: FileFilter[]) =>
  filters.map((filter) => `--file-filter=${filter.name.replaceAll('|', ' ')} | ${patterns(filter)}`)

/** This program prints "(null)" for a name that isn't written in UTF-8. */
async function askZenityForPaths(args: string[]): Promise<string | null> {
  // Looks for "(null)" where a path should begin: at the start of the output or right after the
  // "//" separator. A real file such as /plans/(null) has a single slash before it and passes.
  const chosen = await ask('zenity', ['--file-selection', '--modal', ...args])
  if (chosen && /(^|\/\/)\(null\)/.test(chosen))
    throw new Error(
      "What you chose has a name that isn't written in UTF-8, which Quillmere can't use. Rename the file or its folder, and choose it again.",
    )
  return chosen
}

const zenityDialogs: Dialogs = {
  async openFiles({ title = 'Open', folder, filters, multiple }) {
    const args = [`--title=${title}`, ...zenityFilters(filters)]
    // The closing slash makes zenity open the folder itself; without it, the last part of the path
    // would be taken as a name to select in the parent folder.
    if (folder) args.push(`--filename=${join(folder, '/')}`)
    // Two slashes never stand inside a path, and every path begins with one.
    if (multiple) args.push('--multiple', '--separator=//')
    const chosen = await askZenityForPaths(args)
    // Splits at two slashes only where a third follows, the one that begins the next path:
    // "/a/x.dxf///b/y.dxf" gives "/a/x.dxf" and "/b/y.dxf". Cancel gives an empty list.
    return chosen ? (multiple ? chosen.split(/\/\/(?=\/)/) : [chosen]) : []
  },
  saveFile: ({ path, filters }) =>
    askZenityForPaths([
      '--save',
      '--confirm-overwrite',
      '--title=Save',
      `--filename=${path}`,
      ...zenityFilters(filters),
    ]),
  openFolder: ({ title = 'Choose a folder' }) =>
    askZenityForPaths(['--directory', `--title=${title}`]),
  async inform({ title, message }) {
    await ask('zenity', ['--info', '--no-markup', `--title=${title}`, `--text=${message}`])
  },
  async confirm({ title, message, stay, proceed }) {
    const answer = await ask('zenity', [
      '--question',
      '--modal',
      '--no-markup',
      '--default-cancel',
      `--title=${title}`,
      `--text=${message}`,
      `--cancel-label=${stay}`,
      `--ok-label=${proceed}`,
    ])
    // The accepting button ends the program with 0 and may print nothing, so the answer is
    // compared with null: an empty string still means to proceed.
    return answer !== null
  },
}

/**
 * Gives "Drawings (*.dxf *.DXF)" for each filter, joined by bars, which is why a bar within a name
 * is replaced here too.
 */
const kdialogFilters = (filters: FileFilter[]) =>
  filters.map((filter) => `${filter.name.replaceAll('|', ' ')} (${patterns(filter)})`).join(' | ')

const kdialogDialogs: Dialogs = {
  async openFiles({ title = 'Open', folder = '', filters, multiple }) {
    // Separate output puts each path on a line of its own, which the split below relies on. A
    // single choice is one line and passes through the same split.
    const more = multiple ? ['--multiple', '--separate-output'] : []
    const names = kdialogFilters(filters)
    const chosen = await ask('kdialog', [
      ...more,
      '--title',
      title,
      '--getopenfilename',
      folder,
      names,
    ])
    return chosen ? chosen.split('\n') : []
  },
  saveFile: ({ path, filters }) =>
    ask('kdialog', ['--title', 'Save', '--getsavefilename', path, kdialogFilters(filters)]),
  openFolder: ({ title = 'Choose a folder' }) =>
    ask('kdialog', ['--title', title, '--getexistingdirectory']),
  async inform({ title, message }) {
    await ask('kdialog', ['--title', title, '--msgbox', message])
  },
  async confirm({ title, message, stay, proceed }) {
    // "No" is what closing the box means, so it must be the way to stay.
    const labels = ['--yes-label', proceed, '--no-label', stay]
    // "No" ends the program with 1, which `ask` turns into null.
    const answer = await ask('kdialog', ['--title', title, ...labels, '--warningyesno', message])
    return answer !== null
  },
}

function macDialogs(): Dialogs {
  // Whatever goes wrong ends with 1. Cancel has a number of its own, in every language.
  const isRefusal = (_: unknown, complaint: string) => /\(-128\)\s*$/.test(complaint)
  // Each line of the script is a `-e` of its own. The `--` ends the options, so a title or path
  // that begins with a dash still arrives in `argv` as plain text.
  const script = (lines: string[], args: string[]) =>
    ask('osascript', [...lines.flatMap((line) => ['-e', line]), '--', ...args], { isRefusal })
  // An empty list stands for any type, and a single "*" in any filter is enough to give it.
  const types = (filters: FileFilter[]) => {
    const extensions = filters.flatMap((filter) => filter.extensions)
    return extensions.includes('*') ? [] : extensions
  }
  return {
    async openFiles({ title = 'Open', folder = '', filters, multiple }) {
      const kinds = types(filters)
      // Programs are folders there, which only a question for any type lets the user choose.
      const ofType = kinds.length ? ' of type kinds' : ''
      // The items of `argv` count from 1: title, folder, "many" or "one", then the extensions from
      // item 4 on. The order must match the array passed below the script.
      const chosen = await script(
        [
          'on run argv',
          'set kinds to {}',
          'if (count of argv) > 3 then set kinds to items 4 thru -1 of argv',
          'set start to path to documents folder',
          'if item 2 of argv is not "" then set start to POSIX file (item 2 of argv) as alias',
          'set many to item 3 of argv is "many"',
          `set found to choose file with prompt (item 1 of argv)${ofType} default location start multiple selections allowed many`,
          'if not many then set found to {found}',
          'set answer to ""',
          'repeat with one in found',
          'set answer to answer & POSIX path of one & linefeed',
          'end repeat',
          'return answer',
          'end run',
        ],
        [title, folder, multiple ? 'many' : 'one', ...kinds],
      )
      // The script ends each path with a line feed and osascript adds one more. `ask` removes just
      // the last, so "/a\n/b\n" remains, and the filter drops the empty piece after it.
      return chosen ? chosen.split('\n').filter(Boolean) : []
    },
    // `filters` isn't used, since this dialog takes no types. The folder of `path` has to exist,
    // because turning it into an alias fails otherwise.
    saveFile: ({ path }) =>
      script(
        [
          'on run argv',
          'return POSIX path of (choose file name default name (item 1 of argv) default location (POSIX file (item 2 of argv) as alias))',
          'end run',
        ],
        [basename(path), dirname(path)],
      ),
    openFolder: ({ title = 'Choose a folder' }) =>
      script(
        [
          'on run argv',
          'return POSIX path of (choose folder with prompt (item 1 of argv))',
          'end run',
        ],
        [title],
      ),
    async inform({ title, message }) {
      await script(
        [
          'on run argv',
          'display dialog (item 2 of argv) with title (item 1 of argv) buttons {"OK"} default button 1',
          'end run',
        ],
        [title, message],
      )
    },
    async confirm({ title, message, stay, proceed }) {
      // Item 4 is `proceed` and item 3 is `stay`, so button 2 is the one to stay. It is both the
      // default and the cancel button: Return and Escape both stay, and pressing it raises error
      // -128, which arrives here as null.
      const answer = await script(
        [
          'on run argv',
          'set answer to display dialog (item 2 of argv) with title (item 1 of argv) buttons {item 4 of argv, item 3 of argv} default button 2 cancel button 2 with icon caution',
          'return button returned of answer',
          'end run',
        ],
        [title, message, stay, proceed],
      )
      return answer === proceed
    },
  }
}

function windowsDialogs(): Dialogs {
  // A failure ends the program with 1.
  const refused = 3
  // `lines` run inside the try block, where `$o` is already there as owner for their dialogs.
  // Values travel in the environment, so quotes and dollar signs in a path are never parsed as
  // PowerShell.
  const script = (lines: string[], values: Record<string, string>) =>
    ask(
      windowsProgram('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
      [
        '-NoProfile',
        '-STA',
        '-Command',
        [
          "$ErrorActionPreference = 'Stop'",
          'try {',
          '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
          'Add-Type -AssemblyName System.Windows.Forms',
          // Without an owner in front of all, the dialog opens behind the window, which takes no input meanwhile.
          '$o = New-Object Windows.Forms.Form -Property @{ TopMost = $true }',
          ...lines,
          '} catch { $_.Exception.Message; exit 1 }',
        ].join('\n'),
      ],
      {
        // Started from a newer PowerShell, this one would look for its commands among the other's, and fail.
        values: { ...values, PSModulePath: undefined },
        // Replaces the default rule of `ask`, under which the 1 from the catch block would pass
        // for Cancel and hide the failure.
        isRefusal: (code) => code === refused,
      },
    )
  const filter = (filters: FileFilter[]) =>
    filters
      .map(({ name, extensions }) => {
        // One pattern per extension will do, as Windows doesn't tell upper from lower case in
        // names. The name "Drawings" with dxf and dwg gives "Drawings|*.dxf;*.dwg".
        const names = extensions.map((extension) => `*.${extension}`).join(';')
        return `${name.replaceAll('|', ' ')}|${names}`
      })
      .join('|')
  // Leaves the script before the line that prints the path, so a refused dialog has no output to
  // be mistaken for a choice.
  const show = `if ($d.ShowDialog($o) -ne 'OK') { exit ${refused} }`
  return {
    async openFiles({ title = 'Open', folder = '', filters, multiple }) {
      const chosen = await script(
        [
          '$d = New-Object Windows.Forms.OpenFileDialog',
          '$d.Title = $env:QM_TITLE; $d.Filter = $env:QM_FILTER; $d.InitialDirectory = $env:QM_PATH',
          "$d.Multiselect = $env:QM_MANY -eq 'many'",
          show,
          '$d.FileNames',
        ],
        {
          QM_TITLE: title,
          QM_FILTER: filter(filters),
          QM_PATH: folder,
          QM_MANY: multiple ? 'many' : 'one',
        },
      )
      // PowerShell prints the array one path to a line, with Windows line breaks; `ask` has
      // already removed the last of them.
      return chosen ? chosen.split(/\r?\n/) : []
    },
    saveFile: ({ path, filters }) =>
      script(
        [
          '$d = New-Object Windows.Forms.SaveFileDialog',
          '$d.Filter = $env:QM_FILTER; $d.InitialDirectory = $env:QM_FOLDER; $d.FileName = $env:QM_NAME',
          show,
          '$d.FileName',
        ],
        { QM_FILTER: filter(filters), QM_FOLDER: dirname(path), QM_NAME: basename(path) },
      ),
    openFolder: ({ title = 'Choose a folder' }) =>
      script(
        [
          '$d = New-Object Windows.Forms.FolderBrowserDialog',
          '$d.Description = $env:QM_TITLE',
          show,
          '$d.SelectedPath',
        ],
        { QM_TITLE: title },
      ),
    async inform({ title, message }) {
      await script(
        [
          "[void][Windows.Forms.MessageBox]::Show($o, $env:QM_TEXT, $env:QM_TITLE, 'OK', 'Information')",
        ],
        { QM_TITLE: title, QM_TEXT: message },
      )
    },
    async confirm({ title, message, stay, proceed }) {
      // This box has no labels of our own, so the text says what its buttons mean.
      const answer = await script(
        [
          "$a = [Windows.Forms.MessageBox]::Show($o, $env:QM_TEXT, $env:QM_TITLE, 'OKCancel', 'Warning', 'Button2')",
          `if ($a -ne 'OK') { exit ${refused} }`,
        ],
        { QM_TITLE: title, QM_TEXT: `${message}\n\nOK: ${proceed}\nCancel: ${stay}` },
      )
      // On OK the script prints nothing, so the answer is an empty string. Testing whether it is
      // truthy would turn OK into Cancel.
      return answer !== null
    },
  }
}
