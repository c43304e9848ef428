/**
 * What people say of a drawing as a whole: its title, its author, and properties with names of their own. They stand
 * in the header since R2004; before that, and in the files written here, in one record with places for ten of the
 * latter.
 */
import type { RawPair } from '../../model/types.ts'
import type { PairRange } from '../records.ts'
import type { TokenStream } from '../tokens.ts'
import type { ReadContext } from './readContext.ts'

export const PROPERTIES_COOKIE = 'DWGPROPS COOKIE'

/** The header's variables by their groups in the record. */
const GROUPS: readonly (readonly [code: number, variable: string])[] = [
  [2, '$TITLE'],
  [3, '$SUBJECT'],
  [4, '$AUTHOR'],
  [6, '$COMMENTS'],
  [7, '$KEYWORDS'],
  [8, '$LASTSAVEDBY'],
  [9, '$REVISIONNUMBER'],
]
const FIRST_OWN = 300
const MOST_OWN = 10

/** Reads them from the header as the record that a save writes, unless nobody has set any. */
export function readProperties(
  tk: TokenStream,
  header: readonly PairRange[],
  context: ReadContext,
): void {
  const values = new Map<string, string>()
  const own: string[] = []
  for (const { from, to } of header) {
    for (let i = from; i + 1 < to; i++) {
      if (tk.codes[i] !== 9) continue
      const name = tk.val(i)
      if (name === '$CUSTOMPROPERTY')
        own.push(`${values.get('$CUSTOMPROPERTYTAG')}=${tk.val(i + 1)}`)
      else values.set(name, tk.val(i + 1))
    }
  }
  const isSet = GROUPS.some(([, name]) => name !== '$LASTSAVEDBY' && values.get(name)?.trim())
  if (!isSet && !own.length) return
  for (let i = MOST_OWN; i < own.length; i++) context.lose('property')
  context.doc.header.properties = [
    [280, '1'],
    [1, PROPERTIES_COOKIE],
    ...GROUPS.map(([code, name]): RawPair => [code, values.get(name) ?? '']),
    ...Array.from({ length: MOST_OWN }, (_, i): RawPair => [FIRST_OWN + i, own[i] ?? '=']),
    [40, values.get('$TDINDWG') ?? '0'],
    [41, values.get('$TDCREATE') ?? '0'],
    [42, values.get('$TDUPDATE') ?? '0'],
    [1, values.get('$HYPERLINKBASE') ?? ''],
    [90, '0'],
  ]
}
