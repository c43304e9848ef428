/** Which page F1 opens over a control or in a dialog. */
import {
  TOOL_BUTTONS,
  type ToolGroupKey,
  type ToolId,
} from '../../../src/core/toolPanel/commands.ts'
import type { BarSwitch } from '../../chrome/statusBar.ts'

/** The page on the tools of each group; for null, the one on the tool panel itself opens. */
const GROUP_PAGES: Readonly<Record<ToolGroupKey, string | null>> = {
  select: null,
  draw: 'draw-lines-shapes',
  modify: 'modify-objects',
  block: 'blocks',
  annotate: 'dimensions',
  inquiry: 'measure',
  markup: 'markup-review',
}

/** Tools that another page explains than the rest of their group. */
const TOOL_PAGES: Readonly<Partial<Record<ToolId, string>>> = {
  text: 'text-mtext',
  hatch: 'hatch',
  arrayrect: 'arrays',
  arraypolar: 'arrays',
  arraypath: 'arrays',
  attdef: 'attributes',
  eattedit: 'attributes',
}

/** The switches of the status bar. */
export const SWITCH_PAGES: Readonly<Record<BarSwitch, string>> = {
  snap: 'object-snaps',
  ortho: 'drafting-aids',
  polar: 'drafting-aids',
  otrack: 'drafting-aids',
  grid: 'drafting-aids',
  gridSnap: 'drafting-aids',
  lineweights: 'display-options',
  transparency: 'display-options',
}

/**
 * Both lists are optional, and a page may have either or both. An element is any CSS selector,
 * lists included, that `Element.closest` accepts; one that it can't parse matches nothing, because
 * `closest` in appHelp.ts turns the error into null. In a title the star counts only as the last
 * character: `dialogTopic` cuts it off and compares what is left with the beginning of the title.
 */
interface Places {
  /** Selectors of controls. */
  elements?: readonly string[]
  /** Dialogs by their titles; "*" stands for any end. */
  dialogs?: readonly string[]
}

/**
 * Keyed by page, with a heading after a slash where F1 should land further down:
 * 'open-and-units/units' opens `open-and-units` at `units`. Titles must equal those of the dialogs
 * to the letter, case and dashes included, or no page is found for them. An exact title goes
 * before a pattern, so 'Layer states' leads to `layer-states` although 'Layer *' under `layers`
 * fits it too, while a title such as 'Layer 0' has only the pattern. A page that is renamed needs
 * its new id here as well, since the build throws on a reference that leads nowhere.
 */
