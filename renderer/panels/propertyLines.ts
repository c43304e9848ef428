/**
 * The lines of the Properties panel. A line that is still there after a change keeps its control, so that
 * neither the focus nor a list that is open is lost; what was typed for another object is.
 */
import { el, toast } from '../dialogs/kit.ts'

/** A text beside its label. */
export interface FactLine {
  kind: 'fact'
  label: string
  text: string
}

/** A value chosen from a list; null when the objects differ in it. */
export interface ChoiceLine {
  kind: 'choice'
  label: string
  options: readonly (readonly [value: string, text: string])[]
  value: string | null
  set(value: string): void
}

/** A text that can be changed. `set` answers false when it can't be used, which brings back what was shown. */
export interface FieldLine {
  kind: 'field'
  label: string
  text: string
  title?: string
  /** More than one makes it a box for several lines. */
  rows?: number
  /** Of a text that has no line breaks, though it may fill such a box: Enter ends it. */
  isOneLine?: boolean
  set(text: string): unknown
}

/** Steps through a list of parts. */
export interface StepperLine {
  kind: 'stepper'
  label: string
  text: string
  titles: readonly [previous: string, next: string]
  step(by: -1 | 1): void
}

export type PropertyLine = FactLine | ChoiceLine | FieldLine | StepperLine

interface LineView<Line> {
  element: HTMLElement
  show(line: Line): void
  /** Brings back what was shown before something was typed. */
  forget?(): void
}

type AnyView = LineView<PropertyLine>

const VARIES = '— varies —'

export class PropertyLines {
  private views = new Map<string, AnyView>()
  private subject: unknown = null
  private readonly container: HTMLElement

  constructor(container: HTMLElement) {
    this.container = container
  }

  /** Shows the lines of `subject`, which is the same one for as long as typing goes on. */
  show(subject: unknown, lines: readonly PropertyLine[]): void {
    if (subject !== this.subject) {
      // A field reports being left as it goes, which must not reach the object it was for.
      for (const view of this.views.values()) view.forget?.()
    }
    this.subject = subject
    const views = new Map<string, AnyView>()
    for (const line of lines) {
      const key = `${line.kind} ${line.label}`
      const view = this.views.get(key) ?? viewOf(line)
      views.set(key, view)
      view.show(line)
    }
    const before = [...this.views.keys()].join('\n')
    this.views = views
    if (before === [...views.keys()].join('\n')) return
    const elements = [...views.values()].map(({ element }) => element)
    for (const old of [...this.container.children]) {
      if (!elements.includes(old as HTMLElement)) old.remove()
    }
    elements.forEach((element, index) => {
      // Moving an element would take its focus.
      const there = this.container.children[index]
      if (there !== element) this.container.insertBefore(element, there ?? null)
    })
  }
}

function viewOf(line: PropertyLine): AnyView {
  switch (line.kind) {
    case 'fact':
      return factView(line) as AnyView
    case 'choice':
      return choiceView(line) as AnyView
    case 'field':
      return fieldView(line) as AnyView
    case 'stepper':
      return stepperView(line) as AnyView
  }
}

function factView({ label }: FactLine): LineView<FactLine> {
  const value = el('span', { class: 'value' })
  return {
    element: el('div', { class: 'line' }, el('span', { text: label }), value),
    show({ text }) {
      value.textContent = text
      value.title = text
    },
  }
}

function choiceView(first: ChoiceLine): LineView<ChoiceLine> {
  let line = first
  let offered: ChoiceLine['options'] = []
  let extra: HTMLOptionElement | null = null
  const control = el('select', {
    onchange: () => {
      if (control.selectedOptions[0] === extra) return
      line.set(control.value)
      showValue()
    },
  })
  const showValue = () => {
    extra?.remove()
    extra = null
    const { value } = line
    if (value === null) {
      extra = el('option', { value: '', text: VARIES })
      control.prepend(extra)
    } else if (!offered.some(([option]) => option === value)) {
      extra = el('option', { value, text: value })
      control.append(extra)
    }
    control.selectedIndex = extra ? extra.index : offered.findIndex(([option]) => option === value)
  }
  return {
    element: el('label', { class: 'line' }, el('span', { text: first.label }), control),
    show(next) {
      line = next
      if (!sameOptions(offered, next.options)) {
        offered = next.options
        control.replaceChildren(...offered.map(([value, text]) => el('option', { value, text })))
      }
      showValue()
    },
  }
}

function sameOptions(a: ChoiceLine['options'], b: ChoiceLine['options']): boolean {
  return a.length === b.length && a.every(([value], index) => value === b[index][0])
}

function fieldView(first: FieldLine): LineView<FieldLine> {
  let line = first
  const { label, title, rows = 1 } = first
  const forget = () => {
    control.value = line.text
  }
  const attributes = {
    title,
    onchange: () => {
      const typed = control.value.trim()
      if (line.set(control.value) === false && typed) toast(`${label}: "${typed}" can't be used.`)
      forget()
    },
    onkeydown: (event: KeyboardEvent) => {
      if (event.key === 'Escape') forget()
      if (event.key !== 'Enter' || event.isComposing || !line.isOneLine) return
      event.preventDefault()
      // The browser takes only a field that was left for changed.
      control.blur()
      control.focus()
    },
  }
  const control =
    rows > 1
      ? el('textarea', { ...attributes, rows })
      : el('input', { type: 'text', ...attributes })
  const element = el(
    'label',
    { class: rows > 1 ? 'line tall' : 'line', title },
    el('span', { text: label }),
    control,
  )
  return {
    element,
    forget,
    show(next) {
      const isChanged = next.text !== line.text || next === first
      line = next
      if (isChanged) control.value = next.text
    },
  }
}

function stepperView(first: StepperLine): LineView<StepperLine> {
  let line = first
  const place = el('span')
  const button = (text: string, by: -1 | 1, title: string) =>
    el('button', {
      type: 'button',
      class: 'quiet',
      text,
      title,
      'aria-label': title,
      onclick: () => line.step(by),
    })
  const [previous, next] = first.titles
  return {
    element: el(
      'div',
      { class: 'line' },
      el('span', { text: first.label }),
      el('span', { class: 'stepper' }, button('‹', -1, previous), place, button('›', 1, next)),
    ),
    show(now) {
      line = now
      place.textContent = now.text
    },
  }
}
