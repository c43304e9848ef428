/**
 * Formatted text written in place: a box over the drawing that shows the text as the drawing does. The page
 * does the typing; formatting changes the text's model, which is then shown anew.
 *
 * What is typed is never lost: leaving the drawing, a save or the end of the window take it in first, and
 * autosave copies hold it as it stands.
 */
import { isForMac, shortcutKey } from '../../../src/core/commandLine/shortcutKey.ts'
import { addEntities, setText } from '../../../src/core/edit/editCommands.ts'
import { getEntity, textStyleOf } from '../../../src/core/model/document.ts'
import { makeMText } from '../../../src/core/model/entities.ts'
import type { Draft, Session } from '../../../src/core/model/session.ts'
import type { DisplayView, MTextEntity, Point } from '../../../src/core/model/types.ts'
import { worldToScreen } from '../../../src/core/scene/displayView.ts'
import { faceOf } from '../../../src/core/scene/styles.ts'
import { lettersHeight } from '../../../src/core/text/lettersHeight.ts'
import { parseMText, serializeMText } from '../../../src/core/text/mtext.ts'
import { type EditedText, insertLines, toggleMText } from '../../../src/core/text/mtextEditing.ts'
import { BESIDE_LETTER } from '../../../src/core/text/mtextLayout.ts'
import {
  isRawRun,
  isStackRun,
  type MTextModel,
  type OwnLook,
  ownProps,
  type Run,
  type RunProps,
  sameProps,
  withoutTabs,
} from '../../../src/core/text/mtextModel.ts'
import { domPointAt, MARKS, readEditor, type TreePoint } from '../../../src/core/text/mtextTree.ts'
import { linesOf } from '../../../src/core/text/plainText.ts'
import { shxSubstitute } from '../../../src/core/text/strokeFont.ts'
import type { AppHost } from '../../app/host.ts'
import type { HandOver } from '../../app/place.ts'
import { el } from '../../dialogs/kit.ts'
import { MIDDLE } from '../../viewport/mouseButtons.ts'
import { hintTextHeight } from '../scaleHints.ts'
import { addedToLayer } from '../tool.ts'
import { settleStretched, TextLook } from './look.ts'
import { textToolbar } from './toolbar.ts'

/** Where a new text goes: into a rectangle with this upper left corner. */
export interface NewText {
  p: Point
  width: number
  depth: number
  /** Of its letters. */
  height: number
}

const ALIGNMENTS = ['left', 'center', 'right']
const PARAGRAPHS = 'div, p'
/** What the page itself may wrap text in; its look would be lost with the next change. */
const FOREIGN = `:not(${PARAGRAPHS}, br, ${Object.values(MARKS)
  .map((mark) => `[${mark}]`)
  .join(', ')})`
/** The text's own, whatever the window does with them elsewhere. */
const EDITING_KEYS = /^[acvxyz]$/i

type Edit = (model: MTextModel, a: number, b: number) => EditedText | null

/** What an undo gives back. */
interface TextState {
  readonly paras: MTextModel['paras']
  readonly base: RunProps
  /** What is selected, as positions among the cells. */
  readonly a: number
  readonly b: number
  readonly attach: number
}

/** What the editor changes of a text. */
type Written = Pick<MTextEntity, 'text' | 'height' | 'attach' | 'p'>

/** What was last typed, and the caret after it. */
interface Typing {
  readonly kind: string
  readonly node: Node | null
  readonly offset: number
}

let opened: MTextEditor | null = null

export const isEditingMText = () => opened !== null

/** Takes in what the open editor holds. While the drawing is saved, the typing goes on. */
export function commitMText(why?: HandOver): void {
  if (why === 'save') opened?.takeIn()
  else opened?.commit()
}

/** Opens an editor on a text, or for a new one. */
export function openMTextEditor(app: AppHost, ent: MTextEntity): MTextEditor
export function openMTextEditor(app: AppHost, ent: null, opts: NewText): MTextEditor
export function openMTextEditor(
  app: AppHost,
  ent: MTextEntity | null,
  opts?: NewText,
): MTextEditor {
  commitMText()
  opened = new MTextEditor(app, ent, opts ?? null)
  opened.open()
  return opened
}