const PLACES: Readonly<Record<string, Places>> = {
  arrays: {
    dialogs: ['Rectangular array', 'Polar array', 'Path array'],
  },
  attributes: {
    dialogs: ['Attribute definition', 'Attributes — *', 'Edit attributes — *'],
  },
  'block-editor': {
    elements: ['save', 'base', 'close'].map((name) => `#beditbar button[data-bedit="${name}"]`),
    dialogs: ['Edit block definition', 'Block editor'],
  },
  blocks: { dialogs: ['Block definition', 'Insert'] },
  'command-line': { elements: ['#cmd', '#prompt'] },
  'compare-drawings': {
    elements: ['#compare-panel'],
    dialogs: ['Compare drawings', 'Compare failed'],
  },
  'customize-toolbars': { elements: ['#tools', '#qat', '#side'], dialogs: ['Customize tools'] },
  dimensions: {
    elements: ['#dimstyle'],
    dialogs: [
      'Multileader text',
      'Dimension Style Manager',
      'New dimension style*',
      'Modify dimension style*',
      'Dimension text override *',
    ],
  },
  'display-options': { elements: ['#theme-btn'] },
  'dwg-converter': { elements: ['#conv'], dialogs: ['Converter log'] },
  'export-svg-png': { dialogs: ['SVG *', 'PNG *', 'Export failed'] },
  'find-replace': { elements: ['#find-panel'] },
  hatch: {
    elements: ['.tgroup[data-extra="hatch"]'],
    dialogs: ['Load hatch patterns', 'Hatch patterns'],
  },
  'interface-tour/status-bar': { elements: ['#status'] },
  'layer-states': {
    dialogs: [
      'Layer states',
      'New layer state',
      'Layer state exists',
      'Rename layer state*',
      'Export layer state',
    ],
  },
  layers: { elements: ['.panel[data-sec="layers"]'], dialogs: ['New layer name', 'Layer *'] },
  'layouts-viewports': {
    elements: ['#spacebar', '#vpscale'],
    dialogs: [
      'LAYOUT',
      'Layout',
      'New layout',
      'Delete layout',
      'Viewport scale',
      'LAYOUT *',
      'Layouts',
      'Page setup — *',
      'Invalid layout name',
      'Invalid scale',
    ],
  },
  limitations: { dialogs: ['What this program can and cannot do'] },
  'markup-review': {
    elements: ['#mk-panel', '#markups'],
    dialogs: [
      'Markup comment',
      'Follow-up on markup *',
      'Import markups',
      'Reviewer name*',
      'Number of the next markup',
      'Renumber all markups *',
      'Could not save the list',
    ],
  },
  measure: { elements: ['#measure-panel'], dialogs: ['LIST'] },
  'named-views': { dialogs: ['New view', 'Named views: Model', 'Named views*', 'Rename view*'] },
  'navigate-zoom-pan': { elements: ['#zoombar'] },
  'object-snaps': { dialogs: ['Drafting Settings'] },
  'open-and-units/dwg-conversion-and-progress': {
    dialogs: ['Cannot open this file', 'Could not open the file'],
  },
  'open-and-units/messages-you-may-see': {
    dialogs: ['Incomplete DXF file', 'Opened with limitations'],
  },
  'open-and-units/units': { elements: ['#units'] },
  'plot-and-pdf': {
    dialogs: [
      'Drawing units',
      'Print',
      'Plot to PDF',
      'Publish to PDF',
      'Print *',
      'Plot *',
      'Nothing to publish',
      'Publish failed',
      'Invalid page size',
      'Pick window',
      'PDF *',
      'Printed *',
    ],
  },
  preferences: { dialogs: ['Preferences'] },
  'properties-panel': {
    elements: ['.panel[data-sec="props"]'],
    dialogs: ['Property Settings'],
  },
  'quick-select-purge': { dialogs: ['Purge', 'Quick Select'] },
  'save-and-formats': {
    dialogs: [
      'Save as DXF',
      'Overwrite the original file?',
      'Save as a new file',
      'Unsaved changes',
      'The drawing stays open',
      'Save failed',
    ],
  },
  'save-and-formats/save-as-dwg': {
    dialogs: [
      'Save as DWG',
      'Save as DWG (experimental)',
      'The DWG does not match your drawing',
      'Save as DWG is turned off',
      'Save as DWG needs a converter',
      'DWG saved*',
    ],
  },
  'symbol-count': { dialogs: ['Symbol count'] },
  symbols: { elements: ['#sym-panel', '#sym-palette', '#sym-combo'] },
  'tabs-and-sessions': {
    elements: ['#tabbar'],
    dialogs: [
      'Recover unsaved drawings',
      'Recent files',
      'Some files are not available',
      'File not available',
    ],
  },
  'text-mtext': { dialogs: ['Add text'] },
  'xrefs-images': { dialogs: ['External References', 'Files outside the drawing folder'] },
}

/**
 * One entry for each tool that has a page. The selector names the tool's button in the panel and
 * the one in the quick bar together, so F1 gives the same page over both. These buttons lie deeper
 * than `#tools` and `#qat`, and `contextOf` takes the deepest match; the page for the bars
 * themselves is therefore left for the gaps between buttons and for tools without an entry.
 */
const toolPages = TOOL_BUTTONS.flatMap(({ key, tools }) =>
  tools.flatMap(([id]) => {
    // The tool's own page goes first, which also holds in a group whose page is null. For `text`
    // this gives 'text-mtext', whatever its group has. With neither, the empty array below makes
    // `flatMap` drop the tool; the pair is wrapped in a second array because `flatMap` takes one
    // level away and would otherwise tear selector and page apart.
    const page = TOOL_PAGES[id] ?? GROUP_PAGES[key]
    const button = `#tools button[data-tool="${id}"], #qat button[data-cmd="${id}"]`
    return page ? [[button, page] as const] : []
  }),
)
/**
 * For `ortho` this gives '#status button[data-key="ortho"]' with 'drafting-aids'. The rest of the
 * bar belongs to `#status` in PLACES, which matches further out and so loses to a switch.
 */
const switchPages = Object.entries(SWITCH_PAGES).map(
  ([key, page]) => [`#status button[data-key="${key}"]`, page] as const,
)
/**
 * Turns the table round, from places by page to a page by place. The prefix must stay the same as
 * `DIALOG` in appHelp.ts: by it `contextOf` skips these keys, which are no selectors, and
 * `dialogTopic` finds them. 'New dimension style*' becomes 'dialog:New dimension style*' with the
 * page 'dimensions'.
 */
const otherPages = Object.entries(PLACES).flatMap(([page, { elements = [], dialogs = [] }]) =>
  [...elements, ...dialogs.map((title) => `dialog:${title}`)].map((key) => [key, page] as const),
)

/**
 * A key that comes twice keeps its last page without any message, so a place belongs under one
 * page only. Different selectors that hit the same element are another matter: there `contextOf`
 * keeps the one it meets first, since a later one has to lie deeper to replace it.
 */
export const CONTEXT: Readonly<Record<string, string>> = Object.fromEntries([
  ...toolPages,
  ...switchPages,
  ...otherPages,
])
