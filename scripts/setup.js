// Makes the project ready to run on a machine that has nothing but Node.js. Quick when all is there.
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findBrowser, findOnPath, wrongBrowser } from '../host/shell/findBrowser.js'

const root = fileURLToPath(new URL('..', import.meta.url))
/**
 * @param {string} program
 * @param {string[]} args
 * @param {NodeJS.ProcessEnv} environment
 */
function run(program, args, environment = process.env) {
  /** @type {import('node:child_process').SpawnSyncOptions} */
  const options = { cwd: root, stdio: 'inherit', env: environment }
  // npm is a command script on Windows, which only a shell runs; these arguments are fixed. Given apart from the
  // command, they would make Node.js warn.
  const { status } =
    process.platform === 'win32'
      ? spawnSync([program, ...args].join(' '), { ...options, shell: true })
      : spawnSync(program, args, options)
  return status === 0
}

/**
 * The packages that a lock file lists.
 *
 * @param {string} file
 * @returns {Record<string, { version?: string, optional?: boolean }>}
 */
function packagesOf(file) {
  try {
    return JSON.parse(readFileSync(join(root, file), 'utf8')).packages ?? {}
  } catch {
    return {}
  }
}

/** True when node_modules, whose own list npm keeps there, holds what the lock file asks for. */
function dependenciesAreInstalled() {
  const installed = packagesOf('node_modules/.package-lock.json')
  return Object.entries(packagesOf('package-lock.json')).every(
    ([path, { version, optional }]) =>
      path === '' || (installed[path] ? installed[path].version === version : optional),
  )
}

function installDependencies() {
  if (dependenciesAreInstalled()) return
  console.log('Installing the packages that Quillmere is built with…')
  if (!run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund']))
    throw new Error('The packages could not be installed. Run "npm ci" to see why.')
}

/** What installs system packages here, as a command to run or to show; null when there is no such. */
function packageInstaller() {
  /** @type {[string, string[][]][]} */
  const installers = [
    [
      'apt-get',
      [
        ['apt-get', '-qq', 'update'],
        ['apt-get', '-qq', 'install', '-y'],
      ],
    ],
    ['dnf', [['dnf', 'install', '-y']]],
    ['pacman', [['pacman', '-S', '--noconfirm']]],
    ['zypper', [['zypper', '--non-interactive', 'install']]],
    ['apk', [['apk', 'add']]],
  ]
  return installers.find(([program]) => findOnPath(program))?.[1] ?? null
}

/**
 * Installs system packages when that needs no questions, which is as root.
 *
 * @param {string[]} names
 * @param {string[]} [options]
 */
function installPackages(names, options = []) {
  const commands = packageInstaller()
  if (!commands || process.getuid?.() !== 0) return false
  console.log(`Installing ${names.join(' and ')}…`)
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  return commands.every(([program, ...args], step) =>
    run(
      program,
      step === commands.length - 1 ? [...args, ...options, ...names] : args,
      environment,
    ),
  )
}

/** @param {string[]} names */
function installCommand(names) {
  if (process.platform === 'darwin') return 'brew install --cask google-chrome'
  if (process.platform === 'win32') return 'winget install Microsoft.Edge'
  const commands = packageInstaller() ?? [['install']]
  return commands
    .map((command, step) =>
      ['sudo', ...command, ...(step === commands.length - 1 ? names : [])].join(' '),
    )
    .join(' && ')
}

/** Installs what is missing, or stops with the command that does. */
export function setUp() {
  installDependencies()
  const wrong = wrongBrowser()
  if (wrong) throw new Error(wrong)
  if (findBrowser() || (installPackages(['chromium']) && findBrowser())) return
  throw new Error(
    `Quillmere shows its window with Chromium, Chrome or Edge, and none is installed. Run:\n\n  ${installCommand(['chromium'])}\n`,
  )
}

/**
 * For programs that are needed for one thing only: installs those that are missing, where that is possible, and
 * gives those that are missing still.
 *
 * @param {string[]} programs
 */
export function setUpOptional(...programs) {
  const absent = () => programs.filter((program) => !findOnPath(program))
  const missing = absent()
  // What apt recommends beside a small program is several times the program.
  const options = findOnPath('apt-get') ? ['--no-install-recommends'] : []
  const names = missing.map((program) => program.toLowerCase())
  if (missing.length) installPackages(names, options)
  return absent()
}

/**
 * Runs a command of the project; a failure is told in one line, not as a trace.
 *
 * @param {() => unknown} run
 */
export async function runCommand(run) {
  try {
    await run()
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    process.exitCode = 1
  }
}
