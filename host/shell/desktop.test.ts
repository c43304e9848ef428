/*
 * Checks that a usable TMPDIR stays while a missing one becomes /tmp.
 */
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { settleTempFolder } from './desktop.ts'

test.skipIf(process.platform === 'win32')('a temporary folder that is gone is replaced', () => {
  const settled = [tmpdir(), '/gone/tmp'].map((TMPDIR) => {
    // The call below changes this object in place and returns nothing.
    const environment = { TMPDIR }
    settleTempFolder(environment)
    return environment.TMPDIR
  })
  expect(settled).toEqual([tmpdir(), '/tmp'])
})
