/** The commands that bring a drawing to paper or into a picture. */
import { snapshotOf } from '../../src/core/model/snapshot.ts'
import { nextTask, runSliced } from '../../src/core/model/steps.ts'
import type { Document } from '../../src/core/model/types.ts'
import { buildSceneSteps, type Scene } from '../../src/core/scene/scene.ts'
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import { unitsOf } from '../app/units.ts'
import { message } from '../dialogs/kit.ts'
import { plotRemarks } from '../references/remarks.ts'
import { deliverWithWarnings } from './deliver.ts'
import { exportPngBytes, exportSvgBytes } from './exports.ts'
import { plotDialog } from './modelPlot.ts'
import { type Run, withPlotProgress } from './progress.ts'
import { publishDialog } from './publish.ts'

export function plotCommands(app: App): readonly Command[] {
  return [
    {
      id: 'print',
      label: 'Print…',
      names: ['print', 'plot'],
      keys: ['Ctrl+P'],
      run: () => plotDialog(app, 'print'),
    },
    { id: 'plot', label: 'Plot to PDF…', names: ['pdf'], run: () => plotDialog(app, 'pdf') },
    {
      id: 'publish',
      label: 'Publish to PDF…',
      names: ['publish'],
      hint: 'PUBLISH',
      run: () => publishDialog(app),
    },
    { id: 'exportsvg', label: 'Export SVG…', run: () => exportSvgFile(app) },
    { id: 'exportpng', label: 'Export PNG image…', run: () => exportPng(app) },
  ]
}

function exportSvgFile(app: App): Promise<void> {
  const units = unitsOf(app.active)
  return exportModel(app, 'svg', 'SVG image', (doc, scene, warnings, run) =>
    exportSvgBytes(doc, scene, { units, warnings, ...run }),
  )
}

function exportPng(app: App): Promise<void> {
  const { dark, lineweights } = app.vp.settings
  return exportModel(app, 'png', 'PNG image', (_doc, scene, _warnings, { signal }) =>
    exportPngBytes(scene, { dark, lineweights, signal }),
  )
}

const NOTHING_SHOWN =
  'The picture is empty: nothing is visible in model space. Layouts go into a file with Plot to PDF.'

/** Exports the model of the drawing in front, whatever space is shown; the user may draw on meanwhile. */
async function exportModel(
  app: App,
  extension: 'svg' | 'png',
  label: string,
  write: (doc: Document, scene: Scene, warnings: string[], run: Run) => Promise<Uint8Array>,
): Promise<void> {
  const { file, active } = app
  const { doc, isIntact } = snapshotOf(app.fileDoc)
  const references = plotRemarks([active])
  const warnings: string[] = []
  try {
    const bytes = await withPlotProgress('Exporting…', 'Export cancelled.', async (run) => {
      const scene = await runSliced(buildSceneSteps(doc), {
        signal: run.signal,
        onProgress: (share = 0) => run.onProgress(share / 2),
      })
      if (!scene.count) warnings.push(NOTHING_SHOWN)
      // Shows what was done before a longer piece of work.
      await nextTask()
      return write(doc, scene, warnings, {
        ...run,
        onProgress: (share) => run.onProgress((1 + share) / 2),
      })
    })
    if (!bytes) return
    if (!isIntact()) throw new Error('A layer was renamed during the export. Export again.')
    await deliverWithWarnings(
      () => app.saveBytes(bytes, extension, label, undefined, file),
      [...(await references), ...warnings],
      `${extension.toUpperCase()} exported with warnings`,
    )
  } catch (error) {
    await message('Export failed', (error as Error).message)
  }
}
