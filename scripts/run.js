// Runs a TypeScript program of bench/ or test/ beside a fresh build of Quillmere:
// node scripts/run.js bench/bench.ts [arguments]. The program finds that build in its own folder.
import { spawnSync } from 'node:child_process'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build as bundle } from 'esbuild'
import { build } from './build.js'

const root = fileURLToPath(new URL('..', import.meta.url))
const [program, ...args] = process.argv.slice(2)
// Inside the project, where it finds its packages.
await mkdir(join(root, 'dist'), { recursive: true })
const folder = await mkdtemp(join(root, 'dist/run-'))
try {
  await build(folder)
  await bundle({
    absWorkingDir: root,
    entryPoints: [program],
    outfile: join(folder, 'run.js'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    target: 'es2023',
    logLevel: 'warning',
  })
  const command = ['--enable-source-maps', join(folder, 'run.js'), ...args]
  const { status } = spawnSync(process.execPath, command, { cwd: root, stdio: 'inherit' })
  process.exitCode = status ?? 1
} finally {
  await rm(folder, { recursive: true, force: true })
}
