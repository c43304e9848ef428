/** What the help window shows: the contents, a page or what a search has found, with a way back. */
import { splitReference } from '../../src/core/help/helpData.ts'
import { searchHelp } from '../../src/core/help/search.ts'
import { el } from '../dialogs/element.ts'
import { engine } from './engine.ts'
import { fold, frame, hasFocus, hideFrame, isHelpOpen, moveFrame } from './frame.ts'
import { endSpot, endTour } from './spotlight.ts'

const MOST_RESULTS = 25
const MOST_RELATED = 6
const MARKED_MS = 1600
const NOTICE_MS = 5000

/**
 * An id without a topic serves as its own title, so a list or search result that names an unknown
 * page still gets a readable button.
 */
const titleOf = (id: string) => engine.topics.get(id)?.title ?? id
const reducesMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches
/**
 * These buttons have no handler of their own. The click handler on the frame's body,
 * `onBodyClick`, reads `data-nav`, `data-topic` and the like, so the names used here must match
 * what it looks for.
 */
const link = (text: string, data: Record<string, string>) =>
  el('button', { type: 'button', class: 'help-link', text, ...data })

/** Shows a page; without one, or with an unknown one, the contents or what was shown last. */
export function openHelp(topic?: string, anchor?: string): void {
  if (!engine.adapter || !frame) return
  const { root, search } = frame
  // `endTour` only does something while a tour runs, so `endSpot` follows to take away a ring that
  // a "show me" link has drawn.
  endTour()
  endSpot()
  // Both are read before the window is moved and shown. While the help is already open, the focus
  // may lie in the help itself, so the place to return to is only stored when it was closed.
  const wasOpen = isHelpOpen()
  const focused = document.activeElement
  moveFrame()
  if (!wasOpen) engine.returnFocus = focused
  // A missing `top`, or one that gives no number, counts as 0, and a negative one is raised to 0.
  root.style.top = `${Math.max(Number(engine.adapter.top?.()) || 0, 0)}px`
  root.hidden = false
  fold(false)
  // Decides whether the history grows. With page A showing, `openHelp('A')` only draws it again,
  // `openHelp('A', 'x')` adds an entry, and an anchor alone adds one for the page that is current.
  // Without a topic or anchor, the last entry is shown again.
  const current = engine.history[engine.position]
  if (topic !== undefined && !engine.topics.has(topic)) navigate()
  else if (topic !== undefined && (anchor !== undefined || current?.id !== topic)) {
    navigate(topic, anchor)
  } else if (topic === undefined && anchor !== undefined && current?.id !== undefined) {
    navigate(current.id, anchor)
  } else {
    // `render` leaves the search box alone, so it is emptied here; `navigate` does that by way of
    // `showEntry`.
    search.value = ''
    render()
  }
  // Comes after `root.hidden = false`, because an element that is hidden can't take the focus.
  search.focus()
}

export function openReference(reference: string): void {
  openHelp(...splitReference(reference))
}

export function closeHelp(): void {
  if (!frame) return
  endSpot()
  hideFrame()
  // The stored element is forgotten even if it can't be used. The program may have removed it in
  // the meantime, hence the check that it is still in the page.
  const { returnFocus } = engine
  engine.returnFocus = null
  if (returnFocus instanceof HTMLElement && returnFocus.isConnected) {
    returnFocus.focus({ preventScroll: true })
  }
}

/** Goes to a page, or to the contents; what lay ahead is forgotten. */
export function navigate(id?: string, anchor?: string): void {
  // With four entries and position 1, entries 2 and 3 are dropped, the new one becomes entry 2 and
  // the position follows it.
  engine.history.splice(engine.position + 1, Infinity, { id, anchor })
  engine.position = engine.history.length - 1
  showEntry()
}

/** Back for -1, forward for 1. */
export function go(step: -1 | 1): void {
  const position = engine.position + step
  // A step past either end leaves both the position and the page as they are.
  if (position < 0 || position >= engine.history.length) return
  engine.position = position
  showEntry()
}

/**
 * Any move through the history ends a search. Setting the value from code fires no `input` event,
 * so `searched` doesn't run and `render` has to be called here.
 */
function showEntry(): void {
  if (frame) frame.search.value = ''
  render()
}

/** Shows where the history stands. */
export function render(): void {
  if (!frame) return
  const { body, back, forward } = frame
  const { history, position, topics } = engine
  // Must be asked before the content is replaced, since removing the focused element takes the
  // focus away with it.
  const hadFocus = hasFocus()
  back.disabled = position <= 0
  forward.disabled = position >= history.length - 1
  // An empty history, an entry without an id and an id that no topic has all end up at the
  // contents.
  const { id, anchor } = history[position] ?? {}
  const topic = id === undefined ? undefined : topics.get(id)
  if (!topic) {
    body.replaceChildren(...renderHome())
    body.scrollTop = 0
  } else {
    const article = el('article')
    article.innerHTML = topic.html
    showPictures(article)
    const hasTitle = article.firstElementChild?.tagName === 'H1'
    const way = el(
      'p',
      { class: 'help-way' },
      link('Contents', { 'data-nav': 'home' }),
      ` › ${topic.section ?? ''}`,
    )
    const title = hasTitle ? [] : [el('h1', { text: topic.title })]
    body.replaceChildren(way, ...title, article, ...related(topic.id, topic.section))
    // `CSS.escape` lets an id such as "2d" stand in a selector, which couldn't start with a digit
    // otherwise. The search stays within the article, so an equal id elsewhere in the window isn't
    // hit. Marking needs the article to be in the page already, because it scrolls.
    const heading = anchor && article.querySelector(`#${CSS.escape(anchor)}`)
    if (heading) mark(heading)
    else body.scrollTop = 0
  }
  if (hadFocus) keepFocus()
}

