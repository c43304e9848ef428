/**
 * Formatted text as the tree that its editor shows and the page changes as the user types: read back into a
 * model, with places in the tree turned into positions among its cells, and the other way round.
 */
import {
  type MTextModel,
  type Paragraph,
  type RunProps,
  type Stack,
  type StackRun,
  sameProps,
} from './mtextModel.ts'

/** What is needed of a page's node. */
export interface TreeItem {
  readonly nodeType: number
  readonly nodeValue: string | null
  readonly parentNode: TreeItem | null
  readonly childNodes: ArrayLike<TreeItem>
}

interface TreeElement extends TreeItem {
  readonly tagName: string
  getAttribute(name: string): string | null
}

/** An offset counts characters in a text piece, children in an element. */
export type TreePoint = readonly [item: TreeItem, offset: number]

/** What the editor marks its elements with. Atoms can't be typed in and count as one cell. */
export const MARKS = {
  props: 'data-p',
  align: 'data-align',
  raw: 'data-raw',
  stack: 'data-stack',
  blank: 'data-nbsp',
  tab: 'data-tab',
} as const

const isElement = (item: TreeItem): item is TreeElement => item.nodeType === 1
const isTextPiece = (item: TreeItem): boolean => item.nodeType === 3
const isTagged = (item: TreeItem, ...tags: string[]): boolean =>
  isElement(item) && tags.includes(item.tagName.toUpperCase())
const isParagraph = (item: TreeItem): item is TreeElement => isTagged(item, 'DIV', 'P')
const isLineBreak = (item: TreeItem): boolean => isTagged(item, 'BR')
const isAtom = (item: TreeElement): boolean =>
  [MARKS.raw, MARKS.stack, MARKS.blank, MARKS.tab].some((mark) => item.getAttribute(mark) !== null)

function alignOf(paragraph: TreeElement): number | null {
  const mark = paragraph.getAttribute(MARKS.align)
  return mark && ['0', '1', '2'].includes(mark) ? Number(mark) : null
}

/** The properties that hold at an item; `base` outside every run. */
function propsAt(root: TreeItem, base: RunProps, item: TreeItem): RunProps {
  for (let at: TreeItem | null = item; at && at !== root; at = at.parentNode) {
    const mark = isElement(at) ? at.getAttribute(MARKS.props) : null
    if (mark !== null) return propsIn(parsed(mark), base) ?? base
  }
  return base
}

/** A mark may come from elsewhere than the editor: it must never keep text from being read. */
function parsed(mark: string): unknown {
  try {
    return JSON.parse(mark)
  } catch {
    return null
  }
}

/** Null unless every property is there and of the kind it has in `like`. */
function propsIn(value: unknown, like: RunProps): RunProps | null {
  if (!isRecord(value)) return null
  const isSound = Object.entries(like).every(([name, known]) => {
    const given = value[name]
    if (name === 'font') return given === null || typeof given === 'string'
    if (name === 'color') return given === null || isColor(given)
    return typeof given === typeof known
  })
  return isSound ? (value as unknown as RunProps) : null
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}

function isColor(value: unknown): boolean {
  if (!isRecord(value)) return false
  const { aci, rgb } = value
  if (rgb === undefined) return Number.isInteger(aci)
  return Array.isArray(rgb) && rgb.length === 3 && rgb.every(Number.isInteger)
}

function stackIn(value: unknown, like: RunProps): StackRun | null {
  if (!isRecord(value) || !isRecord(value.stack)) return null
  const { a, b, type } = value.stack
  const props = propsIn(value.props, like)
  if (!props || typeof a !== 'string' || typeof b !== 'string') return null
  return ['/', '#', '^'].includes(type as string)
    ? { stack: { a, b, type: type as Stack['type'] }, props }
    : null
}

export interface ReadText extends Pick<MTextModel, 'paras'> {
  /** The position of each point that was asked for. */
  at: number[]
}

export function readEditor(
  root: TreeItem,
  base: RunProps,
  points: readonly TreePoint[] = [],
): ReadText {
  return new Reader(root, base, points).read()
}

class Reader {
  private readonly paras: Paragraph[] = []
  private position = 0
  private readonly found: (number | undefined)[]
  private readonly root: TreeItem
  private readonly base: RunProps
  private readonly points: readonly TreePoint[]

  constructor(root: TreeItem, base: RunProps, points: readonly TreePoint[]) {
    this.root = root
    this.base = base
    this.points = points
    this.found = points.map(() => undefined)
  }

