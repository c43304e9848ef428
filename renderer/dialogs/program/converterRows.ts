/** The choice of the DWG converter in the preferences, with what is in use and where to get the other one. */
import type { DwgAvailability, DwgMode } from '../../../src/api/contract.ts'
import {
  ODA_GET_LABEL,
  ODA_OPTIONAL_NOTE,
  odaMissing,
  odaStatusText,
} from '../../app/saving/dwgSave.ts'
import { api } from '../../bridge.ts'
import { el, select, toast } from '../kit.ts'

const CONVERTERS: readonly (readonly [DwgMode, string])[] = [
  ['auto', 'Automatic (built-in LibreDWG; ODA when it cannot read the file)'],
  ['oda', 'ODA File Converter'],
  ['libredwg', 'Built-in (LibreDWG)'],
]

/** Null where the window runs without its host. */
export async function converterRows() {
  const { dwgConfig, dwgSetConfig, openOdaDownload } = api
  // Reading and writing the settings are both needed for these rows. The download and browse calls
  // are optional and are checked where they are used.
  if (!dwgConfig || !dwgSetConfig) return null
  // These two are working copies: the select, Browse and Clear change them, and nothing reaches
  // the host before apply() sends both together.
  let { mode, odaPath } = await dwgConfig()
  // A failed query doesn't cost the user the rows: with null the status text is empty and the
  // placeholder falls back to its general wording.
  const availability = await api.dwgAvailable().catch(() => null)
  const converter = select(CONVERTERS, mode, (value) => {
    mode = value as DwgMode
  })
  converter.classList.add('wide')

  // The host looks for an installed one on Windows alone.
  const detects = navigator.userAgent.includes('Windows')
  const oda = availability?.oda
  // The field is read-only, so the path changes through Browse and Clear alone. The placeholder
  // shows only while the path is empty: first the path the host detected by itself, else where
  // detection looks on Windows, else "Not chosen".
  const path = el('input', {
    type: 'text',
    class: 'wide',
    readonly: true,
    value: odaPath,
    placeholder:
      oda?.available && oda.source === 'auto'
        ? oda.path
        : detects
          ? 'Detected automatically in C:\\Program Files\\ODA'
          : 'Not chosen',
  })
  // Keeps the variable that apply() sends and the field on screen in step; changing one without
  // the other would save something other than what is shown.
  const setPath = (chosen: string) => {
    odaPath = chosen
    path.value = chosen
    // A path that doesn't fit is told by its end.
    path.scrollLeft = path.scrollWidth
  }
  const browse = async () => {
    try {
      const chosen = await api.dwgBrowseOda?.()
      // An empty answer leaves the earlier path in place.
      if (chosen) setPath(chosen)
    } catch (error) {
      toast(`Not used: ${(error as Error).message}.`, 6000)
    }
  }
  const getOda = () => void openOdaDownload?.().catch(() => {})
  const button = (text: string, onclick: () => void) =>
    el('button', { type: 'button', text, onclick })
  const pathLabel = detects
    ? 'ODA File Converter (ODAFileConverter.exe), choose it with Browse…, or leave empty to detect it: '
    : 'ODA File Converter (ODAFileConverter), choose it with Browse…: '

  return {
    rows: [
      el('label', null, 'DWG converter ', converter),
      el('label', null, pathLabel, path),
      el(
        'div',
        { class: 'actions' },
        button('Browse…', () => void browse()),
        button('Clear', () => setPath('')),
      ),
      el('p', { class: 'note', text: statusText(availability) }),
      odaMissing(availability) &&
        el(
          'div',
          { class: 'actions' },
          el('span', { class: 'note', text: ODA_OPTIONAL_NOTE }),
          openOdaDownload && button(ODA_GET_LABEL, getOda),
        ),
    ],
    // A rejection is passed on to the caller, which shows its message to the user.
    async apply(): Promise<void> {
      await dwgSetConfig({ mode, odaPath: odaPath.trim() })
    },
  }
}

/**
 * An available converter "X 1.2" gives "In use: X 1.2." and a missing one "In use: none
 * (reason).", each followed by what odaStatusText says about the ODA converter.
 */
function statusText(availability: DwgAvailability | null): string {
  if (!availability) return ''
  const { available, version, reason } = availability
  return `In use: ${available ? version : `none (${reason})`}. ${odaStatusText(availability)}`
}
