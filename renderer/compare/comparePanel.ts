/**
 * The panel over the result of a compare: how the drawings were aligned, what was counted, and the clusters of
 * changes to go through one by one. It never compares again.
 */
import {
  compareChangeCsv,
  compareChangeFileName,
  compareChangeRows,
  compareChangeTsv,
} from '../../src/core/compare/changeList.ts'
import { clusterResultSteps } from '../../src/core/compare/clusters.ts'
import { isMark, markEntities, rebuildMarks } from '../../src/core/compare/drawing/marks.ts'
import {
  COMPARE_LAYERS,
  type CompareView,
  type Status,
  setCompareView,
} from '../../src/core/compare/drawing/statusLayers.ts'
import { type ChangedPair, defaultTolerance } from '../../src/core/compare/features.ts'
import type { Cluster } from '../../src/core/compare/result.ts'
import { givesScale } from '../../src/core/geometry/boxes.ts'
import type { ChangeInfo } from '../../src/core/model/session.ts'
import { runSliced } from '../../src/core/model/steps.ts'
import type { Box, Document } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import type { DocState } from '../app/docState.ts'
import { savePathIn } from '../app/fileNames.ts'
import { api } from '../bridge.ts'
import { el, type StagePanel, select, stagePanel, toast } from '../dialogs/kit.ts'
import { type CompareState, compares } from './compareState.ts'
import {
  clusterText,
  layoutsText,
  offsetText,
  otherReferencesText,
  positionText,
  realignedLines,
  referencesText,
  unitsText,
} from './panelTexts.ts'
import { showModel } from './pickPoints.ts'

const CLUSTER_PAGE = 200
const REGROUP = 'Group changes'

const VIEWS: readonly (readonly [CompareView, string])[] = [
  ['differences', 'Differences'],
  ['overlay', 'Overlay'],
  ['a', 'A only'],
  ['b', 'B only'],
]

/** Shows or hides what the state says; whoever shows the drawing rebuilds its scene. */
export function applyShowProps(
  doc: Document,
  { showProps, legend }: Pick<CompareState, 'showProps' | 'legend'>,
): void {
  const show = (status: Status, visible: boolean) => {
    const layer = doc.layers.get(COMPARE_LAYERS[status].name)
    if (layer) layer.visible = visible
  }
  show('props', showProps)
  show('legend', legend)
}

export class ComparePanel {
  private readonly app: App
  private readonly panel: StagePanel
  private state: CompareState | null = null
  private current: number | null = null
  private listed = 0
  private readonly alignment = el('div', { class: 'alignment' })
  private readonly counts = el('div', { class: 'counts', role: 'status' })
  private readonly position = el('span', { class: 'position' })
  private readonly list = el('div', {
    class: 'clusters',
    role: 'listbox',
    'aria-label': 'Change clusters',
    tabindex: 0,
  })
  private readonly showProps = this.option('cmp-showprops', (state, isOn) => {
    state.showProps = isOn
    compares.showProps = isOn
    this.showLayers(state)
  })
  private readonly legend = this.option('cmp-legend', (state, isOn) => {
    state.legend = isOn
    this.showLayers(state)
  })
  private readonly listProps = this.option('cmp-listprops', (state, isOn) =>
    this.recluster(state, isOn),
  )
  private readonly view: HTMLSelectElement

  constructor(app: App) {
    this.app = app
    this.view = select(VIEWS, 'differences', (value) => this.changeView(value as CompareView))
    this.view.id = 'cmp-view'
    this.view.title = 'What the compare drawing shows'
    const button = (id: string, text: string, title: string, onclick: () => unknown) =>
      el('button', { id, type: 'button', text, title, onclick })
    const tick = (box: HTMLElement, text: string, title: string) =>
      el('label', { title }, box, text)
    this.panel = stagePanel(
      { id: 'compare-panel', label: 'Compare', title: 'Compare', closeTitle: 'Hide panel' },
      [
        this.alignment,
        this.counts,
        tick(
          this.showProps,
          'Show property-only changes',
          'Draw objects that differ only in colour, linetype, lineweight or layer (faint dashed grey, layer COMPARE-PROPS)',
        ),
        tick(
          this.legend,
          'Legend on sheet',
          'Draw the legend (line samples, file names, date) below the drawing, so it is on the plot (layer COMPARE-LEGEND)',
        ),
        tick(
          this.listProps,
          'Include property-only changes in the list',
          'Also group the property-only changes into the cluster list',
        ),
        el(
          'div',
          { class: 'actions' },
          el('label', null, 'View ', this.view),
          button(
            'cmp-plot',
            'Plot to PDF…',
            'Plot or publish this compare drawing (the Plot dialog)',
            () => app.commands.run('plot'),
          ),
        ),
        el(
          'div',
          { class: 'actions' },
          button(
            'cmp-copy',
            'Copy list',
            'Copy the change list (group, change, layer, object type, X, Y, details) as tab-separated text',
            () => this.copyList(),
          ),
          button(
            'cmp-csv',
            'Export CSV…',
            'Save the change list as <A>-vs-<B>-changes.csv beside A',
            () => this.exportCsv(),
          ),
        ),
        el(
          'div',
          { class: 'actions' },
          button('cmp-prev', '◀ Previous', 'Zoom to the previous change', () => this.step(-1)),
          button('cmp-next', 'Next ▶', 'Zoom to the next change', () => this.step(1)),
          this.position,
        ),
        this.list,
      ],
    )
    const close = this.panel.element.querySelector('header button')
    if (close) close.id = 'cmp-close'
    this.list.addEventListener('click', ({ target }) => this.clicked(target as HTMLElement))
    this.list.addEventListener('keydown', (event) => this.key(event))
    app.vp.on('doc', () => this.sync())
    app.vp.on('change', (change) => this.followUndo(change))
  }