  read(): ReadText {
    const { root, paras } = this
    // Whatever stands beside the paragraphs makes one of its own.
    let isStray = false
    this.eachChild(root, (child, isLast) => {
      if (isParagraph(child)) {
        isStray = false
        this.startParagraph(alignOf(child))
        this.walk(child)
        return
      }
      if (!isStray) this.startParagraph(null)
      isStray = true
      this.visit(child, isLast)
    })
    if (!paras.length) this.startParagraph(null)
    return { paras, at: this.found.map((position) => position ?? this.position) }
  }

  private eachChild(element: TreeItem, visit: (child: TreeItem, isLast: boolean) => void): void {
    const { childNodes } = element
    for (let i = 0; i < childNodes.length; i++) {
      this.resolve(([item, offset]) => item === element && offset === i)
      visit(childNodes[i], i === childNodes.length - 1)
    }
  }

  private walk(element: TreeItem): void {
    this.eachChild(element, (child, isLast) => this.visit(child, isLast))
    this.resolve(([item, offset]) => item === element && offset >= element.childNodes.length)
  }

  private resolve(isHere: (point: TreePoint) => boolean): void {
    this.points.forEach((point, i) => {
      if (this.found[i] === undefined && isHere(point)) this.found[i] = this.position
    })
  }

  private get align(): number | null {
    return this.paras.at(-1)?.align ?? null
  }

  private startParagraph(align: number | null): void {
    if (this.paras.length) this.position += 1
    this.paras.push({ align, runs: [] })
  }

  private addText(text: string, props: RunProps): void {
    const runs = this.paras.at(-1)!.runs
    const last = runs.at(-1)
    if (last && 'text' in last && sameProps(last.props, props)) last.text += text
    else runs.push({ text, props: { ...props } })
    this.position += text.length
  }

  private visit(item: TreeItem, isLast: boolean): void {
    if (isTextPiece(item)) this.readPiece(item)
    else if (!isElement(item)) return
    else if (isAtom(item)) this.readAtom(item)
    else if (isLineBreak(item)) {
      // At the end it only gives the line its height.
      if (!isLast) this.startParagraph(this.align)
    } else {
      if (isParagraph(item)) this.startParagraph(alignOf(item) ?? this.align)
      this.walk(item)
    }
  }

  private readPiece(piece: TreeItem): void {
    const source = piece.nodeValue ?? ''
    const kept = (text: string) => text.replace(/[\r\n]/g, '')
    this.points.forEach(([item, offset], i) => {
      if (item === piece) this.found[i] = this.position + kept(source.slice(0, offset)).length
    })
    // The page types such blanks in place of several spaces; a real one is an atom.
    const text = kept(source).replaceAll('\u00a0', ' ')
    if (text) this.addText(text, propsAt(this.root, this.base, piece))
  }

  private readAtom(atom: TreeElement): void {
    this.resolve(([item, offset]) => isWithin(item, atom) && (item !== atom || offset === 0))
    const runs = this.paras.at(-1)!.runs
    const raw = atom.getAttribute(MARKS.raw)
    const stack = atom.getAttribute(MARKS.stack)
    if (raw !== null) {
      runs.push({ raw })
      this.position += 1
    } else if (stack !== null) {
      const run = stackIn(parsed(stack), this.base)
      if (run) {
        runs.push(run)
        this.position += 1
      } else this.walk(atom)
    } else {
      const character = atom.getAttribute(MARKS.tab) === null ? '\u00a0' : '\t'
      this.addText(character, propsAt(this.root, this.base, atom))
    }
    // A boundary on the atom itself, behind its content.
    this.resolve(([item]) => item === atom)
  }
}

function isWithin(item: TreeItem, element: TreeItem): boolean {
  let at: TreeItem | null = item
  while (at && at !== element) at = at.parentNode
  return at !== null
}

/** Where a position is in a tree that the editor has just written. */
export function domPointAt(root: TreeItem, position: number): TreePoint {
  const paragraphs = Array.from(root.childNodes).filter(isParagraph)
  let passed = 0

  const search = (element: TreeItem): TreePoint | null => {
    for (let i = 0; i < element.childNodes.length; i++) {
      const child = element.childNodes[i]
      if (isTextPiece(child)) {
        const { length } = child.nodeValue ?? ''
        if (position <= passed + length) return [child, position - passed]
        passed += length
        continue
      }
      if (!isElement(child) || isLineBreak(child)) continue
      if (isAtom(child)) {
        if (position === passed) return [element, i]
        passed += 1
        continue
      }
      const found = search(child)
      if (found) return found
    }
    return null
  }

  for (const [i, paragraph] of paragraphs.entries()) {
    if (i > 0) passed += 1
    const found = search(paragraph)
    if (found) return found
    if (position <= passed || i === paragraphs.length - 1) {
      const children = Array.from(paragraph.childNodes)
      return [paragraph, children.filter((child) => !isLineBreak(child)).length]
    }
  }
  return [root, root.childNodes.length]
}
