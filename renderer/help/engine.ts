/**
 * What the parts of the help share: the one guide of the page, the window that shows it, the tour that runs.
 * The help knows the program only through its adapter.
 */
import type { HelpData, HelpTopic, Tour, TourStep } from '../../src/core/help/helpData.ts'

/** A selector, or what finds the control. */
export type Target = string | (() => Element | null | undefined)

export interface HelpAdapter {
  appName?: string
  data?: HelpData
  /** Finds the program's controls, before those that the guide names itself. */
  targets?: { get(id: string): Target | undefined }
  /** Brings a control into sight before it is looked for. */
  prepare?: Readonly<Record<string, () => Promise<unknown>>>
  /** What can be shown in place of a control that is hidden. */
  fallback?(id: string, element: Element | null): Element | null | undefined
  getPref?(key: 'help.welcomeShown'): unknown
  setPref?(key: 'help.welcomeShown', value: true): unknown
  openUrl?(address: string): void
  /** Where the help window begins, in pixels from the top. */
  top?(): number
  /** What the addresses of pictures are relative to. */
  imgBase?: string
  /** The page for F1 over something that has none. */
  home?: string
  /** The page on an element that doesn't name one itself. */
  contextOf?(element: Element): string | null | undefined
  /** Where help lies: an open dialog covers all that is outside it. */
  container?(): Element
}

interface HistoryEntry {
  /** None for the contents. */
  readonly id?: string
  readonly anchor?: string
}

export interface Spotlight {
  element: Element | null
  readonly ring: HTMLElement
  readonly popover: HTMLElement
  /** The step that it belongs to; none when a link asked where a control is. */
  readonly step: TourStep | null
  frame: number
  timer: ReturnType<typeof setTimeout> | undefined
  isSearching: boolean
}

const NO_DATA: HelpData = { sections: [], topics: [], index: [] }

export const engine = {
  adapter: null as HelpAdapter | null,
  data: NO_DATA,
  topics: new Map<string, HelpTopic>(),
  history: [] as HistoryEntry[],
  position: -1,
  spotlight: null as Spotlight | null,
  tour: null as { readonly tour: Tour; step: number } | null,
  /** Outside the window until the pointer has moved. */
  pointer: { x: -1, y: -1 },
  returnFocus: null as Element | null,
}

export function adopt(adapter: HelpAdapter): void {
  engine.adapter = adapter
  engine.data = adapter.data ?? NO_DATA
  engine.topics = new Map(engine.data.topics.map((topic) => [topic.id, topic]))
}

export const container = (): Element => engine.adapter?.container?.() ?? document.body

export const findTour = (id: string) => engine.data.tours?.find((tour) => tour.id === id)

/** Marks what belongs to the help, so that F1 never asks the help about itself. */
export const OWN = 'data-kelvane-help'
export const isOwn = (element: Element) => element.closest(`[${OWN}]`) !== null
