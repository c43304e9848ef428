// Runs one measurement of bench/ with Node.js: node scripts/bench.js read [entities] [runs]
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build } from 'esbuild'

const root = fileURLToPath(new URL('..', import.meta.url))
const [name, count = '1000000', runs = '3', ...others] = process.argv.slice(2)
const names = (await readdir(join(root, 'bench')))
  .filter((file) => file !== 'generateDrawing.ts')
  .map((file) => file.replace(/\.ts$/, ''))

if (!name || !names.includes(name)) {
  console.log(`Name what to measure: ${names.join(', ')}.`)
  process.exitCode = 1
} else {
  // Inside the project, where it finds its packages.
  await mkdir(join(root, 'dist'), { recursive: true })
  const folder = await mkdtemp(join(root, 'dist/bench-'))
  const outfile = join(folder, `${name}.mjs`)
  try {
    await build({
      absWorkingDir: root,
      entryPoints: [`bench/${name}.ts`],
      outfile,
      bundle: true,
      platform: 'node',
      format: 'esm',
      packages: 'external',
      target: 'es2023',
      logLevel: 'warning',
    })
    // Each measurement exports one function.
    const measure = Object.values(await import(pathToFileURL(outfile).href))[0]
    console.log(await measure(Number(count), Number(runs), ...others))
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
