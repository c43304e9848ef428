/**
 * The Markups section of the side panel: the markups of the space shown, where each stands in the review,
 * and what is done with them all.
 */
import { longerSide, widened } from '../../src/core/geometry/boxes.ts'
import { unionBox } from '../../src/core/geometry/matrix.ts'
import {
  type Answering,
  deleteMarkup,
  renumberMarkups,
  setMarkupCode,
  setMarkupStatus,
} from '../../src/core/markups/edits.ts'
import { listMarkups, type Markup } from '../../src/core/markups/markups.ts'
import { markupData } from '../../src/core/markups/metadata.ts'
import { latestRevLabel, revLabels } from '../../src/core/markups/rounds.ts'
import type { ChangeInfo, Session } from '../../src/core/model/session.ts'
import type { Box } from '../../src/core/model/types.ts'
import { entitiesLeft } from '../../src/core/scene/scene.ts'
import type { DocState } from '../app/docState.ts'
import type { AppHost } from '../app/host.ts'
import { applySetting } from '../app/settings.ts'
import { el, promptDialog, select } from '../dialogs/kit.ts'
import { selectToShow } from '../viewport/staysSelected.ts'
import { belongsElsewhere } from './compared.ts'
import { CODE_CHOICES, followUpDialog, STATUS_CHOICES } from './followUp.ts'
import { exportCrs, exportCsv, noMarkupsHere } from './lists.ts'
import { askAuthor, authorOf, DEFAULT_AUTHOR, ensureReviewer } from './reviewer.ts'
import { RoundMemory } from './roundMemory.ts'
import { tellIfHidden } from './visibility.ts'

/** With more objects changed, looking at each costs as much as looking at all. */
const FEW = 1000

const statusOf = ({ status }: Markup) => status || 'Open'

export class MarkupPanel {
  /** Who reviews. */
  markupAuthor = DEFAULT_AUTHOR
  /** The reviewer was asked for a name in this run. */
  markupAuthorAsked = false
  /** The number that the next markup gets, when the user has set one. */
  markupStartNo: number | null = null
  private readonly app: AppHost
  private readonly rounds: RoundMemory
  private readonly list = el('div', {
    class: 'markup-list',
    role: 'group',
    'aria-label': 'Markups',
  })
  private readonly filter = select([['All', 'All'], ...STATUS_CHOICES], 'All', () => this.render())
  private readonly roundIn = el('input', {
    type: 'text',
    size: 7,
    title: 'Review round of new markups and follow-ups (e.g. Rev.01)',
    onchange: () => this.setRound(),
    onkeydown: (event: KeyboardEvent) => {
      if (event.key === 'Escape') this.roundIn.value = this.round()
    },
  })
  private readonly author = button('Author…', '', () => void askAuthor(this.app, this.markupAuthor))
  private readonly start = button('Start no.…', 'Number of the next new markup', () =>
    this.startNumber(),
  )
  /** What the list shows: it changes only for something else. */
  private shown = ''
  /** The rows of the list by what they say: those of unchanged markups stay. Their controls change `rowsOf`. */
  private rows = new Map<string, HTMLElement>()
  private rowsOf: Session | null = null
  private place = ''
  /** The objects of all markups there are. */
  private listed = new Set<number>()

  constructor(app: AppHost) {
    this.app = app
    this.filter.title = 'Show markups with this status'
    this.filter.ariaLabel = this.filter.title
    this.build()
    this.rounds = new RoundMemory(() => this.render())
    applySetting('markup.author', (author) => {
      if (!author) return
      this.markupAuthor = author
      this.render()
    })
    // Looking for markups takes a while in a large drawing: not for every line that is drawn.
    app.vp.on('change', (change) => {
      if (this.concerns(change)) this.render()
    })
    app.vp.on('doc', () => this.render())
  }

  /** Whether a change may be one of markups. */
  private concerns({ ids, moved, structure, doc }: ChangeInfo): boolean {
    const { vp } = this.app
    if (structure || moved || doc !== vp.doc || ids.length > FEW) return true
    if (ids.some((id) => this.listed.has(id))) return true
    return entitiesLeft(vp.entities, ids).some((changed) => markupData(changed) !== null)
  }

