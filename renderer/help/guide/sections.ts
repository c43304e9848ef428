/** The contents of the guide, in the order in which they show. */
import type { HelpSection } from '../../../src/core/help/helpData.ts'

/**
 * A topic is the id of a page, the same that links, tours' neighbours in context.ts and the
 * program itself use. Section ids are a separate set, so `drafting-aids` can be both a section and
 * a page in it. Two pages are also named in code: appHelp.ts takes `welcome` as the home page, or
 * the first topic if there is none, and opens `keyboard-shortcuts` from a command. Under another
 * id that command would only bring back what was shown last.
 */
export const SECTIONS: readonly HelpSection[] = [
  {
    id: 'blocks-and-symbols',
    title: 'Blocks and symbols',
    topics: ['blocks', 'block-editor', 'attributes', 'symbols', 'symbol-count'],
  },
  { id: 'review', title: 'Review', topics: ['compare-drawings', 'markup-review'] },
  {
    id: 'draw-and-annotate',
    title: 'Draw and annotate',
    topics: ['draw-lines-shapes', 'text-mtext', 'hatch', 'dimensions'],
  },
  {
    id: 'getting-started',
    title: 'Getting started',
    topics: [
      'interface-tour',
      'welcome',
      'open-and-units',
      'save-and-formats',
      'dwg-converter',
      'tabs-and-sessions',
      'preferences',
      'customize-toolbars',
      'command-line',
      'command-reference',
      'keyboard-shortcuts',
      'limitations',
    ],
  },
  {
    id: 'layers-and-properties',
    title: 'Layers and properties',
    topics: ['layers', 'layer-states', 'properties-panel', 'quick-select-purge'],
  },
  { id: 'inquiry', title: 'Inquiry', topics: ['measure', 'find-replace'] },
  { id: 'modify', title: 'Modify', topics: ['modify-objects', 'grips', 'arrays', 'clipboard'] },
  { id: 'drafting-aids', title: 'Drafting aids', topics: ['object-snaps', 'drafting-aids'] },
  { id: 'output', title: 'Output', topics: ['plot-and-pdf', 'export-svg-png'] },
  { id: 'about', title: 'About', topics: ['whats-new', 'troubleshooting'] },
  {
    id: 'view',
    title: 'View',
    topics: [
      'navigate-zoom-pan',
      'named-views',
      'display-options',
      'layouts-viewports',
      'xrefs-images',
    ],
  },
]
