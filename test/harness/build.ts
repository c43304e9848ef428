/** Builds the program once for all window tests, apart from the copy that "npm start" runs. */
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'
import { build } from '../../scripts/build.js'

declare module 'vitest' {
  interface ProvidedContext {
    appFolder: string
  }
}

export default async function setup(project: TestProject) {
  // Inside the project, where the program finds its packages.
  const dist = fileURLToPath(new URL('../../dist', import.meta.url))
  await mkdir(dist, { recursive: true })
  const folder = await mkdtemp(join(dist, 'test-'))
  await build(folder)
  project.provide('appFolder', folder)
  return () => rm(folder, { recursive: true, force: true })
}
