/** The review round of each drawing: what its markups suggest until one is used or typed, then that. */
import {
  defaultRound,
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
  /** What the markups suggested when the drawing was first shown: those added since are of that round. */
  private readonly tabDefaults = new WeakMap<DocState, string>()
  private readonly changed: () => void

  constructor(changed: () => void) {
    this.changed = changed
    applySetting('markup.round', (rounds) => {
      this.rounds = rounds
      changed()
    })
  }

  of(tab: DocState): string {
    const { rounds, tabRounds, tabDefaults } = this
    let suggested = tabDefaults.get(tab)
    if (suggested === undefined) {
      suggested = defaultRound(markedSpaces(tab.doc).flatMap(({ markups }) => markups))
      tabDefaults.set(tab, suggested)
    }
    return roundOf(rounds, drawingKey(tab), tabRounds.get(tab) ?? '', suggested)
  }

  /** The round stored or kept for a drawing, empty when there is none. */
  kept(tab: DocState): string {
    return recallRound(this.rounds, drawingKey(tab)) || (this.tabRounds.get(tab) ?? '')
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
    if (!this.tabRounds.has(tab)) this.tabRounds.set(tab, label)
    const rounds = useRound(this.rounds, drawingKey(tab), label)
    if (rounds !== this.rounds) this.store(rounds)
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
