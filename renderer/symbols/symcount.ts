/** SYMCOUNT: how often each symbol stands in the selection or a space, exported or placed as a schedule. */
import { MODEL } from '../../src/core/layouts/spaces.ts'
import type { Document, Entity } from '../../src/core/model/types.ts'
import { isSample, SCHEDULE_LAYER } from '../../src/core/symbols/samples.ts'
import { placeSchedule, textHeightOnPlan } from '../../src/core/symbols/schedule.ts'
import {
  countHiddenSymbols,
  countSymbols,
  type SymbolCount,
  spaceEntities,
  symcountCsv,
  symcountSheet,
} from '../../src/core/symbols/symbolCount.ts'
import { xlsxBytes } from '../../src/core/tables/xlsx.ts'
import type { App } from '../app/app.ts'
import { baseName, savePathIn } from '../app/fileNames.ts'
import { shownSpace } from '../app/layoutTabs.ts'
import { shownUnits } from '../app/units.ts'
import { api } from '../bridge.ts'
import { ABOVE_0, counted, el, modal, numberField, numberIn, toast } from '../dialogs/kit.ts'
import { pickPoint } from '../tools/pickPoint.ts'
import { hintScheduleScale } from '../tools/scaleHints.ts'

interface CountScope {
  entities: readonly Entity[]
  label: string
  /** Where the whole of a space is counted. */
  space?: string
}

/** What is counted: the selection, or else the space the user is in, both without the schedules placed there. */
function countScope(app: App): CountScope {
  const { vp, active } = app
  const withoutSamples = (list: readonly Entity[]) => list.filter((...each) => !isSample(...each))
  const chosen = withoutSamples(vp.doc.entities).filter(({ id }) => vp.selection.has(id))
  if (chosen.length) return { entities: chosen, label: counted(chosen.length, 'selected object') }
  const { tilemode, activeLayout = MODEL } = shownSpace(active)
  const space = tilemode === 1 || vp.mspace ? MODEL : activeLayout
  return {
    space,
    entities: withoutSamples(spaceEntities(active.doc, space)),
    label: space.toLowerCase() === 'model' ? 'Model space' : `Layout ${space}`,
  }
}

/** The external references whose symbols are left out. */
function referencesIn({ entities }: CountScope, { blocks }: Document): string[] {
  const names = entities.flatMap((e) =>
    e.type === 'INSERT' && blocks.get(e.block)?.xref ? e.block : [],
  )
  return [...new Set(names)]
}

export async function symcountDialog(app: App): Promise<void> {
  const { fileDoc, file, vp } = app
  const scope = countScope(app)
  const references = referencesIn(scope, fileDoc)
  const isPaper = vp.layout !== null && !vp.mspace
  const scale = isPaper ? 1 : app.symbolsPanel.drawingScale
  const usual = textHeightOnPlan(shownUnits(app), scale)
  let count: SymbolCount = { rows: [], total: 0 }

  const nested = el('input', { type: 'checkbox', onchange: () => recount() })
  const lines = el('tbody')
  const total = el('p')
  const recount = () => {
    const { entities } = scope
    count = countSymbols(fileDoc, { entities, nested: nested.checked })
    const hidden = countHiddenSymbols(fileDoc, entities, nested.checked)
    lines.replaceChildren(...countLines(count))
    const cut = count.cut ? '. Blocks that contain themselves are counted only in part.' : ''
    const unseen = hidden ? `, ${hidden} of them on hidden layers` : ''
    total.textContent = `Total: ${count.total} in ${counted(count.rows.length, 'symbol')}${unseen}${cut}`
  }
  recount()

  const save = async (extension: string, label: string, content: () => Uint8Array) => {
    if (!count.rows.length) {
      toast('Nothing to export: no symbols found.')
      return
    }
    const defaultPath = savePathIn(file.path, `${baseName(file.name)}-symbol-count.${extension}`)
    const filters = [{ name: label, extensions: [extension] }]
    try {
      await api.saveFile({ bytes: content(), defaultPath, filters })
    } catch (error) {
      toast(`Could not export: ${(error as Error).message}`)
    }
  }
  const workbook = () => {
    const date = new Date().toISOString().slice(0, 10)
    const title = `Symbol count - ${baseName(file.name)} - ${date}`
    return xlsxBytes([symcountSheet(count.rows, count.total, title)])
  }
  const csv = () => new TextEncoder().encode(symcountCsv(count.rows))
  const button = (text: string, onclick: () => void) =>
    el('button', { type: 'button', text, onclick })

  const height = numberField(
    {
      value: Number(usual.toPrecision(6)),
      title: 'Text height of the schedule placed in the drawing (drawing units)',
    },
    ABOVE_0,
  )
  const headings = ['Symbol', 'Count', 'Layers'].map((text) =>
    el('th', { text, class: text === 'Count' ? 'number' : null }),
  )
  const body = el(
    'div',
    { class: 'symbol-count' },
    el('p', { text: `Counting: ${scope.label}` }),
    references.length > 0 &&
      el('p', {
        text: `Not counted: the symbols in external references (${references.join(', ')})`,
      }),
    el(
      'label',
      { title: 'Also count the symbols inside other symbols' },
      nested,
      'Include nested blocks',
    ),
    el(
      'div',
      { class: 'listed' },
      el('table', null, el('thead', null, el('tr', null, headings)), lines),
    ),
    total,
    el(
      'div',
      { class: 'exports' },
      button('Excel (.xlsx)…', () => void save('xlsx', 'Excel workbook', workbook)),
      button('CSV…', () => void save('csv', 'CSV', csv)),
    ),
    el('label', null, 'Schedule text height ', height),
  )
  const wantsSchedule = await app.answerHere(
    modal('Symbol count', body, [
      { label: 'Place in drawing', value: true, primary: true },
      { label: 'Close', value: false },
    ]),
  )
  const typed = numberIn(height)
  if (wantsSchedule) pickCorner(app, count, typed > 0 ? typed : usual)
}

function countLines({ rows }: SymbolCount): HTMLElement[] {
  if (!rows.length) {
    return [el('tr', null, el('td', { colspan: 3, text: 'No symbols found.' }))]
  }
  return rows.map(({ name, count, layers }) =>
    el(
      'tr',
      null,
      el('td', { text: name }),
      el('td', { class: 'number', text: count }),
      el('td', { text: layers.join(', ') }),
    ),
  )
}

function pickCorner(app: App, { rows, total }: SymbolCount, textHeight: number): void {
  if (!rows.length) {
    toast('Nothing to place: no symbols found.')
    return
  }
  pickPoint(app, 'SYMCOUNT  Specify top-left corner of the schedule:', (at) => {
    placeSchedule(app.session, app.fileDoc, rows, total, at, textHeight)
    toast(
      `Symbol schedule placed (${counted(rows.length, 'symbol')}, layer ${SCHEDULE_LAYER}).`,
      2500,
    )
    // Not selected: the next layer chosen to draw on would take it from its own, and its samples would count.
    hintScheduleScale(app, textHeight)
  })
}
