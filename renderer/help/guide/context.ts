/** Which page F1 opens over a control or in a dialog. */
interface Places {
  /** Buttons of the tool panel. */
  tools?: string
  /** Switches of the status bar. */
  switches?: string
  /** Selectors of anything else. */
  elements?: readonly string[]
  /** Dialogs by their titles; "*" stands for any end. */
  dialogs?: readonly string[]
}

const PLACES: Readonly<Record<string, Places>> = {
  arrays: {
    tools: 'arrayrect arraypolar arraypath',
    dialogs: ['Rectangular array', 'Polar array', 'Path array'],
  },
  attributes: {
    tools: 'attdef eattedit',
    dialogs: ['Attribute definition', 'Attributes — *', 'Edit attributes — *'],
  },
  'block-editor': {
    elements: ['save', 'base', 'close'].map((name) => `#beditbar button[data-bedit="${name}"]`),
    dialogs: ['Edit block definition', 'Block editor'],
  },
  blocks: { tools: 'block insert', dialogs: ['Block definition', 'Insert'] },
  'command-line': { elements: ['#cmd', '#prompt'] },
  'compare-drawings': {
    elements: ['#compare-panel'],
    dialogs: ['Compare drawings', 'Compare failed'],
  },
  'customize-toolbars': { elements: ['#tools', '#qat', '#side'], dialogs: ['Customize tools'] },
  dimensions: {
    tools:
      'dimlinear dimaligned dimangular dimarc dimradius dimjogged dimdiameter dimcenter mleader dimcontinue dimbaseline',
    elements: ['#dimstyle'],
    dialogs: [
      'Multileader text',
      'Dimension Style Manager',
      'New dimension style*',
      'Modify dimension style*',
      'Dimension text override *',
    ],
  },
  'display-options': { switches: 'lineweights transparency', elements: ['#theme-btn'] },
  'drafting-aids': { switches: 'grid ortho polar otrack gridSnap' },
  'draw-lines-shapes': {
    tools: 'line pline rect polygon circle arc ellipse spline donut xline ray point divide',
  },
  'dwg-converter': { elements: ['#conv'], dialogs: ['Converter log'] },
  'export-svg-png': { dialogs: ['SVG *', 'PNG *', 'Export failed'] },
  'find-replace': { elements: ['#find-panel'] },
  hatch: {
    tools: 'hatch',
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
  measure: { tools: 'measure area', elements: ['#measure-panel'], dialogs: ['LIST'] },
  'modify-objects': {
    tools:
      'move copy rotate scale align mirror offset trim extend explode erase fillet chamfer break breakatpoint join pedit lengthen stretch',
  },
  'named-views': { dialogs: ['New view', 'Named views: Model', 'Named views*', 'Rename view*'] },
  'navigate-zoom-pan': { elements: ['#zoombar'] },
  'object-snaps': { switches: 'snap', dialogs: ['Drafting Settings'] },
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
  'text-mtext': { tools: 'text', dialogs: ['Add text'] },
  'xrefs-images': { dialogs: ['External References', 'Files outside the drawing folder'] },
}

function keysOf({ tools, switches, elements = [], dialogs = [] }: Places): readonly string[] {
  return [
    ...(tools?.split(' ') ?? []).map((name) => `#tools button[data-tool="${name}"]`),
    ...(switches?.split(' ') ?? []).map((name) => `#status button[data-key="${name}"]`),
    ...elements,
    ...dialogs.map((title) => `dialog:${title}`),
  ]
}

export const CONTEXT: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(PLACES).flatMap(([page, places]) => keysOf(places).map((key) => [key, page])),
)
