/**
 * Find and Replace: the texts of the whole drawing in front, listed over it. A result is shown where it is, in
 * whatever space that may be.
 */
import {
  type FindResult,
  type FindResults,
  findInDocument,
  replaceInDocument,
  resultAfterReplacing,
} from '../../../src/core/edit/findReplace.ts'
import type { FindOptions } from '../../../src/core/edit/textTokens.ts'
import { longerSide, widened } from '../../../src/core/geometry/boxes.ts'
import { MODEL } from '../../../src/core/layouts/spaces.ts'
import { rootOf } from '../../../src/core/model/document.ts'
import type { Box, Document } from '../../../src/core/model/types.ts'
import { entityLookup } from '../../../src/core/scene/scene.ts'
import type { App } from '../../app/app.ts'
import { showPlace } from '../../app/place.ts'
import { selectToShow } from '../../viewport/staysSelected.ts'
import { el, type StagePanel, stagePanel, toast } from '../kit.ts'

const MAX_ROWS = 500
/** How much of a text shows around a match. */
const BEFORE = 20
const AFTER = 30
const TAG_RULE = 'the tag of an attribute can neither be empty nor hold blanks'

export class FindPanel {
  private readonly app: App
  private readonly panel: StagePanel
  private results: FindResults = []
  /** The place of the current result, -1 for none. */
  private cur = -1
  /** What the results belong to. */
  private searched: Document | null = null
  /** While the panel itself changes the drawing or the space. */
  private busy = false
  private readonly q = el('input', { type: 'text' })
  private readonly r = el('input', { type: 'text' })
  private readonly mc = el('input', { type: 'checkbox' })
  private readonly ww = el('input', { type: 'checkbox' })
  private readonly count = el('div', { class: 'count', role: 'status' })
  private readonly list = el('div', { class: 'results', role: 'listbox', 'aria-label': 'Results' })

  constructor(app: App) {
    this.app = app
    const button = (text: string, title: string, onclick: () => void) =>
      el('button', { type: 'button', text, title, onclick })
    this.panel = stagePanel(
      {
        id: 'find-panel',
        label: 'Find and replace',
        title: 'Find and replace',
        closeTitle: 'Close (Esc)',
        closed: () => this.forget(),
      },
      [
        el('label', { class: 'field' }, 'Find what', this.q),
        el('label', { class: 'field' }, 'Replace with', this.r),
        el(
          'div',
          { class: 'options' },
          el('label', null, this.mc, 'Match case'),
          el('label', null, this.ww, 'Whole words'),
        ),
        el(
          'div',
          { class: 'actions' },
          button('▲', 'Find previous (Shift+Enter)', () => this.step(-1)),
          button('▼', 'Find next (Enter)', () => this.step(1)),
          button('Replace', 'Replace the selected match', () => this.replaceOne()),
          button(
            'Replace all',
            'Replace every match in this drawing, Model and layouts (not inside block definitions)',
            () => this.replaceAll(),
          ),
        ),
        this.count,
        this.list,
      ],
    )
    this.q.addEventListener('input', () => this.search())
    for (const box of [this.mc, this.ww]) box.addEventListener('change', () => this.search())
    this.panel.element.addEventListener('keydown', (event) => this.key(event))
    this.closeAfterUse()
    this.list.addEventListener('click', ({ target }) => {
      const row = (target as HTMLElement).closest<HTMLElement>('[role=option]')
      if (row) this.goTo(Number(row.dataset.index))
    })
    const { vp } = app
    vp.on('change', () => {
      if (this.isOpen && !this.busy) this.search(true)
    })
    // Another drawing came to the front: what was found in the last one means nothing here.
    vp.on('doc', () => {
      if (this.isOpen && this.searched !== searchedIn(vp.doc)) this.search()
    })
  }

  get isOpen(): boolean {
    return this.panel.isShown
  }

  get opts(): FindOptions {
    return { matchCase: this.mc.checked, wholeWord: this.ww.checked }
  }

