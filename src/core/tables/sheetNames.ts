/** Texts as a workbook takes them: the names of its sheets, and what goes into its XML. */

const LONGEST = 31
const NOT_IN_NAMES = /[^\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu
const NOT_IN_XML = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu

/** Text for an element or an attribute in double quotes. */
export function xmlText(text: string): string {
  return text
    .replace(NOT_IN_XML, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}

export class SheetNames {
  private readonly taken = new Set<string>()

  /** A name for the next sheet: close to the one wanted, valid, and unlike the others in any letter case. */
  take(wanted: string | null | undefined): string {
    const name = validName(String(wanted ?? ''))
    let free = name
    for (let number = 2; this.taken.has(free.toUpperCase()); number++) {
      free = `${cut(name, LONGEST - String(number).length - 1)}_${number}`
    }
    this.taken.add(free.toUpperCase())
    return free
  }
}

function validName(wanted: string): string {
  const allowed = wanted.replace(NOT_IN_NAMES, '').replace(/[[\]:*?/\\]/g, '_')
  const name = unquoted(cut(unquoted(allowed.trim()).trim(), LONGEST)) || 'Sheet'
  // Spreadsheets keep this one for themselves.
  return name.toUpperCase() === 'HISTORY' ? 'History_1' : name
}

const unquoted = (name: string) => name.replace(/^'+|'+$/g, '')

/** Counts a character beyond the first 65536 as one, and never splits it. */
const cut = (name: string, length: number) => [...name].slice(0, length).join('')