  private option(id: string, changed: (state: CompareState, isOn: boolean) => void) {
    const box = el('input', {
      id,
      type: 'checkbox',
      onchange: () => {
        if (this.state) changed(this.state, box.checked)
      },
    })
    return box
  }

  /** Follows the drawing in front. A result that comes back is as it was left. */
  sync(): void {
    const { active, tabs } = this.app.documents
    const state = active?.compare
    // A result takes much memory, and goes with its tab.
    if (!tabs.some(({ compare }) => compare === this.state)) this.state = null
    if (!state) {
      this.panel.hide()
      return
    }
    this.panel.show()
    if (state === this.state) return
    this.state = state
    this.alignment.replaceChildren(
      ...[offsetText(state), ...realignedLines(state.r)].map((text) => el('p', { text })),
    )
    this.view.value = state.view
    this.showProps.checked = state.showProps
    this.legend.checked = state.legend
    this.listProps.checked = state.clusterProps
    this.counts.replaceChildren(...countLines(state))
    this.relist()
  }

  private relist(): void {
    this.current = null
    this.listed = 0
    this.list.replaceChildren()
    this.more()
    this.showPosition()
  }

  /** Lists the next page of clusters. */
  private more(): void {
    const clusters = this.state?.r.clusters ?? []
    this.list.querySelector('.more')?.remove()
    const until = Math.min(this.listed + CLUSTER_PAGE, clusters.length)
    const rows = clusters
      .slice(this.listed, until)
      .map((cluster, i) => clusterRow(cluster, this.listed + i))
    this.list.append(...rows)
    this.listed = until
    const left = clusters.length - until
    if (left) this.list.append(el('div', { class: 'more', text: `Show more… (${left} left)` }))
  }

  private clicked(target: HTMLElement): void {
    if (target.closest('.more')) this.more()
    const row = target.closest<HTMLElement>('[role=option]')
    if (row) this.goTo(Number(row.dataset.index))
  }

  private key(event: KeyboardEvent): void {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    event.stopPropagation()
    this.step(event.key === 'ArrowDown' ? 1 : -1)
  }

  private step(by: 1 | -1): void {
    const count = this.state?.r.clusters.length ?? 0
    if (!count) return
    const from = this.current ?? (by > 0 ? -1 : 0)
    this.goTo((from + by + count) % count)
  }

  private goTo(index: number): void {
    const cluster = this.state?.r.clusters[index]
    if (!cluster) return
    this.current = index
    while (this.listed <= index) this.more()
    showModel(this.app, this.app.active)
    const { box, mark } = cluster
    // Around a point, the rectangle is too small to be seen.
    if (mark) this.zoomBeside(givesScale(box) ? mark : box)
    this.showPosition()
  }

  /** Shows the rectangle where the panel doesn't lie over it. */
  private zoomBeside({ minx, miny, maxx, maxy }: Box): void {
    const { vp } = this.app
    const { width } = vp.view
    const covered = this.panel.element.offsetWidth
    const share = covered < width / 2 ? width / (width - covered) : 1
    const wider = ((maxx - minx) * (share - 1)) / 2
    vp.zoomBox({ minx: minx - wider, miny, maxx: maxx + wider, maxy })
    if (share > 1) vp.panPixels(-covered / 2, 0)
  }

  private showPosition(): void {
    if (!this.state) return
    this.position.textContent = positionText(this.state, this.current)
    this.list.querySelector('[aria-selected=true]')?.setAttribute('aria-selected', 'false')
    if (this.current === null) return
    const row = this.list.children[this.current]
    row.setAttribute('aria-selected', 'true')
    row.scrollIntoView({ block: 'nearest' })
  }

  private changeView(view: CompareView): void {
    if (!this.state) return
    this.state.view = view
    setCompareView(this.app.fileDoc, view)
    this.showLayers(this.state)
  }

  private showLayers(state: CompareState): void {
    const { app } = this
    applyShowProps(app.fileDoc, state)
    app.vp.refreshLayers()
    app.refreshPanels()
  }

