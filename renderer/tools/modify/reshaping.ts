/** The modify tools that reshape or repeat objects, each in a module of its own. */
import type { ToolFamily } from '../toolFamily.ts'
import { ArrayPathTool, ArrayPolarTool, ArrayRectTool } from './arrays.ts'
import { LengthenTool } from './lengthen.ts'
import { PeditTool } from './pedit.ts'
import { StretchTool } from './stretch.ts'

export const reshapingTools = {
  create: (host) => ({
    pedit: new PeditTool(host),
    lengthen: new LengthenTool(host),
    stretch: new StretchTool(host),
    arrayrect: new ArrayRectTool(host),
    arraypolar: new ArrayPolarTool(host),
    arraypath: new ArrayPathTool(host),
  }),
  names: {
    pedit: ['pe'],
    lengthen: ['len'],
    stretch: ['str'],
    arrayrect: ['ar'],
    arraypolar: [],
    arraypath: [],
  },
} satisfies ToolFamily
