import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { beforeAll, expect, test } from 'vitest'
import { sharedQuillmere } from './harness/quillmere.ts'
import type * as drawings from './pictures/drawings.ts'

declare const pictures: typeof drawings

const quillmere = sharedQuillmere()
beforeAll(() => quillmere().addModule('test/pictures/drawings.ts', 'pictures'))

/** Every picture here has been looked at. Delete one to have it made anew, and look at it too. */
const folder = new URL('pictures/', import.meta.url)
const output = new URL('output/', import.meta.url)
const PREFIX = 'data:image/png;base64,'

/** In a thousandth of the picture, more than a smoothed edge has changed. */
const MOST_DIFFERING = 144

test.each(['surfaces', 'surfaces-twisted', 'blocks', 'annotations', 'annotations-sheet'])(
  '%s look as they should',
  async (name) => {
    const path = new URL(`${name}.png`, folder)
    const reference = existsSync(path) ? PREFIX + (await readFile(path, 'base64')) : null
    const { made, differing, difference } = await quillmere().page.evaluate(
      (which, expected) => pictures.compare(which, expected),
      name,
      reference,
    )
    const bytes = (url: string) => Buffer.from(url.slice(PREFIX.length), 'base64')
    if (!reference) {
      await writeFile(path, bytes(made))
      throw new Error(`There was no picture to compare with. Look at the new one: ${path.pathname}`)
    }
    if (differing > MOST_DIFFERING) {
      await mkdir(output, { recursive: true })
      const place = new URL(`${name}-difference.png`, output)
      await writeFile(place, bytes(difference))
      expect.fail(`${differing} pixels differ, in red here: ${place.pathname}`)
    }
  },
)
