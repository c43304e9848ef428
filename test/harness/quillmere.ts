/** The real program for a test, which plays the user with the pointer, the keys and the answers to dialogs. */
import { afterEach, beforeAll, inject, onTestFinished } from 'vitest'
import { type LaunchOptions, launch, type Quillmere } from './launch.ts'

interface TestOptions extends Omit<LaunchOptions, 'browser' | 'parent'> {
  /** Starts a browser as the program does for its user, which takes long. */
  ownBrowser?: boolean
}

const start = ({ ownBrowser, ...options }: TestOptions = {}) =>
  launch(inject('appFolder'), {
    ...options,
    browser: ownBrowser ? undefined : inject('browser'),
    parent: inject('testFolder'),
  })

/** Starts the program; it ends with the test, which fails when the page had an error. */
export async function openQuillmere(options?: TestOptions): Promise<Quillmere> {
  const quillmere = await start(options)
  onTestFinished(async () => {
    await quillmere.close()
    quillmere.checkErrors()
  })
  return quillmere
}

let kept: Promise<Quillmere> | null = null

/**
 * The program for tests that need no start of their own, which is far quicker. Each file finds it as after
 * a first start: `const quillmere = sharedQuillmere()`.
 */
export function sharedQuillmere(): () => Quillmere {
  let quillmere: Quillmere
  beforeAll(async () => {
    if (kept) {
      quillmere = await (await kept).renew()
    } else {
      kept = start()
      quillmere = await kept
    }
  })
  afterEach(() => quillmere.checkErrors())
  return () => quillmere
}
