/**
 * Every setting that the program keeps: its key, and how a stored value is read, whatever it has become.
 * Where nothing sound is stored, the reader gives the default.
 */
import { autosaveMinutesFrom } from '../autosave/interval.ts'
import { dwgSaveAllowed, dwgSaveVersionFrom } from '../dwg/saveRules.ts'
import { cleanPatterns } from '../geometry/hatch/keptPatterns.ts'
import { cleanRounds } from '../markups/rounds.ts'
import { restoreMaskFrom } from '../model/layerStates.ts'
import { cleanModes, DEFAULT_KINDS, POLAR_STEPS, parseAngles } from '../pick/snapModes.ts'
import { plotSettingsFrom } from '../plot/plotSettings.ts'
import { styleTablesFrom } from '../plot/styleTables/kept.ts'
import { cleanMajor, cleanSpacing, cleanStyle, GRID_DEFAULTS } from '../scene/draw/draftingGrid.ts'
import {
  collapsedFrom,
  floatLayoutFrom,
  modeFrom,
  opacityFrom,
  placementFrom,
  positionFrom,
} from '../toolPanel/placement.ts'
import { cleanLayout } from '../toolPanel/toolLayout.ts'
import { parseZoomFactor, ZOOMFACTOR_DEFAULT } from '../view/zoomFactor.ts'
import { SIDE_MODES, SIDE_W_DEFAULT, sideFoldedFrom } from './sidePanel.ts'
import {
  floatRectFrom,
  recentSymbolsFrom,
  SYM_DOCK_W,
  SYMBOL_DOCKS,
  symbolScaleFrom,
  symbolViewFrom,
} from './symbolsPanel.ts'
import { cleanUnitAnswers } from './unitAnswers.ts'

type Reader<Value> = (stored: unknown) => Value

/** What `clean` makes of a stored value, and the default where it makes nothing. */
const or =
  <Value>(usual: Value, clean: (stored: unknown) => Value | null | undefined): Reader<Value> =>
  (stored) =>
    clean(stored) ?? usual

const flag = (usual: boolean) =>
  or(usual, (stored) => (typeof stored === 'boolean' ? stored : null))

const oneOf = <const Value>(usual: Value, values: readonly Value[]) =>
  or<Value>(usual, (stored) => values.find((value) => value === stored))

const wholeNumber = (least: number, most: number) => (stored: unknown) =>
  Number.isInteger(stored) && Number(stored) >= least && Number(stored) <= most
    ? Number(stored)
    : null

export const DWG_MODES = ['auto', 'oda', 'libredwg'] as const

export const SETTINGS = {
  'autosave.minutes': autosaveMinutesFrom,
  'canvas.background': oneOf('dark', ['dark', 'light']),
  'canvas.transparency': flag(true),
  'draw.unitAnswers': cleanUnitAnswers,
  'dwg.allowSave': dwgSaveAllowed,
  'dwg.cacheMaxMB': or(2048, wholeNumber(0, 102_400)),
  'dwg.converter': oneOf('auto', DWG_MODES),
  'dwg.odaPath': or('', (stored) => (typeof stored === 'string' ? stored : null)),
  'dwg.saveVersion': dwgSaveVersionFrom,
  'grid.major': or(GRID_DEFAULTS.major, cleanMajor),
  'grid.on': flag(GRID_DEFAULTS.on),
  'grid.paperSpacing': or(GRID_DEFAULTS.paperSpacing, cleanSpacing),
  'grid.snap': flag(GRID_DEFAULTS.snap),
  'grid.spacing': or(GRID_DEFAULTS.spacing, cleanSpacing),
  'grid.style': or(GRID_DEFAULTS.style, cleanStyle),
  'hatch.patterns': cleanPatterns,
  'help.welcomeShown': flag(false),
  'layers.columns': flag(false),
  'layerstates.restoreMask': restoreMaskFrom,
  /** Null until a reviewer has given a name. */
  'markup.author': (stored: unknown) => (typeof stored === 'string' && stored.trim()) || null,
  'markup.round': cleanRounds,
  'measure.showLegs': flag(false),
  'osnap.modes': or(DEFAULT_KINDS, cleanModes),
  'osnap.on': flag(true),
  'otrack.on': flag(false),
  'plot.settings': plotSettingsFrom,
  'plot.styleTables': styleTablesFrom,
  'polar.extra': (stored: unknown) => (Array.isArray(stored) ? parseAngles(stored.join(',')) : []),
  'polar.step': oneOf<number>(45, POLAR_STEPS),
  'side.folded': sideFoldedFrom,
  /** Null in settings of earlier versions, which only have "side.shown". */
  'side.mode': oneOf(null, SIDE_MODES),
  'side.shown': flag(true),
  'side.width': or(SIDE_W_DEFAULT, (stored) => (Number.isFinite(stored) ? Number(stored) : null)),
  'startup.mode': oneOf('ask', ['ask', 'restore', 'new']),
  /** Null in settings of earlier versions, which may have the floating window in "symbols.view". */
  'symbols.dock': oneOf(null, SYMBOL_DOCKS),
  'symbols.dockFolded': flag(false),
  'symbols.dockWidth': or(SYM_DOCK_W, (stored) =>
    Number.isFinite(stored) ? Number(stored) : null,
  ),
  'symbols.drawingScale': symbolScaleFrom,
  'symbols.float': floatRectFrom,
  'symbols.recent': recentSymbolsFrom,
  'symbols.scale': symbolScaleFrom,
  'symbols.view': symbolViewFrom,
  theme: oneOf('light', ['light', 'dark']),
  'tools.collapsed': collapsedFrom,
  'tools.colours': flag(true),
  'tools.floatLayout': floatLayoutFrom,
  'tools.floatOpacity': opacityFrom,
  'tools.floatOpaqueHover': flag(true),
  'tools.floatPos': positionFrom,
  'tools.labels': flag(false),
  'tools.layout': cleanLayout,
  'tools.mode': modeFrom,
  'tools.placement': placementFrom,
  'tools.railPins': collapsedFrom,
  'view.zoomFactor': or(ZOOMFACTOR_DEFAULT, parseZoomFactor),
} satisfies Record<string, Reader<unknown>>

export type SettingKey = keyof typeof SETTINGS
export type SettingValue<Key extends SettingKey> = ReturnType<(typeof SETTINGS)[Key]>

export type ToolSetting = Extract<SettingKey, `tools.${string}`>
export const TOOL_SETTINGS = Object.keys(SETTINGS).filter((key): key is ToolSetting =>
  key.startsWith('tools.'),
)

/** Where the Symbols panel stands, and how it looks there. */
export const SYMBOL_PLACE_SETTINGS = [
  'symbols.float',
  'symbols.view',
  'symbols.dock',
  'symbols.dockWidth',
  'symbols.dockFolded',
] as const satisfies readonly SettingKey[]

/** The value that a setting has with this stored under its key. */
export function settingFrom<Key extends SettingKey>(key: Key, stored: unknown): SettingValue<Key> {
  return SETTINGS[key](stored) as SettingValue<Key>
}