export class MTextEditor {
  attach: number
  private readonly app: AppHost
  /** The drawing it was opened in. */
  private readonly session: Session
  /** The text as the drawing has it, or had it until it was emptied; null for a new one. */
  private ent: MTextEntity | null
  private readonly newAt: NewText | null
  /** As it was on opening: the text doesn't follow the drawing. */
  private readonly view: DisplayView
  private readonly zoom: number
  private readonly turn: number
  readonly own: Required<OwnLook>
  /** Of the letters, when the editor opens. */
  readonly height: number
  /** Of text outside every run. Its height is that of the object. */
  private base: RunProps
  private look: TextLook
  private readonly box: HTMLElement
  private readonly tools: HTMLElement
  private readonly outer: HTMLElement
  private readonly listening = new AbortController()
  private readonly sizes = new ResizeObserver(() => this.placeTools())
  /** As it was written when the drawing and the editor last held the same. */
  private stored!: Written
  /** The page's own undo knows nothing of what was formatted, and goes on in other fields. */
  private readonly past: TextState[] = []
  private readonly future: TextState[] = []
  /** As it was before what the page is about to change. */
  private before: TextState | null = null
  private typing: Typing | null = null
  /** As it was before a composition took the place of several pieces of text. */
  private composedOver: TextState | null = null
  /** The value that a field of the toolbar had when it was last left alone. */
  private fieldValue = ''
  /** What was last selected in the text: a control that takes the focus still works on it. */
  private saved: Range | null = null

  constructor(app: AppHost, ent: MTextEntity | null, newAt: NewText | null) {
    const { vp, session, doc } = app
    this.app = app
    this.session = session
    this.ent = ent
    this.newAt = newAt
    this.attach = ent?.attach || 1
    this.view = vp.view
    this.zoom = vp.view.zoom
    this.turn = -(vp.view.rot ?? 0)
    const style = textStyleOf(doc, ent?.style)
    // Shape fonts are never bold.
    const font = shxSubstitute(style?.fontFile || style?.font) ? 'Arial' : faceOf(style)
    const height = (ent ?? newAt)?.height || 1
    const { bold = false, italic = false } = style ?? {}
    this.own = { height, widthFactor: style?.widthFactor || 1, bold, italic, font }
    this.height = ent ? lettersHeight(ent) : height
    this.base = ownProps(this.own)
    this.look = this.lookOf(this.base)
    this.box = this.textBox()
    this.tools = textToolbar(this, doc)
    this.tools.addEventListener('keydown', (event) => this.keyInTools(event))
    for (const type of ['focusin', 'change']) {
      this.tools.addEventListener(type, ({ target }) => {
        this.fieldValue = (target as HTMLInputElement).value
      })
    }
    // Shift+Tab leads from the text to its tools, as Tab types.
    this.outer = el('div', { class: 'mtext-editor' }, this.tools, this.box)
  }

  private lookOf(base: RunProps): TextLook {
    const { app, ent, zoom } = this
    const lineSpacing = ent?.lineSpacing || 1
    return new TextLook(textStyleOf(app.doc, ent?.style), { zoom, lineSpacing, base })
  }

  private textBox(): HTMLElement {
    const box = el('div', {
      class: 'mtext-box',
      contenteditable: 'true',
      spellcheck: 'false',
      role: 'textbox',
      'aria-multiline': 'true',
      'aria-label': 'Text',
      onkeydown: (event: KeyboardEvent) => this.key(event),
      // A field of the toolbar, or a dialog, had the page's selection: the text would have none, or its start.
      onfocus: () => {
        if (this.saved) this.selectRange(this.saved)
      },
      onbeforeinput: (event: InputEvent) => this.beforeInput(event),
      oninput: (event: InputEvent) => {
        this.remember(this.before)
        this.before = null
        if (!event.isComposing) this.tidy()
        this.keepTyping(event.inputType)
      },
      oncompositionstart: () => {
        this.announce(TYPED)
        const range = this.range()
        this.composedOver = range && !range.collapsed && !isInText(range) ? this.before : null
        if (this.composedOver) this.replace('', range)
      },
      oncompositionend: ({ data }: CompositionEvent) => {
        if (this.composedOver && data) {
          const { paras, a, b } = this.composedOver
          this.rewrite(() => insertLines({ paras, base: this.base }, a, b, data))
        } else this.tidy()
        this.keepTyping(TYPED)
      },
      onpaste: (event: ClipboardEvent) => {
        event.preventDefault()
        this.insertPlain(event.clipboardData)
      },
      // Text moved by the pointer would bring its page elements along.
      ondragstart: (event: DragEvent) => event.preventDefault(),
      ondrop: (event: DragEvent) => this.drop(event),
    })
    this.look.dressBox(box)
    const width = (this.ent ?? this.newAt)?.width ?? 0
    if (width > 0) {
      const beside = BESIDE_LETTER * this.own.height * this.own.widthFactor
      box.style.width = `${width * this.zoom}px`
      box.style.setProperty('--beside', `${beside * this.zoom}px`)
    }
    return box
  }

