/** The groups that every entity record begins with. */
import { aciField, decodeColor, indexBeside, isFill, shownColor } from '../../model/colors.ts'
import { nameKey, spelledName } from '../../model/names.ts'
import type { Entity } from '../../model/types.ts'
import { isDefined } from './changes.ts'
import { snapLw } from './numberText.ts'
import type { Out } from './output.ts'
import { colorWord, hex, type Writing } from './writing.ts'

const ALPHA_BY_BLOCK = 0x01000000
const ALPHA_GIVEN = 0x02000000

/**
 * Writes the head under a new handle, which it returns, or under the one that others know already; `dictionary` is
 * the entity's extension dictionary.
 */
export function head(
  writing: Writing,
  o: Out,
  entity: Entity,
  type: string,
  owner: string,
  dictionary: number | null = null,
): number {
  const tied = writing.tied.size ? writing.tied.get(entity) : undefined
  // Another block may hold the same entity.
  if (tied) writing.tied.delete(entity)
  const handle = tied?.handle ?? writing.handle()
  // Ready lines are fixed texts here: joining them first would cost more than writing them.
  o.ready('0\r\n')
  o.ready(type)
  o.ready('\r\n5\r\n')
  o.hex(handle)
  if (dictionary !== null) {
    o.ready(`102\r\n{ACAD_XDICTIONARY\r\n360\r\n${hex(dictionary)}\r\n102\r\n}\r\n`)
  }
  if (tied?.informs.length) {
    o.p(102, '{ACAD_REACTORS')
    for (const each of tied.informs) o.p(330, hex(each))
    o.p(102, '}')
  }
  o.ready('330\r\n')
  o.ready(owner)
  o.ready('\r\n100\r\nAcDbEntity\r\n')
  if (writing.isPaper) o.ready('67\r\n1\r\n')
  if (writing.namedEntities.size && writing.namedEntities.has(entity)) {
    writing.namedEntities.set(entity, handle)
  }
  writing.useLayer(entity.layer)
  o.p(8, entity.layer || '0')
  if (entity.linetype && entity.linetype !== 'BYLAYER') writeLinetype(writing, o, entity.linetype)
  if (entity.color !== 256) writeColor(o, entity)
  const { lineweight = -1, ltscale, alpha } = entity
  if (lineweight !== -1) o.p(370, lineweight < 0 ? lineweight : snapLw(lineweight))
  if (ltscale !== undefined && ltscale !== 1) o.p(48, ltscale)
  if (entity.invisible) o.p(60, 1)
  if (alpha !== undefined) o.p(440, alpha < 0 ? ALPHA_BY_BLOCK : ALPHA_GIVEN + alpha)
  return handle
}

function writeLinetype({ linetypes }: Writing, o: Out, name: string): void {
  if (!isDefined(linetypes, name)) return
  const linetype = linetypes.get(nameKey(name))
  o.p(6, linetype ? spelledName(linetype) : name)
}

/** Programs that know no true colours go by the index. */
function writeColor(o: Out, entity: Entity): void {
  const filled = isFill(entity)
  const color = filled ? shownColor(entity.color) : decodeColor(entity.color)
  if (color === null || color === 256) return
  if (typeof color === 'number') o.p(62, color)
  else o.p(62, filled ? aciField(color) : indexBeside(color))
  const word = colorWord(color)
  if (word !== null) o.p(420, word)
}
