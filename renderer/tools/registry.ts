/** Every tool of the window by its id, and the names that start them on the command line. */
import type { ToolId } from '../../src/core/toolPanel/commands.ts'
import type { AppHost, ToolContract } from '../app/host.ts'
import { markupTools } from '../markups/tools.ts'
import { blockTools } from './blocks/family.ts'
import { dimensionTools } from './dimension/family.ts'
import { gridTools } from './drafting.ts'
import { constructionLineTools } from './draw/constructionLines.ts'
import { curveTools } from './draw/curves.ts'
import { lineTools } from './draw/lines.ts'
import { shapeTools } from './draw/shapes.ts'
import { stationTools } from './draw/stations.ts'
import { textAndHatchTools } from './draw/textAndHatch.ts'
import { inquiryTools } from './inquiry.ts'
import { layoutTools } from './layouts.ts'
import { matchTools } from './matchProperties.ts'
import { measureTools } from './measure/measureGeom.ts'
import { alignTools } from './modify/align.ts'
import { modifyTools } from './modify/basic.ts'
import { breakTools } from './modify/breaking.ts'
import { cornerTools } from './modify/corners.ts'
import { drawOrderTools } from './modify/drawOrder.ts'
import { reshapingTools } from './modify/reshaping.ts'
import { mtextTools } from './mtext/mtextTool.ts'
import { selectTools } from './select.ts'
import type { ToolFamily } from './toolFamily.ts'
import { viewTools } from './view.ts'

/** A family of tools joins here, and nowhere else. */
const FAMILIES = [
  selectTools,
  matchTools,
  measureTools,
  viewTools,
  inquiryTools,
  gridTools,
  lineTools,
  curveTools,
  textAndHatchTools,
  mtextTools,
  modifyTools,
  shapeTools,
  constructionLineTools,
  cornerTools,
  stationTools,
  drawOrderTools,
  alignTools,
  breakTools,
  reshapingTools,
  dimensionTools,
  layoutTools,
  blockTools,
  markupTools,
] as const satisfies readonly ToolFamily[]

type Created<Family> = Family extends { create(host: AppHost): infer Tools } ? keyof Tools : never
type Tools = Record<Created<(typeof FAMILIES)[number]>, ToolContract>

/** Each button of the tool panel has its tool: the compiler sees to it. */
export function createTools(
  host: AppHost,
): Record<string, ToolContract> & Record<ToolId, ToolContract> {
  const tools: Tools = Object.assign({}, ...FAMILIES.map((family) => family.create(host)))
  return tools
}

/** The tools that can be typed, each with its names beside its own id, in lower case. */
export const TOOL_NAMES: Readonly<Record<string, readonly string[]>> = Object.assign(
  {},
  ...FAMILIES.map(({ names }) => names),
)
