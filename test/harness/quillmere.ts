/** The real program for a test, which plays the user with the pointer, the keys and the answers to dialogs. */
import { afterAll, afterEach, beforeAll, inject, onTestFinished } from 'vitest'
import { type LaunchOptions, launch, type Quillmere } from './launch.ts'

export type { LaunchOptions, Quillmere } from './launch.ts'

/** Starts the program; it ends with the test, which fails when the page had an error. */
export async function openQuillmere(options: LaunchOptions = {}): Promise<Quillmere> {
  const quillmere = await launch(inject('appFolder'), options)
  onTestFinished(async () => {
    await quillmere.close()
    quillmere.checkErrors()
  })
  return quillmere
}

/** One program for all tests of a file, which is much quicker: `const quillmere = sharedQuillmere()`. */
export function sharedQuillmere(options: LaunchOptions = {}): () => Quillmere {
  let quillmere: Quillmere
  beforeAll(async () => {
    quillmere = await launch(inject('appFolder'), options)
  })
  afterEach(() => quillmere.checkErrors())
  afterAll(() => quillmere?.close())
  return () => quillmere
}
