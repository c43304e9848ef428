/** Brings what was plotted or exported to where the user wants it: into a file, or to the printer. */
import type { PdfResult } from '../../src/core/plot/pdf/options.ts'
import type { App } from '../app/app.ts'
import type { FileRecord } from '../app/docState.ts'
import { api } from '../bridge.ts'
import { message } from '../dialogs/kit.ts'
import { plotRemarks } from '../references/remarks.ts'
import { type Run, withPlotProgress } from './progress.ts'

export type PlotMode = 'pdf' | 'print'

const TEXTS = {
  pdf: {
    working: 'Plotting…',
    cancelled: 'Plot cancelled.',
    warned: 'PDF exported with warnings',
    failed: 'Export failed',
  },
  print: {
    working: 'Preparing print…',
    cancelled: 'Print cancelled.',
    warned: 'Printed with warnings',
    failed: 'Print failed',
  },
}

/** Runs an export and tells its warnings once something was delivered. */
export async function deliverWithWarnings(
  deliver: () => Promise<boolean>,
  warnings: readonly string[],
  title: string,
): Promise<void> {
  if ((await deliver()) && warnings.length) await message(title, warnings.join('\n'))
}

/** True when the PDF got there; false when a dialog was cancelled or printing failed. */
async function deliverPlot(
  app: App,
  mode: PlotMode,
  bytes: Uint8Array,
  fileName?: string,
  file?: FileRecord,
): Promise<boolean> {
  if (mode === 'pdf') return app.saveBytes(bytes, 'pdf', 'PDF document', fileName, file)
  const { ok, reason = 'The printer gave no reason.' } = (await api.print(bytes)) ?? { ok: true }
  if (!ok && !/cancel/i.test(reason)) await message(TEXTS.print.failed, reason)
  return ok
}

/** Plots and delivers. Whatever becomes of it, the user knows. */
export async function plotTo(
  app: App,
  mode: PlotMode,
  fileName: string,
  plot: (run: Run) => Promise<PdfResult>,
): Promise<void> {
  const { working, cancelled, warned, failed } = TEXTS[mode]
  // Another drawing may be in front when the plot is done.
  const { file, active } = app
  const references = plotRemarks([active])
  try {
    const result = await withPlotProgress(working, cancelled, plot)
    if (!result) return
    const { bytes, warnings } = result
    await deliverWithWarnings(
      () => deliverPlot(app, mode, bytes, fileName, file),
      [...(await references), ...warnings],
      warned,
    )
  } catch (error) {
    await message(failed, (error as Error).message)
  }
}