  private build(): void {
    const { app } = this
    const crs = button(
      'Export to CRS (xlsx)…',
      'Export the markups as a Comment Review Sheet (Excel)',
      () => exportCrs(app),
    )
    crs.id = 'mk-crs'
    const row = (...controls: HTMLElement[]) => el('div', { class: 'controls' }, controls)
    document.getElementById('markups')?.append(
      el('header', null, el('h2', { text: 'Markups' })),
      el(
        'div',
        { id: 'mk-panel', class: 'content' },
        row(
          this.filter,
          this.author,
          button('CSV', 'Export the markup list as CSV', () => exportCsv(app)),
        ),
        row(
          el('label', null, 'Round: ', this.roundIn),
          this.start,
          button('Renumber…', 'Renumber all markups in order (one undo step)', () =>
            this.renumber(),
          ),
        ),
        this.list,
        row(
          crs,
          button(
            'Import…',
            "Import the markups of the previous revision's file onto this drawing (MKIMPORT)",
            () => app.commands.run('mkimport'),
          ),
        ),
      ),
    )
  }

  render(): void {
    const { app, list, filter, roundIn } = this
    this.author.title = `Reviewer: ${this.markupAuthor} (click to change)`
    this.start.textContent =
      this.markupStartNo === null ? 'Start no.…' : `Start no. ${this.markupStartNo}…`
    if (!app.active) return
    if (document.activeElement !== roundIn) roundIn.value = this.round()

    const all = listMarkups(app.doc)
    this.listed = new Set(all.flatMap(({ ids }) => ids))
    const markups = all.filter(
      (markup) => filter.value === 'All' || statusOf(markup) === filter.value,
    )
    const place = JSON.stringify([app.active.id, app.active.places.shown.key])
    const said = markups.map((markup) => JSON.stringify(markup))
    const shown = [filter.value, ...said].join('\n')
    const isElsewhere = place !== this.place || app.session !== this.rowsOf
    if (shown === this.shown && !isElsewhere) return
    this.shown = shown
    this.place = place
    this.rowsOf = app.session
    if (isElsewhere) this.rows.clear()
    const known = this.rows
    this.rows = new Map(said.map((says, i) => [says, known.get(says) ?? this.row(markups[i])]))
    const focus = focusedControl(list)
    const { scrollTop } = list
    const none = all.length
      ? `No markup is "${filter.value}".`
      : noMarkupsHere(app, 'No markups yet. MKC, MKR and MKT place one.')
    fill(list, markups.length ? [...this.rows.values()] : [el('p', { class: 'note', text: none })])
    list.scrollTop = scrollTop
    if (focus && !list.contains(document.activeElement)) {
      list.querySelector<HTMLElement>(focus)?.focus()
    }
  }

  private row(markup: Markup): HTMLElement {
    const { app } = this
    const { session } = app
    const { uid, no, comment, author, date, code } = markup
    const status = statusOf(markup)
    const latest = latestRevLabel(revLabels([markup]))
    const own = (control: HTMLElement, name: string, title: string) => {
      control.title = title
      control.ariaLabel = title
      control.dataset.control = name
      return control
    }
    /** What happens at a control of the row is not meant for the row. */
    const onRow = (run: () => unknown) => (event: Event) => {
      if (!(event.target as Element).closest('[data-control]')) run()
    }
    const isAnswered = markup.followUps.length > 0
    const change = async (edit: (by: Answering) => number) => {
      try {
        if (!belongsElsewhere(app, uid)) {
          if (isAnswered) await ensureReviewer(app)
          const rev = this.round()
          if (edit({ author: authorOf(app), rev })) {
            if (isAnswered) this.useRound(app.active, rev)
            return
          }
        }
      } catch (error) {
        if (!(error instanceof RangeError)) throw error
        app.toast(error.message)
      }
      // The drawing still says what it said, and the row does not.
      this.rows.clear()
      this.shown = ''
      this.render()
    }
    return el(
      'div',
      {
        class: status === 'Closed' ? 'markup closed' : 'markup',
        role: 'group',
        'aria-label': `Markup ${no}`,
        tabindex: 0,
        'data-uid': uid,
        title: 'Click to zoom to this markup; double-click for a follow-up',
        onclick: onRow(() => this.show(markup)),
        ondblclick: onRow(() => followUpDialog(app, uid)),
        onkeydown: (event: KeyboardEvent) => {
          if (event.key === 'Enter') onRow(() => this.show(markup))(event)
        },
      },
      el('b', { class: 'number', text: no }),
      el('span', { class: 'comment', text: comment }),
      own(
        button('×', '', () => belongsElsewhere(app, uid) || deleteMarkup(session, uid)),
        'delete',
        'Delete this markup',
      ),
      el(
        'div',
        { class: 'said' },
        el('span', { text: `${author} · ${date}` }),
        latest && el('span', { class: 'round', text: latest }),
      ),
      el(
        'div',
        { class: 'answer' },
        own(
          select(STATUS_CHOICES, status, (value) =>
            change((by) => setMarkupStatus(session, uid, value, by)),
          ),
          'status',
          'Status (closing a markup without a code sets code A)',
        ),
        own(
          select(CODE_CHOICES, code, (value) =>
            change((by) => setMarkupCode(session, uid, value, by)),
          ),
          'code',
          'Review code (A / B / C)',
        ),
        own(
          button('Follow-up…', '', () => void followUpDialog(app, uid)),
          'followup',
          'Add or edit the follow-up of this review round',
        ),
      ),
    )
  }

