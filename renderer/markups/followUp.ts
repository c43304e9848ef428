/** The dialog in which a later review round answers a markup, and in which its answers are changed. */
import {
  type Answering,
  codeForStatus,
  ownAnswer,
  saveFollowUps,
  statusForCode,
} from '../../src/core/markups/edits.ts'
import { hasDrawnWords, listMarkups, type Markup } from '../../src/core/markups/markups.ts'
import {
  type FollowUp,
  MARKUP_CODES,
  MARKUP_STATUSES,
  todayUtc,
} from '../../src/core/markups/metadata.ts'
import type { AppHost } from '../app/host.ts'
import { el, modal, orCancel, select } from '../dialogs/kit.ts'
import { belongsElsewhere } from './compared.ts'
import { authorOf, ensureReviewer } from './reviewer.ts'

export const CODE_CHOICES: readonly (readonly [string, string])[] = [
  ['', '–'],
  ...MARKUP_CODES.map((code) => [code, code] as const),
]
export const STATUS_CHOICES = MARKUP_STATUSES.map((status) => [status, status] as const)

export async function followUpDialog(app: AppHost, uid: string): Promise<void> {
  if (belongsElsewhere(app, uid)) return
  await ensureReviewer(app)
  const { active, session, doc, markupPanel } = app
  const markup = listMarkups(doc).find((one) => one.uid === uid)
  if (!markup) return
  const { no, rev, comment, followUps } = markup
  const round = markupPanel.round()
  const form = new FollowUpForm(markup, { author: authorOf(app), rev: round })
  const body = el(
    'div',
    { class: 'follow-up' },
    el('p', null, el('b', { text: `${no}${rev ? ` (${rev})` : ''}: ` }), comment),
    form.elements,
    el('p', {
      class: 'note',
      text: 'Code A closes the item; for leftover minor points add a new markup.',
    }),
  )
  for (;;) {
    const isSaved = await modal(`Follow-up on markup ${no}`, body, orCancel('Save'))
    if (!isSaved) return
    if (app.active !== active || app.session !== session || app.doc !== doc) {
      app.toast('Follow-up not saved: the drawing was switched.')
      return
    }
    const { answer, index, removed } = form
    if (!answer.text && !removed.length) {
      app.toast('A follow-up needs a short text; nothing was saved.')
      return
    }
    const edited = followUps[index]
    const isAdded = answer.text !== '' && !edited
    const isChanged =
      answer.text !== '' &&
      edited !== undefined &&
      (answer.text !== edited.text ||
        answer.code !== edited.code ||
        answer.status !== edited.status)
    if (!isAdded && !isChanged && !removed.length) return
    const date = todayUtc()
    try {
      saveFollowUps(session, uid, {
        index,
        changes: isChanged ? { ...answer, date } : null,
        add: isAdded ? { ...answer, date, author: authorOf(app), rev: round } : null,
        remove: removed,
      })
    } catch (error) {
      if (!(error instanceof RangeError)) throw error
      // What was written is still there to be shortened.
      app.toast(error.message)
      continue
    }
    if (!hasDrawnWords(doc, uid)) {
      app.toast(`The text of markup ${no} was erased: its follow-ups show only in the lists.`)
    }
    if (isAdded || edited?.rev === round) markupPanel.useRound(active, round)
    return
  }
}

type Answer = Pick<FollowUp, 'text' | 'code' | 'status'>

/** The follow-ups there are, and the fields for one of them or a new one. */
class FollowUpForm {
  readonly removed: number[] = []
  /** The follow-up in the fields, -1 for a new one. */
  index: number
  private readonly followUps: readonly FollowUp[]
  private readonly round: string
  private readonly list = el('div', { class: 'answers' })
  private readonly head = el('h3')
  private readonly text = el('textarea', { rows: 4, class: 'wide', 'aria-label': 'Follow-up' })
  private readonly code = select(CODE_CHOICES, '', (code) => {
    this.status.value = statusForCode(code, this.status.value)
  })
  private readonly status = select(STATUS_CHOICES, 'Open', (status) => {
    this.code.value = codeForStatus(status, this.code.value)
  })

  constructor({ followUps, status }: Markup, by: Answering) {
    this.followUps = followUps
    this.round = by.rev
    this.index = ownAnswer(followUps, by)
    // A mere note leaves the status as it is, unless the markup was closed. A code is of the answer that gives it.
    const fresh = { text: '', code: '', status: status === 'In progress' ? status : 'Open' }
    this.load(this.index, followUps[this.index] ?? fresh)
  }

  get elements(): Node[] {
    const { list, head, text, code, status } = this
    const choices = el(
      'div',
      { class: 'choices' },
      el('label', null, 'Code ', code),
      el('label', null, 'Status ', status),
    )
    return [list, head, text, choices]
  }

  get answer(): Answer {
    return {
      text: this.text.value.replaceAll('\r', '').trim(),
      code: this.code.value,
      status: this.status.value,
    }
  }

  private load(index: number, { text, code, status }: Answer): void {
    this.text.value = text
    this.code.value = code
    this.status.value = status
    this.choose(index)
  }

  private choose(index: number): void {
    this.index = index
    const edited = this.followUps[index]
    this.head.textContent = edited
      ? `Edit follow-up ${edited.rev || `#${index + 1}`}`
      : `New follow-up (${this.round})`
    this.showList()
  }

  private showList(): void {
    const rows = this.followUps.flatMap((followUp, index) =>
      this.removed.includes(index) ? [] : [this.row(followUp, index)],
    )
    this.list.replaceChildren(
      ...(rows.length ? rows : [el('p', { class: 'note', text: 'No follow-ups yet.' })]),
    )
  }

  private row({ rev, text, code, status, author, date }: FollowUp, index: number): HTMLElement {
    const name = rev || `#${index + 1}`
    const edit = () => {
      this.load(index, this.followUps[index])
      this.text.focus()
    }
    const remove = () => {
      this.removed.push(index)
      // What was typed stays, as a new follow-up.
      this.choose(this.index === index ? -1 : this.index)
      this.text.focus()
    }
    const button = (label: string, onclick: () => void) =>
      el('button', { type: 'button', text: label, 'aria-label': `${label} ${name}`, onclick })
    return el(
      'div',
      { class: index === this.index ? 'one chosen' : 'one' },
      el(
        'p',
        null,
        el('span', { class: 'text', text: rev ? `${rev}: ${text}` : text }),
        ` ${code || '–'} · ${status} · ${author} · ${date}`,
      ),
      button('Edit', edit),
      button('Remove', remove),
    )
  }
}
