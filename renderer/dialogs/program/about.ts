/** Help > About: the version, the converter in use, and whose work the program is and stands on. */
import { api } from '../../bridge.ts'
import { el, message } from '../kit.ts'

const RIGHTS = 'Copyright © the Quillmere authors. Free software under the MIT licence.'
const CONVERTERS =
  'LibreDWG is free software under the GNU GPL v3 that runs as a separate program; its source code is at https://www.gnu.org/software/libredwg/. The ODA File Converter, when you have installed it, is a separate free program from the Open Design Alliance.'
const TRADEMARKS =
  'Not affiliated with or endorsed by Autodesk. “AutoCAD”, “DWG” and “DXF” are trademarks of Autodesk, Inc. and are used only to describe file compatibility.'
const OWN_MARKS = 'The name Quillmere and its mark stand for this program only.'
const SOURCE =
  'The source code and the licence notices come with the program, in the folder that it was started from.'

/**
 * Nothing is cached, so each opening of the dialog asks again for the version and the converter.
 */
export async function about(): Promise<void> {
  // Both questions run side by side, and neither can reject: a failed version becomes '?', and
  // converterStatus catches its own errors. So the dialog still opens when the host doesn't
  // answer.
  const [version, status] = await Promise.all([api.version().catch(() => '?'), converterStatus()])
  const paragraphs = [
    RIGHTS,
    `DWG converter: ${status}. ${CONVERTERS}`,
    TRADEMARKS,
    OWN_MARKS,
    SOURCE,
  ]
  await message(
    'About Quillmere',
    `Version ${version}. Free drawing viewer and editor for DXF and DWG files.`,
    paragraphs.map((text) => el('p', { text })),
  )
}

/**
 * The answer is put into the middle of "DWG converter: … .", so it is a phrase without a full
 * stop.
 */
async function converterStatus(): Promise<string> {
  try {
    const { available, version, mode, reason } = await api.dwgAvailable()
    if (!available) return `not available (${reason})`
    // With version "X 1.2", mode 'auto' gives "X 1.2 (automatic)"; any other mode gives "X 1.2"
    // alone.
    return mode === 'auto' ? `${version} (automatic)` : `${version}`
  } catch {
    return 'not available in this browser preview'
  }
}
