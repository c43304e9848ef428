// Bundles the program: the host, the window's page with its workers, and the bridge between them.
import { cp, mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build as bundle } from 'esbuild'
import { buildGuide } from './guide.js'

const root = fileURLToPath(new URL('..', import.meta.url))

/** Workers are programs of their own: "readerWorker.ts" becomes "/renderer/readerWorker.js". */
async function workers() {
  const files = await readdir(join(root, 'renderer'), { recursive: true })
  return files.filter((file) => file.endsWith('Worker.ts')).map((file) => join('renderer', file))
}

/** Builds everything into `folder`; a fault in the code ends it with the place of the fault. */
export async function build(folder = join(root, 'dist')) {
  /** @type {import('esbuild').BuildOptions} */
  const shared = {
    absWorkingDir: root,
    bundle: true,
    logLevel: 'warning',
    sourcemap: true,
    target: 'es2023',
  }
  const page = join(folder, 'renderer')
  await mkdir(page, { recursive: true })
  const guide = JSON.stringify(await buildGuide())
  await Promise.all([
    bundle({
      ...shared,
      entryPoints: ['host/program.ts'],
      outfile: join(folder, 'program.js'),
      platform: 'node',
      format: 'esm',
      packages: 'external',
    }),
    bundle({
      ...shared,
      entryPoints: [
        'renderer/main.ts',
        'renderer/app/browser/browserApi.ts',
        'renderer/style.css',
        ...(await workers()),
      ],
      outdir: page,
      entryNames: '[name]',
      define: { GUIDE: guide },
      format: 'esm',
      external: ['./assets/*'],
    }),
    bundle({
      ...shared,
      entryPoints: ['host/shell/bridge/bridge.ts'],
      outfile: join(folder, 'bridge.js'),
      format: 'iife',
      globalName: 'quillmereBridge',
      sourcemap: false,
    }),
    cp(join(root, 'renderer/index.html'), join(page, 'index.html')),
    cp(join(root, 'renderer/help/help.css'), join(page, 'help/help.css')),
    cp(join(root, 'renderer/help/img'), join(page, 'help/img'), { recursive: true }),
    cp(join(root, 'renderer/assets'), join(page, 'assets'), { recursive: true }),
    // A program of its own, run as it is.
    cp(join(root, 'host/dwg/libredwg'), join(folder, 'libredwg'), { recursive: true }),
    cp(join(root, 'package.json'), join(folder, 'package.json')),
  ])
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
