/** The guide: its pages lie beside this file, its tables say in which order they come and what they are about. */
import { buildGuide } from '../../../src/core/help/guide.ts'
import { CONTEXT } from './context.ts'
import { SECTIONS } from './sections.ts'
import { TARGETS } from './targets.ts'
import { TOURS } from './tours.ts'

export const guideOf = (pages: Readonly<Record<string, string>>) =>
  buildGuide({ pages, sections: SECTIONS, tours: TOURS, targets: TARGETS, context: CONTEXT })
