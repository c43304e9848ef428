/**
 * COMPARE: what changed between a drawing and its revision. The work goes on in slices while the window stays
 * in use, and its result opens as a drawing of its own.
 */
import { transformFromPoints } from '../../src/core/compare/alignment/alignment.ts'
import { type CompareOptions, compareSteps } from '../../src/core/compare/compare.ts'
import { buildCompareSteps } from '../../src/core/compare/drawing/compareDrawing.ts'
import { defaultTolerance } from '../../src/core/compare/features.ts'
import { MAX_PIECES } from '../../src/core/compare/pieces.ts'
import { CodedError, codeOf } from '../../src/core/model/errors.ts'
import { snapshotOf } from '../../src/core/model/snapshot.ts'
import { nextTask, runSliced } from '../../src/core/model/steps.ts'
import type { Document } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import type { DocState } from '../app/docState.ts'
import { roomBeside } from '../app/opening/memory.ts'
import { prepareView } from '../app/opening/reading.ts'
import { message, progressToast, toast, toastAfter } from '../dialogs/kit.ts'
import { chooseDrawings } from './chooseDrawings.ts'
import { applyShowProps } from './comparePanel.ts'
import { type Alignment, type CompareState, compares } from './compareState.ts'
import { otherReferencesText } from './panelTexts.ts'
import { type PickedPoints, pickPoints } from './pickPoints.ts'
import { differingReferences } from './references.ts'
import { namesApart } from './sourceNames.ts'

const CANCELLED = 'Compare was cancelled.'
/** What an object takes while it is compared, and on the drawing of the result. */
const BYTES_PER_PIECE = 1000

/**
 * Errors from choosing or picking, such as the one `pickPoints` throws for an open block editor,
 * end in this message. `showComparison` reports its own failures and returns null.
 */
export function compareCommand(app: App): Promise<void> {
  return runCompare(app).catch(async (error: Error) => {
    await message('Compare failed', error.message)
  })
}

async function runCompare(app: App): Promise<void> {
  // Asked before the dialog, so that nobody chooses drawings in vain. `showComparison` asks again,
  // because another compare may have started while the dialog or the picking was open.
  if (isRefused()) return
  const pick = await chooseDrawings(app)
  if (!pick) return
  const { a, b, align, tol, clusterGap, ignoreLayers, units } = pick
  const points = align === 'pick' ? await pickPoints(app, a, b) : null
  if (align === 'pick' && !points) {
    toast('Compare cancelled.', 2000)
    return
  }
  const extra = { clusterGap, ...(ignoreLayers.length ? { ignoreLayers } : {}) }
  const [nameA, nameB] = namesApart([a, b])
  // The path of the tab goes before that of the source; after picking, both sources have a tab.
  const shown = await showComparison(app, a.doc, b.doc, nameA, nameB, {
    align,
    pathA: a.tab?.file.path ?? a.file.path,
    pathB: b.tab?.file.path ?? b.file.path,
    opts: compareOptions(align, tol, points, extra),
  })
  // The units from the dialog are taken on only when the result has none of its own.
  if (shown && !shown.doc.units) shown.assumedUnits = units
}

function isRefused(): boolean {
  if (compares.running) toast('A compare is already running.')
  return compares.running !== null
}

/**
 * Only 'auto' hands on `align`, and only picked points give a `transform`. With 'none' neither is
 * set. Keys in `extra` win over `tol`.
 */
function compareOptions(
  align: Alignment,
  tol: number,
  points: PickedPoints | null,
  extra: CompareOptions = {},
): CompareOptions {
  const options = { tol, ...extra }
  if (align === 'auto') return { ...options, align }
  if (!points) return options
  const { a1, a2, b1, b2 } = points
  return { ...options, transform: transformFromPoints(a1, a2, b1, b2) }
}

interface ComparisonOptions {
  align?: Alignment
  pathA?: string | null
  pathB?: string | null
  opts?: CompareOptions
}