  open(): void {
    const { box, outer } = this
    const { signal } = this.listening
    const { vp } = this.app
    const text = this.ent?.text ?? ''
    this.render(parseMText(text, this.own))
    this.stored = this.written()
    this.session.draft = () => this.draft()
    document.body.append(outer)
    settleStretched(box)
    this.place()
    this.sizes.observe(box)

    document.addEventListener('selectionchange', () => this.keepSelection(), { signal })
    // That event waits for the next frame, and the toolbar may be used before.
    box.addEventListener('focusout', () => this.keepSelection(), { signal })
    const press = ({ target, button }: PointerEvent) => {
      const onlyPans = target === vp.canvas && button === MIDDLE
      // A save that was begun from here may have questions.
      const onlyAnswers = (target as Element).closest('dialog') !== null
      if (!onlyPans && !onlyAnswers && !outer.contains(target as Node)) this.commit()
    }
    // At once: of a double click that opened the editor, the second press lies beside it.
    addEventListener('pointerdown', press, { capture: true, signal })
    this.selectCells(Infinity, Infinity)
  }

  /** 0 to 2, from the left and from the top. */
  private get attached(): { column: number; row: number } {
    return { column: (this.attach - 1) % 3, row: Math.floor((this.attach - 1) / 3) }
  }

  /** A new text stays in its rectangle, however it is attached. */
  private get insertion(): Point {
    const { ent, newAt, attached } = this
    if (!newAt) return ent!.p
    const { p, width, depth } = newAt
    return { x: p.x + (width * attached.column) / 2, y: p.y - (depth * attached.row) / 2 }
  }

  /** Puts the attachment point on the insertion point. */
  place(): void {
    const { column, row } = this.attached
    const canvas = this.app.vp.canvas.getBoundingClientRect()
    const at = worldToScreen(this.view, this.insertion)
    this.outer.style.left = `${canvas.left + at.x}px`
    this.outer.style.top = `${canvas.top + at.y}px`
    const turn = this.turn ? `rotate(${this.turn}rad) ` : ''
    this.outer.style.transform = `${turn}translate(${-50 * column}%, ${-50 * row}%)`
    alignText(this.box, column)
    this.placeTools()
  }