/** The control that was pressed may be gone, and its keys would go to the drawing. */
function keepFocus(): void {
  const { activeElement } = document
  // The second case is a button that `render` has just disabled, such as Back after it has led to
  // the first entry.
  if (!hasFocus() || activeElement?.matches(':disabled')) frame?.body.focus()
}

function showPictures(article: HTMLElement): void {
  // The base has to be an absolute address, since `new URL` throws on a relative one.
  const base = engine.adapter?.imgBase ?? new URL('./help/', import.meta.url).href
  for (const picture of article.querySelectorAll('img')) {
    // The attribute is read, not the `src` property, which would already be resolved against the
    // address of the window.
    const address = picture.getAttribute('src') ?? ''
    // An address with a scheme or a leading slash stays as written; one like "img/a.png" is
    // resolved against the base.
    if (!/^([a-z]+:|\/)/i.test(address)) picture.src = new URL(address, base).href
    picture.loading = 'lazy'
  }
}

function mark(heading: Element): void {
  heading.scrollIntoView({ block: 'start' })
  heading.classList.add('help-marked')
  // If another page is drawn before the time is up, the timer only changes a heading that is no
  // longer shown.
  setTimeout(() => heading.classList.remove('help-marked'), MARKED_MS)
}

function related(id: string, section: string): HTMLElement[] {
  // The page itself is taken out before the cut, so it doesn't use up a place: in a section of
  // eight topics, seven remain and six are listed. An unknown section gives no list.
  const others = engine.data.sections
    .find(({ title }) => title === section)
    ?.topics.filter((other) => other !== id)
    .slice(0, MOST_RELATED)
  if (!others?.length) return []
  return [
    el('nav', { class: 'help-related' }, el('h2', { text: `More in ${section}` }), list(others)),
  ]
}

const list = (ids: readonly string[]) =>
  el(
    'ul',
    null,
    ids.map((id) => el('li', null, link(titleOf(id), { 'data-topic': id }))),
  )

function renderHome(): HTMLElement[] {
  const { adapter, data } = engine
  const tours = (data.tours ?? []).map(({ id, title, description }) =>
    el(
      'button',
      { type: 'button', class: 'help-tour', 'data-tour': id },
      el('strong', { text: title }),
      description && el('span', { text: description }),
    ),
  )
  return [
    el('h1', { text: `${adapter?.appName ?? ''} help`.trim() }),
    el('p', {
      text: 'Search above, pick a topic, or take a guided tour. Press F1 over any control for its topic.',
    }),
    ...(tours.length ? [el('h2', { text: 'Guided tours' }), ...tours] : []),
    ...data.sections.flatMap(({ title, topics }) => [el('h2', { text: title }), list(topics)]),
  ]
}

// Searching

/** Follows the search box. */
export function searched(): void {
  // A query of nothing but spaces counts as empty. Searching never touches the history, so
  // emptying the box brings back the page that was there before.
  const query = frame?.search.value.trim()
  if (query) showResults(query)
  else render()
}

/**
 * Read from the page at each key press, so it is empty whenever something other than results is
 * shown.
 */
const results = () => [...(frame?.body.querySelectorAll<HTMLElement>('[role="option"]') ?? [])]

function showResults(query: string): void {
  if (!frame) return
  const found = searchHelp(engine.data.index, query, { limit: MOST_RESULTS })
  const entries = found.map(({ id }) =>
    el(
      'li',
      { role: 'presentation' },
      el(
        'button',
        { type: 'button', role: 'option', 'data-topic': id, onkeydown: resultKey },
        el('strong', { text: titleOf(id) }),
        el('span', { text: engine.topics.get(id)?.section ?? '' }),
      ),
    ),
  )
  frame.body.replaceChildren(
    entries.length
      ? el(
          'ol',
          { class: 'help-results', role: 'listbox', 'aria-label': 'Search results' },
          entries,
        )
      : el('p', { text: `No topics match “${query}”.` }),
  )
  frame.body.scrollTop = 0
}

export function searchKey(event: KeyboardEvent): void {
  const [first] = results()
  // While an input method is composing, Enter and the arrows belong to it and not to the results.
  if (!first || event.isComposing) return
  if (event.key === 'Enter') first.click()
  else if (event.key === 'ArrowDown') first.focus()
  else return
  event.preventDefault()
}

function resultKey(event: KeyboardEvent): void {
  const entries = results()
  const place = entries.indexOf(event.currentTarget as HTMLElement)
  // Down on the last result stays there. Up on the first finds nothing at index -1 and returns to
  // the search box. The key's default is prevented in both cases, so the list doesn't scroll as
  // well.
  if (event.key === 'ArrowDown') entries[place + 1]?.focus()
  else if (event.key === 'ArrowUp') (entries[place - 1] ?? frame?.search)?.focus()
  else return
  event.preventDefault()
}

/**
 * Scrolls within what is shown and adds nothing to the history, unlike `navigate` with an anchor.
 */
export function scrollToAnchor(anchor: string): void {
  frame?.body
    .querySelector(`#${CSS.escape(anchor)}`)
    ?.scrollIntoView({ block: 'start', behavior: reducesMotion() ? 'auto' : 'smooth' })
}

/** Tells something at the top of the help, for a moment. */
export function notice(text: string): void {
  if (!isHelpOpen()) openHelp()
  // The window may have been open but folded, in which case `openHelp` wasn't called to unfold it.
  fold(false)
  const line = el('p', { class: 'help-notice', role: 'status', text })
  // The line isn't part of the history: drawing a page or results removes it early, and the
  // timer's `remove` then does nothing.
  frame?.body.prepend(line)
  if (frame) frame.body.scrollTop = 0
  setTimeout(() => line.remove(), NOTICE_MS)
}
