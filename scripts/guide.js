// Builds the user guide from its pages in renderer/help/guide; one that doesn't hold together ends the build.
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'

const folder = fileURLToPath(new URL('../renderer/help/guide', import.meta.url))

/** @returns {Promise<import('../src/core/help/helpData.ts').HelpData>} */
export async function buildGuide() {
  const files = (await readdir(folder)).filter((file) => file.endsWith('.md'))
  const texts = await Promise.all(files.map((file) => readFile(join(folder, file), 'utf8')))
  const pages = Object.fromEntries(files.map((file, i) => [file.slice(0, -3), texts[i]]))
  const { outputFiles } = await build({
    entryPoints: [join(folder, 'guide.ts')],
    bundle: true,
    format: 'esm',
    write: false,
  })
  const program = Buffer.from(outputFiles[0].contents).toString('base64')
  const { guideOf } = await import(`data:text/javascript;base64,${program}`)
  return guideOf(pages)
}
