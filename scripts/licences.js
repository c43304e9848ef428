// The licence texts of the packages that went into the bundles: they ask to come along with every copy.
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'

const PACKAGE = /^.*node_modules\/(@[^/]+\/)?[^/]+/

/**
 * One text of them all; a package without a licence file ends the build.
 * @param {string} root
 * @param {(import('esbuild').Metafile | undefined)[]} bundles
 */
export async function licencesOf(root, bundles) {
  const files = bundles.flatMap((bundle) => Object.keys(bundle?.inputs ?? {}))
  const packages = new Set(files.flatMap((file) => file.match(PACKAGE)?.[0] ?? []))
  const texts = [...packages].sort().map(async (folder) => {
    const names = await readdir(join(root, folder))
    const licence = names.find((name) => /^(licen[cs]e|copying)/i.test(name))
    if (!licence) throw new Error(`${folder} is part of a bundle and has no licence file.`)
    const text = await readFile(join(root, folder, licence), 'utf8')
    return `${folder.replace(/^.*node_modules\//, '')}\n\n${text.trim()}\n`
  })
  return (await Promise.all(texts)).join(`\n${'-'.repeat(78)}\n\n`)
}
