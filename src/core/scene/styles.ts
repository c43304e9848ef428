/**
 * The style an entity is drawn in, once "by layer" and "by block" are followed through the blocks
 * around it. Entities that look alike share one record.
 */
import { aciOf, resolveColor } from '../model/colors.ts'
import { BYLAYER } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Document, EntityHead, Layer, TextStyle } from '../model/types.ts'
import type { ResolvedStyle } from './sceneItems.ts'

type Inherited = ResolvedStyle | null | undefined
type Styled = Pick<EntityHead, 'color' | 'linetype' | 'lineweight' | 'ltscale' | 'alpha'>

const DEFAULT_WIDTH = -3

/** What an entity is drawn on: content of a block on layer "0" lies on the layer of the INSERT. */
export function layerOf(
  doc: Document,
  entity: Pick<EntityHead, 'layer'>,
  inherited: Inherited,
): { name: string; layer: Layer | undefined } {
  const own = entity.layer || '0'
  const name = own === '0' && inherited ? inherited.layerName : own
  return { name, layer: doc.layers.get(name) }
}

function lineweightOf(
  entity: Pick<EntityHead, 'lineweight'>,
  layer: Layer | undefined,
  inherited: Inherited,
): number {
  let weight = entity.lineweight ?? -1
  if (weight === -1) weight = layer?.lineweight ?? DEFAULT_WIDTH
  return weight === -2 ? (inherited?.lw ?? DEFAULT_WIDTH) : weight
}

function linetypeOf(
  entity: Pick<EntityHead, 'linetype'>,
  layer: Layer | undefined,
  inherited: Inherited,
): string {
  let name = entity.linetype
  if (!name || name === 'BYLAYER') name = layer?.linetype ?? 'CONTINUOUS'
  const isByBlock = name.length === 7 && nameKey(name) === 'BYBLOCK'
  return isByBlock ? (inherited?.lt ?? 'CONTINUOUS') : name
}

/** Opacities don't multiply: content with a transparency of its own keeps it inside any INSERT. */
function opacityOf(
  entity: Pick<EntityHead, 'alpha'>,
  layer: Layer | undefined,
  inherited: Inherited,
): number {
  const alpha = entity.alpha
  if (alpha === -2) return inherited?.alpha ?? 1
  if (alpha !== undefined && alpha >= 0 && alpha <= 255) return alpha / 255
  return layer?.alpha !== undefined && layer.alpha >= 0 ? layer.alpha / 255 : 1
}

const variants = new WeakMap<ResolvedStyle, Map<string, ResolvedStyle>>()

/** The style with some fields changed: the same record each time, since styles are shared and never change. */
export function restyled(style: ResolvedStyle, changes: Partial<ResolvedStyle>): ResolvedStyle {
  const key = JSON.stringify(changes)
  let known = variants.get(style)
  if (!known) {
    known = new Map()
    variants.set(style, known)
  }
  let variant = known.get(key)
  if (!variant) {
    variant = { ...style, ...changes }
    known.set(key, variant)
  }
  return variant
}

/** The style with other colour indexes to plot with: what plot style tables choose a pen by. */
export function withAci(
  style: ResolvedStyle,
  aci: number | null | undefined,
  byLayerAci: number | null | undefined = style.byLayerAci,
): ResolvedStyle {
  return restyled(style, { aci, byLayerAci })
}

export function faceOf(style: TextStyle | null | undefined): string {
  return style?.family || style?.font || 'Arial'
}

export function faceFlags(style: TextStyle | null | undefined): { bold?: true; italic?: true } {
  const flags: { bold?: true; italic?: true } = {}
  if (style?.bold) flags.bold = true
  if (style?.italic) flags.italic = true
  return flags
}

/** Resolves styles for one build, handing out the same record to entities that look alike. */
export class StyleTable {
  private readonly ltscale: number
  private readonly topLevel: LayerLooks = new Map()
  private readonly inside = new Map<ResolvedStyle, LayerLooks>()

  constructor(ltscale: number) {
    this.ltscale = ltscale
  }

  styleFor(
    entity: Styled & { type: string },
    layer: Layer | undefined,
    inherited: Inherited,
    layerName: string,
  ): ResolvedStyle {
    const isMText = entity.type === 'MTEXT'
    const looks = this.looksOn(layerName, inherited)
    const { last } = looks
    if (last && last.isMText === isMText && isAlike(last.like, entity)) return last.style
    const key = keyOf(entity, isMText)
    let style = looks.styles.get(key)
    if (!style) {
      style = resolveStyle(entity, layer, inherited, layerName, this.ltscale)
      looks.styles.set(key, style)
    }
    const { color, linetype, lineweight, ltscale, alpha } = entity
    looks.last = { like: { color, linetype, lineweight, ltscale, alpha }, isMText, style }
    return style
  }

  private looksOn(layerName: string, inherited: Inherited): Looks {
    let layers = this.topLevel
    if (inherited) {
      const found = this.inside.get(inherited)
      layers = found ?? new Map()
      if (!found) this.inside.set(inherited, layers)
    }
    let looks = layers.get(layerName)
    if (!looks) {
      looks = { last: null, styles: new Map() }
      layers.set(layerName, looks)
    }
    return looks
  }
}

/** The styles met on one layer; the last one is tried first, without making a key. */
interface Looks {
  last: { like: Styled; isMText: boolean; style: ResolvedStyle } | null
  styles: Map<string, ResolvedStyle>
}
type LayerLooks = Map<string, Looks>

function isAlike(a: Styled, b: Styled): boolean {
  return (
    a.color === b.color &&
    a.linetype === b.linetype &&
    a.lineweight === b.lineweight &&
    a.ltscale === b.ltscale &&
    a.alpha === b.alpha
  )
}

function keyOf({ color, linetype, lineweight, ltscale, alpha }: Styled, isMText: boolean): string {
  const colour =
    typeof color === 'object' ? `${color.r},${color.g},${color.b},${color.index}` : color
  return `${colour}|${lineweight}|${ltscale}|${alpha}|${isMText}|${linetype}`
}

function resolveStyle(
  entity: Styled & { type: string },
  layer: Layer | undefined,
  inherited: Inherited,
  layerName: string,
  globalScale: number,
): ResolvedStyle {
  const insertAci = inherited ? (inherited.aci ?? null) : 7
  const style: ResolvedStyle = {
    color: resolveColor(entity, layer, inherited?.color),
    lw: lineweightOf(entity, layer, inherited),
    lt: linetypeOf(entity, layer, inherited),
    lts: (entity.ltscale ?? 1) * globalScale,
    layerName,
    alpha: opacityOf(entity, layer, inherited),
    aci: aciOf(entity, layer, insertAci),
  }
  if (entity.type === 'MTEXT') {
    const byLayer = { color: BYLAYER }
    style.byLayer = resolveColor(byLayer, layer, inherited?.color)
    style.byLayerAci = aciOf(byLayer, layer, insertAci)
  }
  return style
}