/** Compares two drawings and shows the result; null when that was cancelled or failed. */
async function showComparison(
  app: App,
  a: Document,
  b: Document,
  nameA: string,
  nameB: string,
  {
    align = 'auto',
    pathA = null,
    pathB = null,
    opts = compareOptions('auto', defaultTolerance(b.units), null),
  }: ComparisonOptions = {},
): Promise<DocState | null> {
  if (isRefused()) return null
  // Nothing is awaited between the check and this line, so two calls can't both get past it. It
  // holds the originals, not the snapshots, because `compareUses` finds a drawing by identity.
  compares.running = [a, b]
  const cancel = new AbortController()
  const progress = progressToast('Comparing…', () => cancel.abort())
  const endProgress = progress.stay()
  try {
    // Lets the progress toast appear before the first slice of work.
    await painted()
    // A and B are often open in tabs as well; the set makes each drawing count once when the room
    // is reckoned.
    const drawings = [...new Set([...app.tabs.map(({ doc }) => doc), a, b])]
    const { signal } = cancel
    // Maps the progress of one step, 0 to 1, onto its share of the whole bar: half of the step
    // from 0.8 to 0.9 sets 0.85. An undefined `done` leaves the bar as it is.
    const slices = (from: number, to: number) => ({
      signal,
      cancelMessage: CANCELLED,
      onProgress: (done?: number) => {
        if (done !== undefined) progress.set(from + (to - from) * done)
      },
    })
    // Both may be edited while they are compared.
    const [before, after] = [snapshotOf(a), snapshotOf(b)]
    // Room for 50,000,000 bytes allows 50,000 pieces, unless MAX_PIECES is lower. A `maxPieces` in
    // `opts` would override this.
    const maxPieces = Math.min(roomBeside(drawings) / BYTES_PER_PIECE, MAX_PIECES)
    const comparing = compareSteps(before.doc, after.doc, { maxPieces, ...opts })
    const r = await runSliced(comparing, slices(0, 0.8))
    const otherReferences = await differingReferences(
      r.references,
      { doc: before.doc, path: pathA },
      { doc: after.doc, path: pathB },
    )
    // Year, month and day by UTC, not by local time.
    const date = new Date().toISOString().slice(0, 10)
    const building = buildCompareSteps(before.doc, after.doc, r, { nameA, nameB, date })
    const doc = await runSliced(building, slices(0.8, 0.9))
    // Asked only after both steps that read the snapshots, so that a change during either of them
    // discards the result instead of showing it.
    if (!before.isIntact() || !after.isIntact()) {
      throw new CodedError('Layers were renamed meanwhile. Please compare again.', 'CHANGED')
    }
    const state: CompareState = {
      r,
      a: before.doc,
      b: after.doc,
      nameA,
      nameB,
      pathA,
      otherReferences,
      align,
      view: 'differences',
      showProps: compares.showProps,
      clusterProps: opts.clusterProps ?? false,
      legend: true,
    }
    // Before the picture is made, which then need not be made twice.
    applyShowProps(doc, state)
    const prepared = await prepareView(doc, slices(0.9, 1))
    // When a later step throws, the catch calls this a second time, so it has to bear that.
    endProgress()
    const file = { path: null, name: `Compare ${nameA} vs ${nameB}`, format: 'dxf' } as const
    await app.documents.turnOf(file.name)
    const tab = app.installDoc(doc, file, { prepared })
    tab.compare = state
    app.comparePanel.sync()
    const counts = [
      `${r.added.length} added`,
      `${r.removed.length} removed`,
      `${r.changedGeometry.length} changed`,
      `${r.changedProps.length} property-only (pieces)`,
    ]
    // The names of differing references make the text longer, so it then stays for 8 seconds
    // instead of 3.
    const others = otherReferences.length ? `. ${otherReferencesText(otherReferences)}` : ''
    toastAfter(counts.join(', ') + others, others ? 8000 : 3000)
    return tab
  } catch (error) {
    endProgress()
    if (codeOf(error) === 'CANCELLED') toast('Compare cancelled.', 2500)
    else toast(`Compare failed: ${(error as Error).message}`, 8000)
    return null
  } finally {
    // Runs after success, failure and cancelling alike; without it `isRefused` would turn down
    // every later compare.
    compares.running = null
  }
}

/** Once what was shown is on screen. A window that isn't shown has no frames. */
async function painted(): Promise<void> {
  if (!document.hidden) await new Promise(requestAnimationFrame)
  // Frame callbacks run just before the browser paints, so the work waits for the task after that.
  await nextTask()
}
