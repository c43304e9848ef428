// Finds the installed browser that shows the window. Plain JavaScript, because the set-up asks
// before anything is built.
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chrome',
  'msedge',
]

/** @param {NodeJS.ProcessEnv} environment */
function usualPlaces(environment) {
  if (process.platform === 'darwin')
    return [
      '/Applications/Chromium.app/Contents/MacOS/Chromium',
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
      '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    ]
  if (process.platform !== 'win32') return []
  const folders = [
    environment.ProgramFiles,
    environment['ProgramFiles(x86)'],
    environment.LOCALAPPDATA,
  ]
  return folders.flatMap((folder) =>
    folder
      ? [
          join(folder, 'Chromium', 'Application', 'chrome.exe'),
          join(folder, 'Google', 'Chrome', 'Application', 'chrome.exe'),
          join(folder, 'Microsoft', 'Edge', 'Application', 'msedge.exe'),
        ]
      : [],
  )
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/**
 * The full path of a program on PATH; null when there is none.
 *
 * @param {string} name
 * @param {NodeJS.ProcessEnv} environment
 */
export function findOnPath(name, environment = process.env) {
  const ending = process.platform === 'win32' ? '.exe' : ''
  const folders = (environment.PATH ?? '').split(delimiter).filter(Boolean)
  return folders.map((folder) => join(folder, name + ending)).find(isProgram) ?? null
}

/** What is wrong with the browser that QUILLMERE_BROWSER names; null when nothing is, or it names none. */
export function wrongBrowser(environment = process.env) {
  const { QUILLMERE_BROWSER: named } = environment
  if (!named || isProgram(named)) return null
  return `QUILLMERE_BROWSER names "${named}", and there is no such program. Set it to the full path of Chromium, Chrome or Edge, or leave it unset.`
}

/** The browser named by QUILLMERE_BROWSER, else the first one installed; null when there is none. */
export function findBrowser(environment = process.env) {
  if (environment.QUILLMERE_BROWSER)
    return isProgram(environment.QUILLMERE_BROWSER) ? environment.QUILLMERE_BROWSER : null
  for (const name of COMMANDS) {
    const found = findOnPath(name, environment)
    if (found) return found
  }
  return usualPlaces(environment).find(isProgram) ?? null
}
