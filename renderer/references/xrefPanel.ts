/** The External References panel: the references of the drawing in front, and what can be done to each. */
import { listXrefs, type XrefRow } from '../../src/core/xref/records.ts'
import type { App } from '../app/app.ts'
import { type DocState, homePath } from '../app/docState.ts'
import { el, modal, tableHead, toast } from '../dialogs/kit.ts'
import { changeOf, dashRemark, remarksOn, standInRemark, unsavedRemark } from './remarks.ts'
import {
  browseReference,
  type ReferencingDrawing,
  reloadReference,
  unloadReference,
  type XrefAction,
  xrefStatusLabel,
} from './xrefActions.ts'

const ACTIONS: readonly (readonly [label: string, run: XrefAction])[] = [
  ['Reload', reloadReference],
  ['Unload', unloadReference],
  ['Browse…', browseReference],
]
const MOST_REMARKS = 50
const ALARMING = new Set(['Not found', 'Unreadable', 'Incomplete', 'Circular reference'])

export async function xrefPanel(app: App): Promise<void> {
  const panel = new XrefPanel(app, app.active)
  const wantsMore = await modal('External References', panel.body, [
    { label: 'Attach…', value: true },
    { label: 'Close', value: false, primary: true },
  ])
  if (wantsMore) app.setTool('xattach')
}

class XrefPanel {
  readonly body = el('div', { class: 'references' })
  private readonly app: App
  private readonly tab: DocState
  private readonly drawing: ReferencingDrawing
  private isBusy = false

  constructor(app: App, tab: DocState) {
    this.app = app
    this.tab = tab
    const { doc, places } = tab
    this.drawing = { doc, session: places.shown.session, path: homePath(tab), tabs: app.tabs }
    this.list()
  }

  private list(): void {
    const rows = listXrefs(this.drawing.doc)
    if (!rows.length) {
      this.body.replaceChildren(el('p', { text: 'This drawing has no external references.' }))
      return
    }
    const remarks = el(
      'ul',
      { class: 'remarks' },
      firstOf(rows.flatMap((row) => this.remarksOn(row))).map((text) => el('li', { text })),
    )
    const headings = ['Name', 'Status', 'Path', 'Inserts', '']
    const table = el(
      'table',
      null,
      tableHead(headings),
      el(
        'tbody',
        null,
        rows.map((row) => this.row(row)),
      ),
    )
    this.body.replaceChildren(el('div', { class: 'listed' }, table), remarks)
    void this.addChanges(rows, remarks)
  }

  private remarksOn(row: XrefRow): string[] {
    const { doc, path } = this.drawing
    const { xref } = row.block
    const dashes = xref.status === 'loaded' && dashRemark(xref, doc, row.scales)
    const unsaved = unsavedRemark(row, this.app.tabs)
    const others = [standInRemark(row, path), dashes, unsaved].filter((text) => !!text)
    return [...remarksOn(row, path), ...others.map((text) => `${row.name}: ${text}`)]
  }

  private async addChanges(rows: readonly XrefRow[], remarks: HTMLElement): Promise<void> {
    for (const row of rows) {
      const text = await changeOf(row, this.drawing.path)
      if (text) remarks.append(el('li', { text }))
    }
  }

  private row(row: XrefRow): HTMLElement {
    const { name, path, inserts, block } = row
    const status = xrefStatusLabel(row)
    return el(
      'tr',
      null,
      el('td', { text: name }),
      el('td', { class: ALARMING.has(status) ? 'alarming' : null, text: status }),
      el('td', { class: 'path', text: path, title: block.xref.resolved ?? '' }),
      el('td', { class: 'number', text: inserts }),
      el(
        'td',
        { class: 'choices' },
        ACTIONS.map(([label, run]) =>
          el('button', {
            type: 'button',
            text: label,
            'aria-label': `${label} ${name}`,
            onclick: () => void this.act(run, name, label),
          }),
        ),
      ),
    )
  }

  private async act(run: XrefAction, name: string, label: string): Promise<void> {
    if (this.isBusy) return
    this.isBusy = true
    this.body.setAttribute('aria-busy', 'true')
    const message = await run(this.drawing, name).catch((error: Error) => error.message)
    this.isBusy = false
    this.body.removeAttribute('aria-busy')
    if (message === null) return
    showAgain(this.app, this.tab)
    this.list()
    // The list is new, and the keyboard goes on where it was.
    this.body
      .querySelector<HTMLElement>(`[aria-label="${CSS.escape(`${label} ${name}`)}"]`)
      ?.focus()
    if (message) toast(message, 2000)
  }
}

/** Many drawings may lack the same one. */
function firstOf(remarks: readonly string[]): string[] {
  const distinct = [...new Set(remarks)]
  const rest = distinct.length - MOST_REMARKS
  return rest > 0 ? [...distinct.slice(0, MOST_REMARKS), `…and ${rest} more`] : distinct
}

/** After a change that is no step. Another drawing may have come to the front while a file was read. */
export function showAgain(app: App, tab: DocState): void {
  if (app.active === tab) {
    app.vp.refreshStructure()
    app.refreshPanels()
    return
  }
  tab.places.spaces.forgetModel()
  tab.places.shown.seen.scene = null
  tab.places.shown.seen.index = null
}