  private async recluster(state: CompareState, clusterProps: boolean): Promise<void> {
    const tab = this.app.active
    this.listProps.disabled = true
    const grouping = clusterResultSteps(state.a, state.b, state.r, clusterProps)
    const clusters = await runSliced(grouping).finally(() => {
      this.listProps.disabled = false
    })
    state.clusterProps = clusterProps
    state.earlierClusters = state.r.clusters
    state.r.clusters = clusters
    this.replaceMarks(tab, clusters)
    this.showClusters(state)
  }

  /** No undo step, unless there are steps already: they count on the objects being where they were. */
  private replaceMarks(tab: DocState, clusters: Cluster[]): void {
    const { session, doc, places } = tab
    const extent = doc.compareExtent ?? 0
    if (session.canUndo || session.canRedo) {
      const marks = markEntities(clusters, extent, defaultTolerance(doc.units))
      session.transactIn(doc, REGROUP, (tx) => {
        tx.remove(doc.entities.filter(isMark).map(({ id }) => id))
        for (const mark of marks) tx.add(mark)
      })
      return
    }
    rebuildMarks(doc, clusters, extent)
    if (tab === this.app.active) this.app.vp.refreshStructure()
    else places.forgetScenes()
  }

  /** Undoing that step brings the earlier marks back, and their clusters with them. */
  private followUndo({ label, kind }: ChangeInfo): void {
    const { state } = this
    if (label !== REGROUP || kind === 'do' || !state?.earlierClusters) return
    ;[state.r.clusters, state.earlierClusters] = [state.earlierClusters, state.r.clusters]
    state.clusterProps = !state.clusterProps
    this.showClusters(state)
  }

  private showClusters(state: CompareState): void {
    if (state !== this.state) return
    this.listProps.checked = state.clusterProps
    this.relist()
  }

  private changeRows() {
    const { state } = this
    const rows = state ? compareChangeRows(state.a, state.b, state.r) : []
    if (!rows.length) toast('No changes to list.')
    return rows
  }

  private async copyList(): Promise<void> {
    const rows = this.changeRows()
    if (!rows.length) return
    try {
      await copyText(compareChangeTsv(rows))
      toast(`Copied ${rows.length} changes.`)
    } catch (error) {
      toast(`Could not copy: ${(error as Error).message}`)
    }
  }

  private async exportCsv(): Promise<void> {
    const { state } = this
    const rows = this.changeRows()
    if (!state || !rows.length) return
    const name = compareChangeFileName(state.nameA, state.nameB)
    try {
      await api.saveFile({
        bytes: new TextEncoder().encode(compareChangeCsv(rows)),
        defaultPath: savePathIn(state.pathA, name),
        filters: [{ name: 'CSV', extensions: ['csv'] }],
      })
    } catch (error) {
      toast(`Could not save: ${(error as Error).message}`)
    }
  }
}

function clusterRow(cluster: Cluster, index: number): HTMLElement {
  return el(
    'div',
    { role: 'option', 'aria-selected': 'false', 'data-index': index },
    el('span', { class: 'number', text: `${index + 1}.` }),
    clusterText(cluster),
  )
}

function countLines(state: CompareState): HTMLElement[] {
  const { r, nameA, nameB, otherReferences } = state
  const isHidden = ({ why }: ChangedPair) => why === 'layer hidden'
  const hidden = r.changedGeometry.filter(isHidden)
  const counts = [
    ['added', 'Added', r.added],
    ['removed', 'Removed', r.removed],
    ['changed', 'Changed (shape/position)', r.changedGeometry.filter((pair) => !isHidden(pair))],
    ...(hidden.length ? ([['changed', 'Hidden in one drawing', hidden]] as const) : []),
    ['props', 'Changed (properties only)', r.changedProps],
    ['same', 'Unchanged', r.same],
  ] as const
  const remarks = [
    unitsText(state),
    r.ignored && `${r.ignored} pieces on ignored layers not compared`,
    r.leftOut && `Objects of kinds that cannot be compared: ${r.leftOut}`,
    layoutsText(state),
    r.references.length && referencesText(r.references),
    otherReferences.length && otherReferencesText(otherReferences),
  ]
  return [
    el('p', { text: `A: ${nameA}  →  B: ${nameB}` }),
    el('p', { text: 'Pieces (blocks counted by their parts):' }),
    ...counts.map(([status, label, list]) =>
      el('div', { class: 'count' }, el('i', { class: status }), `${label} ${list.length}`),
    ),
    ...remarks.flatMap((text) => (text ? [el('p', { text })] : [])),
  ]
}

/** Where the page has no clipboard of its own, through its copy command. */
async function copyText(text: string): Promise<void> {
  if (navigator.clipboard) {
    await navigator.clipboard.writeText(text)
    return
  }
  const field = el('textarea', { value: text })
  document.body.append(field)
  field.select()
  const isCopied = document.execCommand('copy')
  field.remove()
  if (!isCopied) throw new Error('copy refused')
}
