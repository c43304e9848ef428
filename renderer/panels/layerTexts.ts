/** How the Layers panel writes a layer's values. */
import { percentFromAlpha } from '../../src/core/model/document.ts'
import type { Layer } from '../../src/core/model/types.ts'

export function layerLinetypeText({ linetype }: Pick<Layer, 'linetype'>): string {
  return linetype || 'CONTINUOUS'
}

export function lineweightText(lineweight: number | undefined): string {
  if (lineweight === -1) return 'ByLayer'
  if (lineweight === -2) return 'ByBlock'
  return lineweight !== undefined && lineweight >= 0 ? `${lineweight.toFixed(2)} mm` : 'Default'
}

/** Opaque is 0. */
export function layerTransparency(alpha: number | undefined): number {
  return alpha !== undefined && alpha >= 0 ? percentFromAlpha(alpha) : 0
}

export function layerTransparencyText(alpha: number | undefined): string {
  return `${layerTransparency(alpha)}%`
}
