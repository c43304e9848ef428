/** The dialog of COMPARE: which drawings, how they lie on one another, and what counts as a change. */
import { defaultClusterGap } from '../../src/core/compare/clusters.ts'
import { defaultTolerance, usualTolerance } from '../../src/core/compare/features.ts'
import { mmPerUnit } from '../../src/core/model/document.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import type { Document } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import type { DocState, FileRecord } from '../app/docState.ts'
import { extOf, OPEN_FILTERS, savePathIn } from '../app/fileNames.ts'
import { loadChosen } from '../app/opening/chosen.ts'
import { roomBeside } from '../app/opening/memory.ts'
import { ensureUnits } from '../app/units.ts'
import { api } from '../bridge.ts'
import {
  ABOVE_0,
  el,
  message,
  modal,
  numberField,
  numberIn,
  orCancel,
  progressToast,
  select,
  toast,
} from '../dialogs/kit.ts'
import type { Alignment } from './compareState.ts'
import { namesApart } from './sourceNames.ts'

/** A drawing to compare: an open one, or one read from a file for it. */
export interface CompareSource {
  label: string
  /** All of it, whatever its tab shows. */
  doc: Document
  tab?: DocState
  file: FileRecord
  assumedUnits?: number
}

export interface ComparePick {
  a: CompareSource
  b: CompareSource
  /** Of B; lengths are in its drawing units. */
  units: number
  align: Alignment
  tol: number
  clusterGap: number
  ignoreLayers: string[]
}

const ALIGNMENTS: readonly (readonly [Alignment, string])[] = [
  ['none', 'None (compare where they are)'],
  ['auto', 'Automatic'],
  ['pick', 'Pick points (base point, optional second point)'],
]

const UNIT_LABELS: Readonly<Record<number, string>> = { 1: 'in', 2: 'ft', 4: 'mm', 5: 'cm', 6: 'm' }

/** Null when the dialog was dismissed or its choice refused. */
export async function chooseDrawings(app: App): Promise<ComparePick | null> {
  const form = new CompareForm(app)
  const accepted = await modal('Compare drawings', form.body, orCancel('Compare'))
  const { a, b } = form
  if (!accepted || !a || !b) return null
  if (a === b) {
    toast('Choose two different drawings.')
    return null
  }
  const units = await ensureUnits(b.tab ?? b)
  if (units === null) return null
  return {
    a,
    b,
    units,
    align: form.alignment,
    tol: form.tolerance.valueFor(units),
    clusterGap: form.gap.valueFor(units),
    ignoreLayers: form.ignoredLayers,
  }
}

/** A length that follows the units of B until the user types one. */
class LengthField {
  readonly input: HTMLInputElement
  private isTyped = false
  private readonly usual: (units: number) => number

  constructor(id: string, usual: (units: number) => number) {
    this.usual = usual
    const oninput = () => {
      this.isTyped = true
    }
    this.input = numberField({ id, oninput }, ABOVE_0)
  }

  /** Returns the usual length, also where another one was typed. */
  follow(units: number): number {
    const usual = this.usual(units)
    if (!this.isTyped) this.input.value = String(Number(usual.toPrecision(6)))
    return usual
  }

  valueFor(units: number): number {
    const typed = numberIn(this.input)
    return this.isTyped && typed > 0 ? typed : this.usual(units)
  }
}

class CompareForm {
  readonly tolerance = new LengthField('cmp-tol', (units) =>
    this.b ? usualTolerance(this.b.doc, units) : defaultTolerance(units),
  )
  readonly gap = new LengthField('cmp-gap', defaultClusterGap)
  readonly body: HTMLElement
  alignment: Alignment = 'auto'
  private readonly app: App
  private readonly sources: CompareSource[]
  private readonly listA = el('select', { id: 'cmp-a' })
  private readonly listB = el('select', { id: 'cmp-b', onchange: () => this.followB() })
  private readonly hint = el('span', { class: 'note' })
  private readonly layers = el('select', {
    id: 'cmp-ignore',
    multiple: true,
    size: 5,
    title:
      'Layers of B left out of the compare (Ctrl+click to choose several), e.g. a revision table',
  })

