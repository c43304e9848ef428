/** LAYOUT objects: a sheet's page setup and its place among the tabs. */
import { NOWHERE } from '../../geometry/boxes.ts'
import { scaleParts, unturnedSides } from '../../model/layouts.ts'
import type { Layout } from '../../model/types.ts'
import type { Sheet } from './blocks.ts'
import type { Out } from './output.ts'
import { FIXED, hex } from './writing.ts'

/**
 * A bit of the plot flags, added to whatever flags the model's page setup has.
 */
const MODEL_FLAGS = 1024

type Page = Omit<Layout, 'entities'>

/**
 * Model is written even without a page setup and takes tab 0, so the first sheet gets tab 1.
 */
export function layoutObjects(o: Out, sheets: readonly Sheet[], model: Page | null = null): void {
  layoutObject(o, 'Model', 0, FIXED.modelLayout, FIXED.modelRecord, model)
  sheets.forEach(({ name, handle, record, layout }, i) => {
    // A layout without plot data is passed as null, so its limits and flags fall back to the
    // defaults too.
    layoutObject(o, name, i + 1, handle, record, layout?.plot ? layout : null)
  })
}

/**
 * Codes 1, 70, 76 and 330 come twice, and the 100 marker before them decides their meaning, so the
 * order of the groups must stay.
 */
function layoutObject(
  o: Out,
  name: string,
  tab: number,
  handle: number,
  record: number,
  layout: Page | null,
): void {
  const plot = layout?.plot
  const { l, b, r, t } = plot?.margins ?? { l: 7.5, b: 20, r: 7.5, t: 20 }
  const { x1, y1, x2, y2 } = plot?.window ?? { x1: 0, y1: 0, x2: 0, y2: 0 }
  // What the page setup lacks is written as it shows: each default alone could turn or scale the sheet.
  const [paperW, paperH] = plot ? unturnedSides(plot) : [420, 297]
  // The two parts are written singly and as a quotient: 1 and 50 also give 0.02 under code 147.
  const [scaleNum, scaleDen] = plot ? scaleParts(plot) : [1, 1]
  o.p(0, 'LAYOUT')
  o.p(5, hex(handle))
  o.p(330, hex(FIXED.layouts))
  o.p(100, 'AcDbPlotSettings')
  o.p(1, plot?.pageName ?? '')
  if (plot?.printer) o.p(2, plot.printer)
  // A3 is named only when the width is missing as well; a sheet with a width but no name gets an
  // empty one.
  o.p(4, plot?.paperName || (plot?.paperW ? '' : 'A3'))
  o.p(6, plot?.viewName ?? '')
  o.pairs([
    [40, l],
    [41, b],
    [42, r],
    [43, t],
    [44, paperW],
    [45, paperH],
    [46, plot?.origin.x ?? 0],
    [47, plot?.origin.y ?? 0],
    [48, x1],
    [49, y1],
    [140, x2],
    [141, y2],
    [142, scaleNum],
    [143, scaleDen],
    [70, (plot?.flags ?? 0) | (tab === 0 ? MODEL_FLAGS : 0)],
    [72, plot?.units ?? 1],
    [73, plot?.rotation ?? 0],
    [74, plot?.plotType ?? 5],
    [7, plot?.styleSheet ?? ''],
    [75, plot?.stdScale ?? 16],
    [76, 0],
    [77, 2],
    [78, 300],
    [147, scaleNum / scaleDen],
    [148, plot?.imageOrigin?.x ?? 0],
    [149, plot?.imageOrigin?.y ?? 0],
    [100, 'AcDbLayout'],
    [1, name],
    [70, layout?.layoutFlags ?? 1],
    [71, tab],
  ])
  const { limMin, limMax } = layout ?? { limMin: { x: 0, y: 0 }, limMax: { x: 420, y: 297 } }
  o.pt(10, limMin.x, limMin.y, 0, false)
  o.pt(11, limMax.x, limMax.y, 0, false)
  o.pt(12, 0, 0)
  o.pt(14, NOWHERE, NOWHERE, NOWHERE)
  o.pt(15, -NOWHERE, -NOWHERE, -NOWHERE)
  o.p(146, 0)
  o.pt(13, 0, 0)
  o.pt(16, 1, 0)
  o.pt(17, 0, 1)
  o.p(76, 1)
  // This 330 leads to the block record with the sheet's entities; the one near the top names the
  // owner.
  o.p(330, hex(record))
}
