/** The review round of each drawing: what its markups suggest until one is used or typed, then that. */
import type { Markup } from '../../src/core/markups/markups.ts'
import {
  defaultRound,
  isPassed,
  type RoundList,
  recallRound,
  rememberRound,
  roundLabel,
  roundOf,
  useRound,
} from '../../src/core/markups/rounds.ts'
import type { DocState } from '../app/docState.ts'
import { applySetting, storeSetting } from '../app/settings.ts'
import { drawingKey, unitKey } from '../app/units.ts'
import { markedSpaces } from './lists.ts'

export class RoundMemory {
  private rounds: RoundList = []
  /** What was used or typed in this run. */
  private readonly tabRounds = new WeakMap<DocState, string>()
  /** The markups there were when the drawing was first shown: those added since are of the round they suggest. */
  private readonly firstMarkups = new WeakMap<DocState, readonly Markup[]>()
  private readonly changed: () => void

  constructor(changed: () => void) {
    this.changed = changed
    applySetting('markup.round', (rounds) => {
      this.rounds = rounds
      changed()
    })
  }

  of(tab: DocState): string {
    const suggested = defaultRound(this.first(tab))
    return roundOf(this.known(tab), drawingKey(tab), this.tabRounds.get(tab) ?? '', suggested)
  }

  private first(tab: DocState): readonly Markup[] {
    let markups = this.firstMarkups.get(tab)
    if (!markups) {
      markups = markedSpaces(tab.doc).flatMap((space) => space.markups)
      this.firstMarkups.set(tab, markups)
    }
    return markups
  }

  /** Without the round of a drawing that came back with answers of a later one. */
  private known(tab: DocState): RoundList {
    const { rounds } = this
    const key = drawingKey(tab)
    const isOver = !this.tabRounds.has(tab) && isPassed(recallRound(rounds, key), this.first(tab))
    return isOver ? rememberRound(rounds, key, '') : rounds
  }

  /** The round stored or kept for a drawing, empty when there is none. */
  kept(tab: DocState): string {
    return recallRound(this.known(tab), drawingKey(tab)) || (this.tabRounds.get(tab) ?? '')
  }

  /** An empty label gives the drawing back the round that its markups suggest. */
  set(tab: DocState, typed: string): void {
    const label = roundLabel(typed)
    if (label) this.tabRounds.set(tab, label)
    else this.tabRounds.delete(tab)
    this.store(rememberRound(this.rounds, drawingKey(tab), label))
  }

  /** A drawing stays in the first round that is used in it. */
  use(tab: DocState, label: string): void {
    if (!label) return
    const rounds = useRound(this.known(tab), drawingKey(tab), label)
    const isFirst = !this.tabRounds.has(tab)
    if (isFirst) this.tabRounds.set(tab, label)
    if (rounds !== this.rounds) this.store(rounds)
    // A drawing without a file has nothing to store, and yet another round to show.
    else if (isFirst) this.changed()
  }

  /** The round goes with the drawing, whatever the file it was saved to had. */
  saved(tab: DocState, label: string): void {
    if (!label) return
    this.tabRounds.set(tab, label)
    const key = unitKey(tab.file)
    if (key && recallRound(this.rounds, key) !== label) {
      this.store(rememberRound(this.rounds, key, label))
    }
  }

  private store(rounds: RoundList): void {
    this.rounds = rounds
    storeSetting('markup.round', rounds)
    this.changed()
  }
}