  open(): void {
    this.panel.show()
    this.search()
    this.q.focus()
    this.q.select()
  }

  close(): void {
    this.panel.hide()
    this.forget()
    this.app.vp.canvas.focus()
  }

  /** Used with the pointer it leaves the keyboard to the drawing, but the next Escape is still meant for it. */
  private closeAfterUse(): void {
    let isInUse = false
    const pressed = ({ target }: Event) => {
      isInUse = this.panel.element.contains(target as Node)
    }
    addEventListener('pointerdown', pressed, { capture: true })
    const keyDown = (event: KeyboardEvent) => {
      const wasInUse = isInUse
      isInUse = false
      if (!wasInUse || !this.isOpen || event.key !== 'Escape') return
      if (document.querySelector('dialog[open]')) return
      event.preventDefault()
      event.stopImmediatePropagation()
      this.close()
    }
    addEventListener('keydown', keyDown, { capture: true })
  }

  /** Opening it searches anew; until then the drawing must be free to go. */
  private forget(): void {
    this.searched = null
    this.results = []
    this.cur = -1
    this.renderList()
  }

  private key(event: KeyboardEvent): void {
    const { key, target, ctrlKey, metaKey } = event
    // Shortcuts such as saving go on to the window; what is typed here is no command.
    if (!ctrlKey && !metaKey && !/^F\d+$/.test(key)) event.stopPropagation()
    if (key !== 'Enter' || event.isComposing || (target !== this.q && target !== this.r)) return
    event.preventDefault()
    this.step(event.shiftKey ? -1 : 1)
  }

  /** `keep` stays at the place in the list where the user is. */
  search(keep = false): void {
    const { doc } = this.app
    this.searched = searchedIn(doc)
    this.results = findInDocument(doc, this.q.value, this.opts)
    const last = this.results.length - 1
    this.cur = keep && last >= 0 ? Math.min(Math.max(this.cur, 0), last) : -1
    this.renderList()
  }

  renderList(): void {
    const { results, cur } = this
    const found = results.length === 1 ? '1 match' : `${results.length} matches`
    const capped = results.blockHitsCapped ? ' (matches inside blocks capped)' : ''
    this.count.textContent = !this.q.value ? '' : results.length ? found + capped : 'No matches'
    const rows = results.slice(0, MAX_ROWS).map((result, index) => resultRow(result, index, cur))
    const more = results.length - MAX_ROWS
    this.list.replaceChildren(
      ...rows,
      ...(more > 0 ? [el('div', { class: 'more', text: `… ${more} more` })] : []),
    )
  }

  goTo(index: number): void {
    const result = this.results[index]
    if (!result) return
    this.cur = index
    this.showSpace(result.space)
    const { vp } = this.app
    const entity = entityLookup(vp.entities)(result.id)
    const box = entity && vp.index.bboxOf(entity)
    if (box) {
      vp.zoomBox(withSurroundings(box))
      this.uncover(box)
    }
    selectToShow(vp, [result.id])
    // What belongs to a block is found by its INSERT, which may well be free.
    const isSelected = vp.selection.size > 0
    if (result.isOutOfReach) {
      toast(`This text is hidden or on a locked layer${isSelected ? '' : ': not selected'}.`, 3000)
    }
    this.renderList()
    this.list.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' })
  }

  /** In a narrow window the panel lies over the middle, where a result was just brought. */
  private uncover({ minx, miny, maxx, maxy }: Readonly<Box>): void {
    const { vp } = this.app
    const canvas = vp.canvas.getBoundingClientRect()
    const panel = this.panel.element.getBoundingClientRect()
    const corners = [minx, maxx].flatMap((x) => [
      vp.toScreen({ x, y: miny }),
      vp.toScreen({ x, y: maxy }),
    ])
    const right = canvas.left + Math.max(...corners.map(({ x }) => x))
    const top = canvas.top + Math.min(...corners.map(({ y }) => y))
    if (right > panel.left && top < panel.bottom) vp.panPixels((panel.left - canvas.right) / 2, 0)
  }