  constructor(app: App) {
    this.app = app
    this.sources = app.tabs
      .filter((tab) => !tab.compare)
      .map((tab) => ({ label: tab.file.name, doc: tab.doc, tab, file: tab.file }))
    this.offer()
    const inFront = this.sources.findIndex(({ tab }) => tab === app.active)
    const later = Math.max(0, inFront)
    this.listB.selectedIndex = later
    this.listA.selectedIndex = later ? later - 1 : Math.min(1, this.sources.length - 1)
    const align = select(ALIGNMENTS, this.alignment, (value) => {
      this.alignment = value as Alignment
    })
    align.id = 'cmp-align'
    const gapHint = 'drawing units (1.5 m): changes closer than this form one group'
    this.body = el(
      'div',
      { class: 'compare-form' },
      row('Original (A) — shown red where removed', this.listA, this.fileButton(this.listA)),
      row('Revised (B) — shown green where added', this.listB, this.fileButton(this.listB)),
      row('Align A to B', align),
      row('Tolerance', this.tolerance.input, this.hint),
      row('Group distance', this.gap.input, el('span', { class: 'note', text: gapHint })),
      row('Ignore layers…', this.layers),
      el('p', {
        class: 'note',
        text: 'Changed objects are amber, unchanged grey; each group of changes is framed by a dotted rectangle.',
      }),
    )
    this.followB()
  }

  get a(): CompareSource | undefined {
    return this.sources[this.listA.selectedIndex]
  }

  get b(): CompareSource | undefined {
    return this.sources[this.listB.selectedIndex]
  }

  get ignoredLayers(): string[] {
    return Array.from(this.layers.selectedOptions, ({ value }) => value)
  }

  /** Adds what is new to both lists. Drawings offered before may now need their folders. */
  private offer(): void {
    namesApart(this.sources).forEach((text, i) => {
      for (const list of [this.listA, this.listB]) {
        const option = list.options[i] ?? list.appendChild(el('option'))
        option.text = text
      }
    })
  }

  private followB(): void {
    const { b } = this
    const units = b?.doc.units ?? 0
    const label = UNIT_LABELS[units]
    const tolerance = this.tolerance.follow(units)
    const millimetres = Number((tolerance * mmPerUnit(units)).toPrecision(3))
    this.hint.textContent = `drawing units (${millimetres} mm${label ? `; units: ${label}` : ''})`
    this.gap.follow(units)
    const chosen = new Set(this.ignoredLayers)
    const names = [...(b?.doc.layers.keys() ?? [])].sort((x, y) => x.localeCompare(y))
    this.layers.replaceChildren(...names.map((name) => el('option', { value: name, text: name })))
    for (const option of this.layers.options) option.selected = chosen.has(option.value)
  }

  private fileButton(list: HTMLSelectElement): HTMLElement {
    const button = el('button', {
      type: 'button',
      text: 'File…',
      title: 'Compare with a drawing file',
      onclick: async () => {
        button.disabled = true
        const source = await readSource(this.app)
        button.disabled = false
        // Disabled, it lost the focus.
        button.focus()
        if (!source) return
        this.sources.push(source)
        this.offer()
        list.selectedIndex = this.sources.length - 1
        if (list === this.listB) this.followB()
      },
    })
    return button
  }
}

const row = (label: string, control: HTMLElement, beside?: HTMLElement) =>
  el(
    'div',
    { class: 'row' },
    el('label', { for: control.id, text: label }),
    el('div', null, control, beside),
  )

/** Lets the user choose a drawing file and reads it; null when there is none. */
async function readSource(app: App): Promise<CompareSource | null> {
  const cancel = new AbortController()
  try {
    const defaultPath = savePathIn(app.file.path, '') || null
    const [file] = await api.openFiles({ multiple: false, filters: OPEN_FILTERS, defaultPath })
    if (!file) return null
    const { name, path } = file
    const progress = progressToast('Reading…', () => cancel.abort())
    try {
      const { doc } = await loadChosen(api, file, {
        signal: cancel.signal,
        room: roomBeside(app.tabs.map((tab) => tab.doc)),
        onProgress: (fraction) => progress.set(fraction),
      })
      const format = extOf(name) === 'dwg' ? 'dwg' : 'dxf'
      return { label: name, doc, file: { path, name, format } }
    } catch (error) {
      if (codeOf(error) !== 'CANCELLED') {
        await message('Cannot open this file', (error as Error).message)
      }
      return null
    } finally {
      progress.close()
    }
  } catch (error) {
    toast(`Could not open: ${(error as Error).message}`)
    return null
  }
}
