import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const root = fileURLToPath(new URL('..', import.meta.url))

/** What the files under a folder may import from, besides that folder. */
const ALLOWED = new Map([
  ['host', ['src/core', 'src/api']],
  ['renderer', ['src/core', 'src/api']],
  ['src/api', ['src/core']],
  ['src/core', []],
  ['src/core/model', []],
  ['src/core/geometry', ['src/core/model', 'src/core/text', 'src/core/dimension']],
])

test.each([...ALLOWED])('%s imports only what it may know', (folder, others) => {
  const isKnown = (file: string) => [folder, ...others].some((each) => file.startsWith(`${each}/`))
  const found = sources(folder).flatMap((file) =>
    importedBy(file).map((imported) => ({ file, imported })),
  )
  expect(found).not.toEqual([])
  expect(found.filter(({ imported }) => !isKnown(imported))).toEqual([])
})

function sources(folder: string): string[] {
  return readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
    .filter((name) => /(?<!\.test|\.bench|\.d)\.ts$/.test(name))
    .map((name) => join(folder, name).replaceAll(sep, '/'))
}

function importedBy(file: string): string[] {
  const text = readFileSync(join(root, file), 'utf8')
  return [...text.matchAll(/(?:\bfrom|\bimport|\bimport\(|\bURL\()\s*'(\.[^']+)'/g)].map(
    ([, path]) => relative(root, join(root, dirname(file), path)).replaceAll(sep, '/'),
  )
}

/** The kit of the dialogs is one on purpose: whoever builds a dialog needs most of it. */
const COLLECTIONS = ['renderer/dialogs/kit.ts']

test('each name is imported from the file that defines it', () => {
  const passedOn = ['host', 'renderer', 'src']
    .flatMap(sources)
    .filter((file) =>
      /^export (type )?(\{[^}]*\}|\*) from '/m.test(readFileSync(join(root, file), 'utf8')),
    )
  expect(passedOn).toEqual(COLLECTIONS)
})
