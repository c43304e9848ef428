/** A drawing that is opened: read with all that it refers to, and made ready to be shown. */
import type { OpenedFile } from '../../../src/api/contract.ts'
import { api } from '../../bridge.ts'
import { progressToast } from '../../dialogs/kit.ts'
import type { App } from '../app.ts'
import { loadChosen } from './chosen.ts'
import { roomBeside } from './memory.ts'
import { type LoadedDrawing, prepareView } from './reading.ts'
import { hasReferences, loadDrawingRefs, refNotes } from './references.ts'

/**
 * Reads a drawing and builds what showing it needs, with progress and a way to cancel. References count
 * from the folder of `home`.
 */
export async function prepareDrawing(app: App, file: OpenedFile, home: string | null) {
  const { name, bytes } = file
  const cancel = new AbortController()
  const { signal } = cancel
  const progress = progressToast('Reading…', () => cancel.abort())
  // The reader takes the bytes away.
  const size = bytes?.length
  const clock = conversionClock((text) => progress.text(text))
  let loaded: LoadedDrawing
  try {
    loaded = await loadChosen(api, file, {
      signal,
      willShow: true,
      room: roomBeside(app.tabs.map((tab) => tab.doc)),
      beforeLarge: () => app.autosave.keepCopies(),
      onProgress: (fraction) => progress.set(fraction),
      onStage: (stage) => (stage === 'convert' ? clock.start() : clock.stop()),
    })
  } finally {
    clock.stop()
  }
  loaded.notes.push(...(await loadReferences(app, loaded, name, home, cancel)))
  const building = progressToast('Preparing drawing…', () => cancel.abort())
  const prepared = await prepareView(loaded.doc, {
    signal,
    onProgress: (fraction) => building.set(fraction),
  })
  if (prepared.scene.cut) {
    loaded.notes.push(
      'Blocks that contain themselves, repeat more often than can be shown, or are clipped into too many pieces are drawn only in part.',
    )
  }
  return { loaded, size, prepared }
}

/** Loads what the drawing refers to and answers the notes on what is missing. */
async function loadReferences(
  app: App,
  loaded: LoadedDrawing,
  name: string,
  home: string | null,
  cancel: AbortController,
): Promise<string[]> {
  if (!hasReferences(loaded)) return []
  progressToast(`Opening ${name} …`, () => cancel.abort())
  const unloaded = await loadDrawingRefs(api, loaded.doc, home, {
    signal: cancel.signal,
    beside: [loaded.doc, ...app.tabs.map((tab) => tab.doc)],
  })
  const { missingXrefs, heldXrefs, excessXrefs, missingImages, heldImages } = unloaded
  const { silentFiles, missingInnerXrefs, cutXrefs, unreadableXrefs, deepXrefs, undrawnXrefs } =
    unloaded
  return refNotes({
    xrefs: missingXrefs,
    innerXrefs: missingInnerXrefs,
    heldXrefs,
    excessXrefs,
    cutXrefs,
    unreadableXrefs,
    silentFiles,
    deepXrefs,
    undrawnXrefs,
    images: missingImages,
    heldImages,
  })
}

/** Shows how long a conversion has been running: nobody knows how far it is. */
function conversionClock(show: (text: string) => void) {
  let ticking: ReturnType<typeof setInterval> | undefined
  const stop = () => {
    if (ticking === undefined) return
    clearInterval(ticking)
    ticking = undefined
    show('Reading…')
  }
  const start = () => {
    const began = performance.now()
    const tick = () => {
      const seconds = Math.round((performance.now() - began) / 1000)
      const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
      const patience = seconds >= 30 ? ' (large drawings can take a few minutes)' : ''
      show(`Converting DWG… ${time}${patience}`)
    }
    tick()
    ticking = setInterval(tick, 1000)
  }
  return { start, stop }
}
