/**
 * A drawing can show the layers of its external references otherwise than their own files do: frozen, say,
 * or in grey. Each setting that is the drawing's own outlasts a reload, and is saved with the drawing; all
 * others follow the file.
 */
import { sameColor } from '../model/colors.ts'
import { makeLayer } from '../model/document.ts'
import { nameElsewhere, nameKey } from '../model/names.ts'
import type { Document, Layer } from '../model/types.ts'

const SETTINGS = [
  'color',
  'linetype',
  'lineweight',
  'visible',
  'frozen',
  'locked',
  'plot',
  'alpha',
  'description',
] as const

type Setting = (typeof SETTINGS)[number]
type Look = Partial<Pick<Layer, Setting>>

const lookOf = (layer: Layer, settings: readonly Setting[] = SETTINGS): Look =>
  Object.fromEntries(settings.map((setting) => [setting, layer[setting]]))

/** What the drawing itself has set. All of it, when nobody knows how the file of the reference looked. */
function ownSettings({ asReferred, ...layer }: Layer): readonly Setting[] {
  if (!asReferred) return SETTINGS
  return SETTINGS.filter((setting) => {
    if (!(setting in asReferred)) return true
    const { color } = asReferred
    if (setting === 'color' && color !== undefined) return !sameColor(layer.color, color)
    return layer[setting] !== asReferred[setting]
  })
}

/** The names of the drawing's own settings as a file keeps them; null when all are. */
export function ownSettingsText(layer: Layer, hasLinetype: (name: string) => boolean) {
  // A linetype that came with the reference is not saved, and comes with it again.
  const own = ownSettings(layer).filter(
    (setting) => setting !== 'linetype' || hasLinetype(layer.linetype),
  )
  return own.length === SETTINGS.length ? null : own.join(' ')
}

/** The layer as read, when only these settings are the drawing's own. */
export function withOwnSettings(layer: Layer, text: string): Layer {
  const own = new Set(text.split(' '))
  const referred = SETTINGS.filter((setting) => !own.has(setting))
  return { ...layer, asReferred: lookOf(layer, referred) }
}

/** A layer of which the drawing has set nothing. */
export const asInReference = (layer: Layer): Layer => ({ ...layer, asReferred: lookOf(layer) })

/** Remembers a layer of a reference that is about to be unloaded. */
export function keepLook(doc: Document, layer: Layer): void {
  doc.referenceLayers ??= new Map()
  doc.referenceLayers.set(nameKey(layer.name), layer)
}

/** The layer of a reference's file as this drawing shows it. */
export function layerHere(doc: Document, reference: string, layer: Layer): Layer {
  const { referenceLayers: kept, linetypes } = doc
  const name = `${reference}|${layer.name}`
  const known = kept?.get(nameKey(name)) ?? kept?.get(nameKey(nameElsewhere(name)))
  const own = known ? lookOf(known, ownSettings(known)) : {}
  if (own.linetype && !linetypes.has(nameKey(own.linetype))) delete own.linetype
  return { ...layer, ...own, name, xrefDep: reference, asReferred: lookOf(layer) }
}

/** A layer that undo brought back, when its file was loaded anew since: the drawing's own settings stay. */
export function withNewLook(layer: Layer, latest: Layer): Layer {
  if (layer.asReferred === latest.asReferred) return layer
  const own = lookOf(layer, ownSettings(layer))
  return makeLayer({ ...latest, ...latest.asReferred, ...own })
}

/** The layers of references that the drawing's file has to tell of. */
export function restyledLayers({ layers, referenceLayers, blocks }: Document): Layer[] {
  const hasUnloaded = [...blocks.values()].some(({ xref }) => xref && xref.status !== 'loaded')
  const isUnloaded = ({ name }: Layer) => {
    const xref = blocks.get(name.slice(0, name.indexOf('|')))?.xref
    // Not one of the drawing's own: it may be a reference of one that isn't there to tell.
    return xref ? xref.status !== 'loaded' : hasUnloaded
  }
  const loaded = [...layers.values()].filter(({ xrefDep }) => xrefDep !== undefined)
  const unloaded = [...(referenceLayers?.values() ?? [])].filter(isUnloaded)
  return [...loaded, ...unloaded].filter((layer) => ownSettings(layer).length > 0)
}

/** The layers that came with references of references, by the key of what other programs call them. */
export function layersElsewhere({ layers, referenceLayers }: Document): Map<string, Layer[]> {
  const found = new Map<string, Layer[]>()
  const unloaded = [...(referenceLayers?.values() ?? [])].filter(({ name }) => !layers.has(name))
  for (const layer of [...layers.values(), ...unloaded]) {
    const name = nameElsewhere(layer.name)
    if (name === layer.name) continue
    const namesakes = found.get(nameKey(name))
    if (namesakes) namesakes.push(layer)
    else found.set(nameKey(name), [layer])
  }
  return found
}
