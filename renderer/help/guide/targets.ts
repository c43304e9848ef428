/** The controls that pages and tours can show. */
import { TOOL_BUTTONS } from '../../../src/core/toolPanel/commands.ts'
import { SWITCH_PAGES } from './context.ts'

/**
 * Without `trim`, the line break that opens the list would yield an empty first name.
 */
const words = (text: string) => text.trim().split(/\s+/)

const toolIds = TOOL_BUTTONS.flatMap(({ tools }) => tools.map(([id]) => id))

const ELEMENTS = words(`
  units cmd menubar qat prompt spacebar status conv tabbar z-fit theme-btn tools vpscale dimstyle
  mk-panel mk-crs compare-panel sym-panel sym-source sym-cat sym-search sym-combo sym-count layer-states
  layer-add layer-filter`)

/**
 * `named('el', ['cmd'], …)` gives { 'el:cmd': '#cmd' }.
 */
const named = (kind: string, names: readonly string[], selector: (name: string) => string) =>
  Object.fromEntries(names.map((name) => [`${kind}:${name}`, selector(name)]))

/**
 * Pages and tours name controls by these keys, and the build throws on a page that shows an
 * unknown one. The program looks first in SELECTORS of appHelp.ts, so selectors for the same id
 * should agree in both places.
 */
export const TARGETS: Readonly<Record<string, string>> = {
  ...named('tool', toolIds, (name) => `#tools button[data-tool="${name}"]`),
  ...named('status', Object.keys(SWITCH_PAGES), (name) => `#status button[data-key="${name}"]`),
  ...named('el', ELEMENTS, (name) => `#${name}`),
  'panel:tools': '#tools',
  'panel:side': '#side',
  'panel:layers': '.panel[data-sec="layers"]',
  'panel:props': '.panel[data-sec="props"]',
  'cmd:save': '#qat button[data-cmd="save"]',
}