  /** Upright above the text, and never out of reach beyond the window's edges. */
  private placeTools(): void {
    const { outer, box, tools } = this
    const gap = 6
    const { left, top, bottom } = box.getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: height } = tools
    const x = Math.max(0, Math.min(left, innerWidth - width))
    const above = top - gap - height
    const y = above >= 0 ? above : Math.max(0, Math.min(bottom + gap, innerHeight - height))
    const frame = new DOMMatrix(getComputedStyle(outer).transform)
    const inWindow = new DOMMatrix().translate(outer.offsetLeft, outer.offsetTop).multiply(frame)
    tools.style.transform = inWindow.inverse().translate(x, y).toString()
  }

  justify(attach: number): void {
    this.remember(this.state())
    this.attach = attach
    this.place()
    this.box.focus({ preventScroll: true })
  }

  // The text as page elements

  render(model: MTextModel): void {
    this.setBase(model.base ?? this.base)
    const elements = model.paras.map(({ runs }) => runs.map(runElement))
    const paragraphs = model.paras.map(({ align }, i) => {
      const own = elements[i]
      const paragraph = el('div', null, own.length ? own : el('br'))
      if (align !== null) alignParagraph(paragraph, align)
      return paragraph
    })
    this.box.replaceChildren(...paragraphs)
    this.look.dress(this.box, model, elements)
    settleStretched(this.box)
  }

  model(): MTextModel {
    const { paras } = readEditor(this.box, this.base)
    return { paras, base: this.base }
  }

  private setBase(base: RunProps): void {
    if (sameProps(base, this.base)) return
    this.base = base
    this.look = this.lookOf(base)
    this.look.dressBox(this.box)
  }

  private written(): Written {
    const { own, attach, insertion: p } = this
    const height = this.base.h
    return { text: serializeMText(this.model(), { ...own, height }), height, attach, p }
  }

  /** What the page has made of a change is shown as it will be stored. */
  private tidy(): void {
    const { box } = this
    const isSound =
      box.firstChild &&
      [...box.childNodes].every((child) => child instanceof Element && child.matches(PARAGRAPHS)) &&
      !box.querySelector(`${FOREIGN}, [${MARKS.props}]:not([style])`) &&
      ![...box.children].some(hasLooseText)
    if (isSound) settleStretched(box)
    else this.rewrite((model, a, b) => ({ model, a, b }))
  }

  private beforeInput(event: InputEvent): void {
    const { inputType, data } = event
    if (inputType.startsWith('format')) event.preventDefault()
    if (inputType.startsWith('history')) {
      event.preventDefault()
      if (inputType === 'historyUndo') this.undo()
      else this.redo()
    }
    if (event.defaultPrevented) return
    // An accent and its letter have been announced together.
    if (inputType !== 'insertCompositionText') this.announce(inputType, data)
    const [target] = event.getTargetRanges()
    const text = inputType === TYPED ? (data ?? '') : ''
    const isForModel = target && (target.collapsed ? text && !isInText(target) : !isInText(target))
    if ((!isForModel && inputType !== 'insertLineBreak') || !event.cancelable) return
    event.preventDefault()
    // The page would give what it joins, or types in the place of a run, styles that are refused.
    if (isForModel) {
      this.replace(text, target)
      this.keepTyping(inputType)
    }
    // The text knows no other end of a line.
    if (inputType === 'insertParagraph' || inputType === 'insertLineBreak') {
      document.execCommand('insertParagraph')
    }
  }

  /** Does what was announced in the page's place. */
  private replace(text: string, range: AbstractRange | null): void {
    this.remember(this.before)
    this.before = null
    this.rewrite((model, a, b) => insertLines(model, a, b, text), range)
  }

  /** From outside comes only text. */
  private insertPlain(data: DataTransfer | null): void {
    const text = linesOf(data?.getData('text/plain') ?? '').join('\n')
    if (text) this.act((model, a, b) => insertLines(model, a, b, text))
  }

  private drop(event: DragEvent): void {
    event.preventDefault()
    const at = document.caretRangeFromPoint(event.clientX, event.clientY)
    if (!at || !this.box.contains(at.startContainer)) return
    this.selectRange(at)
    this.insertPlain(event.dataTransfer)
  }

  // The selection

  private selected(): Range | null {
    const selection = getSelection()
    if (!selection?.rangeCount) return null
    const range = selection.getRangeAt(0)
    return this.box.contains(range.commonAncestorContainer) ? range : null
  }

  private keepSelection(): void {
    this.saved = this.selected()?.cloneRange() ?? this.saved
  }

  private selectRange(range: Range): void {
    const selection = getSelection()
    selection?.removeAllRanges()
    selection?.addRange(range)
    this.saved = range.cloneRange()
  }

  range(): Range | null {
    const range = this.selected()
    if (range || !this.saved) return range
    this.selectRange(this.saved)
    return this.saved
  }

  selectCells(a: number, b: number): void {
    const { box } = this
    box.focus({ preventScroll: true })
    const range = document.createRange()
    const [start, from] = domPointAt(box, a)
    const [end, to] = domPointAt(box, b)
    range.setStart(start as Node, from)
    range.setEnd(end as Node, to)
    this.selectRange(range)
  }

  // Undo

  private state(): TextState {
    const { paras, at } = readEditor(this.box, this.base, pointsOf(this.range()))
    const [a = 0, b = 0] = at
    return { paras, base: this.base, a, b, attach: this.attach }
  }

  private remember(before: TextState | null): void {
    this.typing = null
    if (!before) return
    this.past.push(before)
    this.future.length = 0
  }

  /** Before the page types. What goes on where the last typing ended belongs to its step; each word is one. */
  private announce(kind: string, text: string | null = null): void {
    const { typing } = this
    const { anchorNode, anchorOffset, isCollapsed } = getSelection()!
    const goesOn =
      isCollapsed &&
      text !== ' ' &&
      typing?.kind === kind &&
      typing.node === anchorNode &&
      typing.offset === anchorOffset
    this.before = goesOn ? null : this.state()
  }

  private keepTyping(kind: string): void {
    const { anchorNode, anchorOffset } = getSelection()!
    this.typing = { kind, node: anchorNode, offset: anchorOffset }
  }

  private undo(): void {
    this.goTo(this.past, this.future)
  }

  private redo(): void {
    this.goTo(this.future, this.past)
  }

  private goTo(states: TextState[], others: TextState[]): void {
    const state = states.pop()
    if (!state) return
    others.push(this.state())
    this.typing = null
    this.attach = state.attach
    this.tools.querySelector<HTMLSelectElement>('[data-cmd=attach]')!.value = String(state.attach)
    this.render(state)
    this.place()
    this.selectCells(state.a, state.b)
  }

  // Formatting

  act(fn: Edit): void {
    if (opened !== this) return
    this.remember(this.rewrite(fn))
  }

  /** Answers how it was before, or null when nothing changes. */
  private rewrite(fn: Edit, range: AbstractRange | null = this.range()): TextState | null {
    const whole: TreePoint = [this.box, this.box.childNodes.length]
    const { base } = this
    const { paras, at } = readEditor(this.box, base, [whole, ...pointsOf(range)])
    const [end, from = 0, to = 0] = at
    const edited = fn({ paras, base }, from, to)
    if (!edited) return null
    this.render(edited.model)
    // What has changed the whole text at a caret must not leave it selected: the next letter would replace it.
    const isAll = from === to && edited.a !== edited.b
    const caret = Math.max(0, edited.b - (end - to))
    this.selectCells(isAll ? caret : edited.a, isAll ? caret : edited.b)
    return { paras, base, a: from, b: to, attach: this.attach }
  }

  toggle(key: 'bold' | 'italic' | 'u' | 'o'): void {
    this.act((model, a, b) => toggleMText(model, a, b, key))
  }

  align(align: number): void {
    const range = this.range()
    if (!range) return
    this.remember(this.state())
    for (const paragraph of this.box.querySelectorAll<HTMLElement>(PARAGRAPHS)) {
      if (range.intersectsNode(paragraph)) alignParagraph(paragraph, align)
    }
  }

  // Keys

  key(event: KeyboardEvent): void {
    if (isSave(event)) return
    event.stopPropagation()
    if (event.isComposing) return
    const { key } = event
    const isCommand = isShortcut(event)
    const toggled = ({ b: 'bold', i: 'italic', u: 'u' } as const)[shortcutKey(event).toLowerCase()]
    if (key === 'Escape') this.close()
    else if (isCommand && key === 'Enter') this.commit()
    else if (isCommand && toggled) this.toggle(toggled)
    else if (key === 'Tab' && !event.shiftKey && !isCommand) {
      this.act((model, a, b) => insertLines(model, a, b, '\t'))
    } else if (!this.undoByKey(event) && !isForBrowser(event)) return
    event.preventDefault()
  }

  private undoByKey(event: KeyboardEvent): boolean {
    const key = shortcutKey(event)
    if (!isShortcut(event) || (key !== 'Z' && key !== 'Y')) return false
    if (key === 'Z' && !event.shiftKey) this.undo()
    else this.redo()
    return true
  }

  private keyInTools(event: KeyboardEvent): void {
    if (isSave(event)) return
    event.stopPropagation()
    const field = event.target as HTMLInputElement
    const isBeingTyped = field.value !== this.fieldValue
    if (event.key === 'Escape') this.close()
    else if (isShortcut(event) && event.key === 'Enter') this.commit()
    // To the page, the same number for other text is no change.
    else if (event.key === 'Enter' && field.type === 'text' && !isBeingTyped) {
      field.dispatchEvent(new Event('change', { bubbles: true }))
    } else if ((isBeingTyped || !this.undoByKey(event)) && !isForBrowser(event)) return
    event.preventDefault()
  }

  // The end

  /** Puts the text into the drawing as it stands. */
  takeIn(): void {
    // A number that is still being typed counts.
    const { activeElement } = document
    if (activeElement instanceof HTMLElement && this.tools.contains(activeElement)) {
      activeElement.blur()
      activeElement.focus()
    }
    const ent = this.inDrawing()
    if (ent) {
      const changes = this.changes()
      if (changes) setText(this.session, ent.id, changes)
      this.ent = this.inDrawing() ?? ent
    } else this.ent = this.add() ?? this.ent
    this.stored = this.written()
  }

  commit(): void {
    if (opened !== this) return
    this.takeIn()
    this.close()
  }

  /** Null for a text that is new, or was emptied when the drawing was saved. */
  private inDrawing(): MTextEntity | null {
    const { session, ent } = this
    return ent && (getEntity(session.doc, ent.id) as MTextEntity | null)
  }

  /** What the drawing doesn't have yet of a text that it has. */
  private changes(): Partial<Written> | null {
    const { stored } = this
    const { text, height, attach, p } = this.written()
    const changes: Partial<Written> = {}
    // The codes of what was read may name the old height.
    if (text !== stored.text || height !== stored.height) Object.assign(changes, { text, height })
    if (attach !== stored.attach) Object.assign(changes, { attach, p })
    return Object.keys(changes).length ? changes : null
  }

  private add(): MTextEntity | null {
    const entity = this.made()
    if (!entity) return null
    const { app, session } = this
    app.defaults.textHeight = entity.height
    const [added] = addEntities(session, [entity])
    addedToLayer(app)
    hintTextHeight(app, entity.height)
    return added
  }

  /** A text to add, if anything is written. */
  private made(): MTextEntity | null {
    const { app, ent, newAt } = this
    const { text, height, attach, p } = this.written()
    if (!text.replaceAll('\\P', '').trim()) return null
    if (ent) return { ...ent, text, height, attach, p }
    return makeMText(p, height, text, { ...app.newProps(), width: newAt?.width, attach })
  }

  private draft(): Draft | null {
    const ent = this.inDrawing()
    const changes = ent && this.changes()
    const entity = ent ? changes && { ...ent, ...changes } : this.made()
    return entity && { entity, state: JSON.stringify(this.written()) }
  }

  close(): void {
    if (opened !== this) return
    opened = null
    this.session.draft = null
    this.listening.abort()
    this.sizes.disconnect()
    this.outer.remove()
    this.app.vp.canvas.focus({ preventScroll: true })
  }
}

