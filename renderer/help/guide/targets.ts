/** The controls that pages and tours can show. */
const words = (text: string) => text.trim().split(/\s+/)

const TOOLS = words(`
  line pline rect polygon circle arc ellipse spline donut xline ray point divide text hatch
  dimlinear dimaligned dimangular dimarc dimradius dimjogged dimdiameter dimcenter mleader dimcontinue
  dimbaseline move copy rotate scale align mirror offset trim extend explode erase fillet chamfer break
  breakatpoint join pedit lengthen stretch arrayrect arraypolar arraypath block insert attdef eattedit
  measure area`)

const SWITCHES = words('grid lineweights transparency snap ortho polar otrack gridSnap')

const ELEMENTS = words(`
  units cmd menubar qat prompt spacebar status conv tabbar z-fit theme-btn tools vpscale dimstyle
  mk-panel mk-crs compare-panel sym-panel sym-source sym-cat sym-search sym-combo sym-count layer-states
  layer-add layer-filter`)

const named = (kind: string, names: readonly string[], selector: (name: string) => string) =>
  Object.fromEntries(names.map((name) => [`${kind}:${name}`, selector(name)]))

export const TARGETS: Readonly<Record<string, string>> = {
  ...named('tool', TOOLS, (name) => `#tools button[data-tool="${name}"]`),
  ...named('tool', ['mkc', 'mkr', 'mkt'], (name) => `button[data-tool="${name}"]`),
  ...named('status', SWITCHES, (name) => `#status button[data-key="${name}"]`),
  ...named('el', ELEMENTS, (name) => `#${name}`),
  'panel:tools': '#tools',
  'panel:side': '#side',
  'panel:layers': '.panel[data-sec="layers"]',
  'panel:props': '.panel[data-sec="props"]',
  'cmd:save': '#qat button[data-cmd="save"]',
}
