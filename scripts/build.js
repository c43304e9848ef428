// Bundles the program: the host, the window's page with its workers, and the bridge between them.
import { accessSync, constants, statSync } from 'node:fs'
import { cp, mkdir, readdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build as bundle } from 'esbuild'
import { buildGuide } from './guide.js'
import { licencesOf } from './licences.js'

const root = fileURLToPath(new URL('..', import.meta.url))

/** Workers are programs of their own: "readerWorker.ts" becomes "/renderer/readerWorker.js". */
async function workers() {
  const files = await readdir(join(root, 'renderer'), { recursive: true })
  return files.filter((file) => file.endsWith('Worker.ts')).map((file) => join('renderer', file))
}

/**
 * Leaves out of a bundle what it loads by `import()`, because few need it, and notes it in `later`. Each of
 * these becomes a file that is whole by itself: parts shared with the window would be one more file for the
 * window to wait for at its start.
 * @param {Set<string>} later
 * @returns {import('esbuild').Plugin}
 */
const leaveForLater = (later) => ({
  name: 'leave for later',
  setup(build) {
    build.onResolve({ filter: /^\..*\.ts$/ }, ({ kind, path, resolveDir }) => {
      if (kind !== 'dynamic-import') return null
      later.add(join(resolveDir, path))
      return { path: `./${basename(path, '.ts')}.js`, external: true }
    })
  },
})

/** Builds everything into `folder`; a fault in the code ends it with the place of the fault. */
export async function build(folder = join(root, 'dist')) {
  /** @type {import('esbuild').BuildOptions} */
  const shared = {
    absWorkingDir: root,
    bundle: true,
    logLevel: 'warning',
    sourcemap: true,
    metafile: true,
    target: 'es2023',
  }
  const pageFolder = join(folder, 'renderer')
  await mkdir(pageFolder, { recursive: true })
  /** @type {import('esbuild').BuildOptions} */
  const page = {
    ...shared,
    outdir: pageFolder,
    entryNames: '[name]',
    define: { GUIDE: JSON.stringify(await buildGuide()) },
    format: 'esm',
    external: ['./assets/*'],
  }
  /** @type {Set<string>} */
  const later = new Set()
  const bundles = await Promise.all([
    bundle({
      ...shared,
      entryPoints: ['host/program.ts'],
      outfile: join(folder, 'program.js'),
      platform: 'node',
      format: 'esm',
      packages: 'external',
    }),
    bundle({
      ...page,
      entryPoints: [
        'renderer/main.ts',
        'renderer/app/browser/browserApi.ts',
        'renderer/style.css',
        ...(await workers()),
      ],
      plugins: [leaveForLater(later)],
    }),
    bundle({
      ...shared,
      entryPoints: ['host/shell/bridge/bridge.ts'],
      outfile: join(folder, 'bridge.js'),
      format: 'iife',
      globalName: 'quillmereBridge',
      sourcemap: false,
    }),
  ])
  if (later.size) bundles.push(await bundle({ ...page, entryPoints: [...later] }))
  const licences = licencesOf(
    root,
    bundles.map(({ metafile }) => metafile),
  )
  await Promise.all([
    writeFile(join(folder, 'licences.txt'), await licences),
    cp(join(root, 'LICENSE'), join(folder, 'LICENSE')),
    cp(join(root, 'renderer/index.html'), join(pageFolder, 'index.html')),
    cp(join(root, 'renderer/help/help.css'), join(pageFolder, 'help/help.css')),
    cp(join(root, 'renderer/help/img'), join(pageFolder, 'help/img'), { recursive: true }),
    cp(join(root, 'renderer/assets'), join(pageFolder, 'assets'), { recursive: true }),
    // A program of its own, run as it is.
    cp(join(root, 'host/dwg/libredwg'), join(folder, 'libredwg'), { recursive: true }),
    cp(join(root, 'host/files/driveProcess.js'), join(folder, 'driveProcess.js')),
    cp(join(root, 'package.json'), join(folder, 'package.json')),
  ])
}

/** Whether this user may build; a copy that serves several users belongs to one of them. */
export function canBuild() {
  try {
    const folder = join(root, 'dist')
    accessSync(statSync(folder, { throwIfNoEntry: false }) ? folder : root, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/** True when nothing that the program is made of has changed since it was built. */
export async function isUpToDate() {
  const built = ['program.js', 'bridge.js', 'renderer/main.js', 'renderer/style.css'].map(
    (file) => statSync(join(root, 'dist', file), { throwIfNoEntry: false })?.mtimeMs ?? 0,
  )
  const sources = ['host', 'renderer', 'src'].map(async (folder) => {
    const files = await readdir(join(root, folder), { recursive: true })
    return files.map((file) => join(root, folder, file))
  })
  const files = [join(root, 'package.json'), ...(await Promise.all(sources)).flat()]
  return files.every((file) => statSync(file).mtimeMs <= Math.min(...built))
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