const TYPED = 'insertText'

function pointsOf(range: AbstractRange | null): TreePoint[] {
  if (!range) return []
  const { startContainer, startOffset, endContainer, endOffset } = range
  return [
    [startContainer, startOffset],
    [endContainer, endOffset],
  ]
}

/** Within one piece of text, of which something stays. */
function isInText(range: AbstractRange): boolean {
  const { startContainer, startOffset, endContainer, endOffset } = range
  const { nodeType, nodeValue } = startContainer
  const isOnePiece = startContainer === endContainer && nodeType === Node.TEXT_NODE
  return isOnePiece && endOffset - startOffset < nodeValue!.length
}

/** With Alt as well, many keyboards type a character. */
function isShortcut({ ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return (ctrlKey || metaKey) && !altKey
}

/** The window saves, and that takes the text in. */
function isSave(event: KeyboardEvent): boolean {
  return isShortcut(event) && !event.shiftKey && shortcutKey(event) === 'S'
}

/** The window's shortcuts don't see these keys: the browser would save or print the page. */
function isForBrowser(event: KeyboardEvent): boolean {
  const key = shortcutKey(event)
  if (isForMac(event, navigator.userAgent)) return false
  return /^F\d+$/.test(key) || (isShortcut(event) && key.length === 1 && !EDITING_KEYS.test(key))
}

function alignParagraph(paragraph: HTMLElement, align: number): void {
  paragraph.setAttribute(MARKS.align, String(align))
  alignText(paragraph, align)
}

function alignText({ style }: HTMLElement, align: number): void {
  style.textAlign = ALIGNMENTS[align]
  style.setProperty('--before', String(align / 2))
}

function runElement(run: Run): HTMLElement {
  const fixed = { contenteditable: 'false' }
  if (isRawRun(run)) {
    const title = 'Formatting code kept as is'
    return el('span', { ...fixed, [MARKS.raw]: run.raw, title, text: run.raw })
  }
  if (isStackRun(run)) {
    const text = `${run.stack.a}/${run.stack.b}`
    return el('span', { ...fixed, [MARKS.stack]: JSON.stringify(run), text })
  }
  const pieces = run.text.split(/([\u00a0\t])/).map((piece) => {
    if (piece === '\t') return el('span', { ...fixed, [MARKS.tab]: '', text: withoutTabs(piece) })
    if (piece !== '\u00a0') return piece
    return el('span', { ...fixed, [MARKS.blank]: '', title: 'Non-breaking space', text: piece })
  })
  return el('span', { [MARKS.props]: JSON.stringify(run.props) }, pieces.filter(Boolean))
}

/** Text beside the runs of a paragraph, which has no height of its own there. */
function hasLooseText({ childNodes, firstElementChild }: Element): boolean {
  if (!firstElementChild || firstElementChild.tagName === 'BR') return false
  return [...childNodes].some(({ nodeType, nodeValue }) => nodeType === Node.TEXT_NODE && nodeValue)
}
