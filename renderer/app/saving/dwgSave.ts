/** What the window says about saving DWG: why it is refused, and how to get the converter that does it well. */
import type { DwgAvailability } from '../../../src/api/contract.ts'
import { baseName } from '../fileNames.ts'

export const DWG_SAVE_PREF_KEY = 'dwg.allowSave'
export const DWG_SAVE_VERSION_KEY = 'dwg.saveVersion'

export const DWG_SAVE_PREF_LABEL =
  'Allow saving DWG (experimental — layouts may not display correctly in AutoCAD)'
export const DWG_SAVE_DISABLED_TEXT =
  'Saving as DWG is experimental and is turned off: layouts and viewports may appear empty when the file is opened in AutoCAD. To turn it on, open Edit > Preferences… and tick “Allow saving DWG (experimental)”. To exchange or submit the drawing, use File > Save as DXF… instead.'
export const DXF2DWG_NEEDED_TEXT =
  'Without the ODA File Converter, saving as DWG needs dxf2dwg, a program of LibreDWG. It was not found on this computer.'
export const ODA_SAVE_HINT = 'Install the free ODA File Converter for reliable DWG 2018 saving.'
export const ODA_NEEDED_TEXT =
  'Saving back to DWG needs the ODA File Converter (free, optional). Without it, save a DXF copy — AutoCAD and DWG TrueView open DXF directly.'
export const ODA_OPTIONAL_NOTE =
  'Optional: install the free ODA File Converter to save back to DWG (2000–2018) and to open drawings the built-in converter cannot read.'
export const ODA_GET_LABEL = 'Get ODA File Converter'

export function dwgOriginSaveText(name: string): string {
  return `This drawing was opened from DWG. It will be saved as DXF (${baseName(name)}.dxf) next to the original; the DWG is not changed.`
}

type OdaState = Pick<DwgAvailability, 'oda'> | null | undefined

export function odaMissing(availability: OdaState): boolean {
  return !availability?.oda?.available
}

export function odaStatusText(availability: OdaState): string {
  const oda = availability?.oda
  if (!oda?.available) {
    // The reason can stand alone; here the name comes before it.
    const reason = oda?.reason.replace(/^ODA File Converter (is )?/, '')
    return `ODA File Converter: ${reason || 'not installed'}.`
  }
  return `ODA File Converter: ${oda.version ?? 'unknown version'} at ${oda.path}.`
}
