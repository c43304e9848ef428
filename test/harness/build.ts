/** Builds the program once for all window tests, apart from the copy that "npm start" runs. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { build } from '../../scripts/build.js'

declare module 'vitest' {
  interface ProvidedContext {
    appFolder: string
  }
}

export default async function setup(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'quillmere-build-'))
  await build(folder)
  project.provide('appFolder', folder)
  return () => rm(folder, { recursive: true, force: true })
}