  private show(markup: Markup): void {
    if (markup.bbox) this.zoomTo(markup.bbox)
    selectToShow(this.app.vp, markup.ids)
    tellIfHidden(this.app, this.app.doc)
  }

  /** Zooms to several markups and selects them; nothing happens when none can be seen. */
  showAll(markups: readonly Markup[]): void {
    const box = markups.reduce<Box | null>((all, { bbox }) => unionBox(all, bbox), null)
    if (!box) return
    this.zoomTo(box)
    selectToShow(
      this.app.vp,
      markups.flatMap(({ ids }) => ids),
    )
  }

  private zoomTo(box: Box): void {
    const size = longerSide(box)
    this.app.vp.zoomBox(widened(box, size / 4 || 1))
  }

  private async startNumber(): Promise<void> {
    const { app } = this
    const next = Math.max(0, ...listMarkups(app.doc).map(({ no }) => no)) + 1
    const no = await this.askNumber('Number of the next markup', this.markupStartNo ?? next)
    if (no === null) return
    this.markupStartNo = no
    this.render()
  }

  private async renumber(): Promise<void> {
    const { app } = this
    const { session, doc } = app
    const markups = listMarkups(doc)
    if (!markups.length) {
      app.toast(noMarkupsHere(app))
      return
    }
    if (markups.some(({ uid }) => belongsElsewhere(app, uid))) return
    const question = 'Renumber all markups in order, starting at'
    const start = await this.askNumber(question, this.markupStartNo ?? 1)
    if (start === null) return
    if (app.session !== session || app.doc !== doc) {
      app.toast('Markups not renumbered: the drawing was switched.')
      return
    }
    renumberMarkups(session, start)
    this.markupStartNo = null
    this.render()
  }

  private async askNumber(question: string, proposed: number): Promise<number | null> {
    const typed = (await promptDialog(question, String(proposed)))?.trim()
    if (typed === undefined) return null
    if (/^\d{1,15}$/.test(typed)) return Number(typed)
    this.app.toast('Type a whole number, e.g. 1.')
    return null
  }

  // The review round of a drawing

  round(): string {
    const { active } = this.app
    return active ? this.rounds.of(active) : 'Rev.00'
  }

  private setRound(): void {
    const { active } = this.app
    if (active) this.rounds.set(active, this.roundIn.value)
    this.roundIn.value = this.round()
  }

  /** The round stored or kept for a drawing, empty when it never had one. */
  tabRound(tab: DocState): string {
    return this.rounds.kept(tab)
  }

  /** Something was said in this round. */
  useRound(tab: DocState | null, label: string): void {
    if (tab) this.rounds.use(tab, label)
  }

  /** `label` is the round that the drawing had before it was saved, perhaps to another file. */
  fileSaved(tab: DocState, label: string): void {
    this.rounds.saved(tab, label)
  }
}

function button(text: string, title: string, run: () => unknown): HTMLButtonElement {
  return el('button', { type: 'button', text, title: title || null, onclick: () => run() })
}

/** Puts these into the list in their order. What is there already isn't touched, nor laid out again. */
function fill(list: HTMLElement, wanted: readonly HTMLElement[]): void {
  const kept = new Set<Element>(wanted)
  for (const child of [...list.children]) if (!kept.has(child)) child.remove()
  let next = list.firstElementChild
  for (const child of wanted) {
    if (child === next) next = next.nextElementSibling
    else list.insertBefore(child, next)
  }
}

/** Finds the control that has the focus again, once the list is built anew. */
function focusedControl(list: HTMLElement): string | null {
  const { activeElement } = document
  if (!activeElement || !list.contains(activeElement)) return null
  const row = activeElement.closest<HTMLElement>('[data-uid]')
  const { control } = (activeElement as HTMLElement).dataset
  const found = `[data-uid="${CSS.escape(row?.dataset.uid ?? '')}"]`
  return control ? `${found} [data-control="${control}"]` : found
}