  private showSpace(space: string | null): void {
    if (space === null) return
    const { app } = this
    const { active } = app
    const layout = active.doc.layouts?.find(({ name }) => name === space)
    const place = active.places.of(space === MODEL ? null : (layout ?? null))
    if (active.places.shown === place) return
    this.busy = true
    showPlace(app, active, place)
    this.busy = false
  }

  step(dir: 1 | -1): void {
    const { length } = this.results
    if (length) {
      const from = this.cur < 0 && dir < 0 ? 0 : this.cur
      this.goTo((from + dir + length) % length)
    } else if (this.q.value) toast('No matches.', 1500)
  }

  replaceOne(): void {
    const { results, cur } = this
    const result = results[cur]
    if (!result) {
      this.step(1)
      return
    }
    if (!result.editable) {
      toast(
        result.inBlock
          ? 'Text inside a block definition can be found but not replaced (edit the block).'
          : 'Dimension text can be found but not replaced.',
        3000,
      )
      return
    }
    if (result.isLocked) {
      toast('This text is on a locked layer: it can be found but not replaced.', 3000)
      return
    }
    if (!this.replace([result]) && this.leavesTags) toast(`Not replaced: ${TAG_RULE}.`, 3000)
    this.search()
    this.goTo(resultAfterReplacing(results, cur, this.results))
  }

  replaceAll(): void {
    if (!this.q.value) return
    const left = this.results.filter(({ editable }) => !editable)
    const locked = this.results.filter((result) => result.editable && result.isLocked)
    const replaced = this.replace(null)
    const inBlocks = left.filter(({ inBlock }) => inBlock).length
    const inDimensions = left.length - inBlocks
    const tags = this.results.length - left.length - locked.length - replaced
    const notes = [
      inDimensions && `${inDimensions} in dimension text`,
      inBlocks && `${inBlocks} inside block definitions`,
      locked.length && `${locked.length} on locked layers`,
    ].filter(Boolean)
    const note = notes.length ? ` (${notes.join(', ')} not changed)` : ''
    const rule = tags > 0 && this.leavesTags ? `. ${tags} left: ${TAG_RULE}` : ''
    toast(`${replaced} replaced${note}${rule}`, 3000)
    this.search()
  }

  /** In a block the tags of its attributes are found, and not every text can be one. */
  private get leavesTags(): boolean {
    return this.app.doc.blockEdit !== undefined && this.q.value !== this.r.value
  }

  private replace(targets: readonly FindResult[] | null): number {
    const { session } = this.app
    this.busy = true
    try {
      return replaceInDocument(session, this.q.value, this.r.value, this.opts, targets)
    } finally {
      this.busy = false
    }
  }
}

/** A search covers all spaces of a drawing, or the block being edited. */
function searchedIn(doc: Document): Document {
  return doc.blockEdit ? doc : rootOf(doc)
}

function withSurroundings(box: Readonly<Box>): Box {
  return widened(box, 1.5 * longerSide(box))
}

function resultRow(result: FindResult, index: number, current: number): HTMLElement {
  const { text, start, end, type, layer, place, where, editable, inBlock } = result
  const shown = (from: number, to: number) => text.slice(from, to).replace(/\r?\n/g, ' ')
  const own = type === 'DIMENSION' && !inBlock ? 'dimension' : ''
  const findOnly = inBlock ? 'Text inside a block definition' : 'Dimension text'
  return el(
    'div',
    {
      role: 'option',
      'aria-selected': String(index === current),
      'data-index': index,
      title: editable ? null : `${findOnly}: find only`,
    },
    el(
      'span',
      { class: 'text' },
      shown(Math.max(0, start - BEFORE), start),
      el('mark', { text: shown(start, end) }),
      shown(end, end + AFTER),
    ),
    el('span', {
      class: 'place',
      text: [place, where || own, layer].filter(Boolean).join(' · '),
    }),
  )
}
