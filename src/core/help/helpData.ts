/** The guide as the window reads it: pages, tours, and what connects both with the controls. */
import type { IndexEntry } from './search.ts'

export interface HelpSection {
  readonly id: string
  readonly title: string
  readonly topics: readonly string[]
}

export interface HelpTopic {
  readonly id: string
  readonly title: string
  /** The title of the section that lists it. */
  readonly section: string
  readonly keywords: readonly string[]
  /** Made by the build from the program's own pages, so it may go into the window as it is. */
  readonly html: string
  readonly text: string
}

export interface TourStep {
  readonly target: string
  readonly title?: string
  readonly text?: string
  /** What leads on by itself: "click" on the control, or "event:" and what the program reports. */
  readonly advanceOn?: string
  /** The preferred side of the control; the best one otherwise. */
  readonly placement?: string
}

export interface Tour {
  readonly id: string
  readonly title: string
  readonly description?: string
  readonly steps: readonly TourStep[]
}

export interface HelpData {
  readonly sections: readonly HelpSection[]
  readonly topics: readonly HelpTopic[]
  readonly tours?: readonly Tour[]
  readonly index: readonly IndexEntry[]
  /** The selector of each control that the guide can show. */
  readonly targets?: Readonly<Record<string, string>>
  /** The page on each control, by its selector, and on each dialog, by "dialog:" and its title. */
  readonly context?: Readonly<Record<string, string>>
}

/** A page, and perhaps a heading in it: "layers" or "layers/new-layers". */
export function splitReference(reference: string): [topic: string, anchor: string | undefined] {
  const [topic, anchor] = reference.split('/')
  return [topic, anchor || undefined]
}
