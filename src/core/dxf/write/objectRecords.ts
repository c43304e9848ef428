/** Records of entities that refer to objects of their own: dimensions, pictures, multilines and proxies. */
import { dimensionTags, r2000DimensionTags } from '../../dimension/codec.ts'
import type {
  DimensionEntity,
  ImageEntity,
  MLineEntity,
  Pair,
  ProxyEntity,
  WipeoutEntity,
} from '../../model/types.ts'
import { imageTags } from '../../objects/image.ts'
import { mlineTags } from '../../objects/mline.ts'
import { renumberedPairs } from '../../objects/proxyNames.ts'
import { withoutCarets } from '../escapes.ts'
import { staysDimension } from './changes.ts'
import { head } from './entityHead.ts'
import type { Out } from './output.ts'
import { FIXED, hex, type Writing } from './writing.ts'

export function dimensionRecord(
  writing: Writing,
  o: Out,
  dimension: DimensionEntity,
  owner: string,
): void {
  const { raw, def } = dimension
  const block = writing.blockName(dimension.block)
  if (!staysDimension(dimension, writing.options)) {
    head(writing, o, dimension, 'INSERT', owner)
    o.p(100, 'AcDbBlockReference')
    o.p(2, block)
    o.pt(10, 0, 0)
    return
  }
  let type = 'DIMENSION'
  if (def?.kind === 'arc') {
    type = 'ARC_DIMENSION'
    writing.hasArcDimensions = true
  } else if (def?.kind === 'jogged') {
    type = 'LARGE_RADIAL_DIMENSION'
    writing.hasJoggedDimensions = true
  }
  const tie = writing.tied.get(dimension)?.association
  if (tie) writing.associations.push(tie)
  head(writing, o, dimension, type, owner, tie?.dictionary)
  const pairs: Pair[] = raw?.length
    ? r2000DimensionTags(withoutCarets(raw), def)
    : dimensionTags(dimension)
  // A dimension may have been given another block since it was read, and its style another name.
  const style = dimension.style || 'Standard'
  writing.namedDimStyles.add(style)
  const own = pairs.filter(([code]) => code !== 2 && code !== 3)
  own.splice(1, 0, [2, block], [3, style])
  o.pairs(own)
}

export function imageRecord(writing: Writing, o: Out, image: ImageEntity, owner: string): void {
  const handle = head(writing, o, image, 'IMAGE', owner)
  const path = image.def?.path || image.path || ''
  let use = writing.images.get(path)
  if (!use) {
    const definition = { ...image.def, path, size: image.def?.size ?? image.size }
    use = { handle: writing.handle(), definition, images: [] }
    writing.images.set(path, use)
  }
  const reactor = writing.handle()
  use.images.push({ image: handle, reactor })
  o.pairs(imageTags(image, hex(use.handle), hex(reactor)))
}

export function wipeoutRecord(
  writing: Writing,
  o: Out,
  wipeout: WipeoutEntity,
  owner: string,
): void {
  head(writing, o, wipeout, 'WIPEOUT', owner)
  writing.hasWipeouts = true
  o.pairs(imageTags(wipeout, '0'))
}

export function mlineRecord(writing: Writing, o: Out, mline: MLineEntity, owner: string): void {
  head(writing, o, mline, 'MLINE', owner)
  const use = writing.mlineStyleOf(mline) ?? writing.standardMlineStyle
  if (use) use.handle ??= writing.handle()
  const handle = use?.handle ?? FIXED.standardMline
  o.pairs(mlineTags(mline, hex(handle), use?.style.name ?? 'Standard'))
}

/**
 * The record as it was read, but for the numbers of layers. Handles in it become null handles: none of the objects is written under the
 * one it had, and the entity's data counts on their number and order.
 */
export function proxyRecord(writing: Writing, o: Out, proxy: ProxyEntity, owner: string): void {
  head(writing, o, proxy, proxy.name, owner)
  const { layers, linetypes } = writing.places
  for (const [code, value] of withoutCarets(renumberedPairs(proxy, layers, linetypes))) {
    if (code === 1001) writing.applications.add(value.trim())
    const isHandle = (code >= 320 && code <= 369) || code === 1005
    o.p(code, isHandle ? '0' : value)
  }
}
