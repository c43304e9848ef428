/** Objects of types without a reader, kept by the graphics that their file saved with them. */
import { entityHead } from '../../../model/entities.ts'
import type { ProxyEntity, RawPair } from '../../../model/types.ts'
import { parseProxyGraphics, proxyGraphicsBytes } from '../../../objects/proxyGraphics.ts'
import { namesInGraphics } from '../../../objects/proxyNames.ts'
import type { Rec } from '../../records.ts'
import type { ReadContext } from '../readContext.ts'
import type { CommonProperties } from './commonProperties.ts'

/** The drawing version that the graphics of an ACAD_PROXY_ENTITY were saved in. */
const DWG_VER: Readonly<Record<number, string>> = {
  23: 'AC1015',
  25: 'AC1018',
  27: 'AC1021',
  29: 'AC1024',
  31: 'AC1027',
  33: 'AC1032',
}

const ACIS_TYPES: ReadonlySet<string> = new Set(['3DSOLID', 'BODY', 'REGION'])

/** Undefined when the record has nothing to show. */
export function proxyEntity(
  rec: Rec,
  o: CommonProperties,
  context: ReadContext,
): ProxyEntity | undefined {
  // Most unknown records have no graphics: tell so before all their pairs become text.
  const isSolid = ACIS_TYPES.has(rec.type) && rec.has(1)
  if (!rec.has(310) && !isSolid) return undefined
  const tags = rec.tags()
  const graphics = proxyGraphicsBytes(tags)
  if (!graphics && !isSolid) return undefined

  const isProxyObject = rec.type === 'ACAD_PROXY_ENTITY'
  const proxy: ProxyEntity = Object.assign(entityHead('PROXY', o), {
    name: rec.type,
    parts: [],
  })
  if (graphics) {
    const version =
      isProxyObject && rec.has(95)
        ? (DWG_VER[rec.int(95) & 0xffff] ?? '')
        : (context.doc.header.version ?? '').trim()
    proxy.parts = parseProxyGraphics(graphics, {
      unicode: version >= 'AC1021',
      version,
      layers: context.layerNames,
      linetypes: context.linetypeNames,
      layer: o.layer,
      color: o.color,
      linetype: o.linetype,
    })
  }
  const raw = isProxyObject ? writtenBack(tags) : null
  if (raw) proxy.raw = raw
  const names =
    raw && graphics && namesInGraphics(graphics, context.layerNames, context.linetypeNames)
  if (names) proxy.names = names
  return proxy
}

/** The pairs from which the object can be saved again: its graphics, and all that follows the entity part. */
function writtenBack(tags: RawPair[]): RawPair[] | null {
  const entityPart = tags.findIndex(
    ([code, value]) => code === 100 && value.trim() === 'AcDbEntity',
  )
  if (entityPart < 0) return null
  const objectPart = tags.findIndex(([code], i) => i > entityPart && code === 100)
  if (objectPart < 0) return null
  const graphics = tags
    .slice(entityPart + 1, objectPart)
    .filter(([code]) => code === 92 || code === 160 || code === 310)
  return graphics.concat(tags.slice(objectPart))
}
