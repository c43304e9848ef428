/** Long work in stages: each runs as a step generator whose progress is a part of the whole. */
import type { Steps } from '../model/steps.ts'

/** Runs a stage, its progress from 0 to 1 shown as `from` to `to`. */
export function* phase<Result>(stage: Steps<Result>, from: number, to: number): Steps<Result> {
  for (;;) {
    const step = stage.next()
    if (step.done) return step.value
    yield step.value === undefined ? undefined : from + (to - from) * step.value
  }
}

/** So many are sorted at once without being felt. */
const RUN = 4096

/** A stable sort that pauses; what is in order already takes one look. */
export function* sortSteps<Item>(
  items: readonly Item[],
  compare: (a: Item, b: Item) => number,
): Steps<Item[]> {
  const first: Item[][] = []
  for (let start = 0; start < items.length; start += RUN) {
    first.push(items.slice(start, start + RUN).sort(compare))
    yield
  }
  let runs = first
  while (runs.length > 1) {
    const merged: Item[][] = []
    for (let i = 0; i < runs.length; i += 2) {
      merged.push(i + 1 < runs.length ? yield* mergeSteps(runs[i], runs[i + 1], compare) : runs[i])
    }
    runs = merged
  }
  return runs[0] ?? []
}

function* mergeSteps<Item>(
  left: Item[],
  right: Item[],
  compare: (a: Item, b: Item) => number,
): Steps<Item[]> {
  if (compare(left[left.length - 1], right[0]) <= 0) return left.concat(right)
  const merged: Item[] = []
  let l = 0
  let r = 0
  while (l < left.length && r < right.length) {
    merged.push(compare(left[l], right[r]) <= 0 ? left[l++] : right[r++])
    if (merged.length % (4 * RUN) === 0) yield
  }
  while (l < left.length) merged.push(left[l++])
  while (r < right.length) merged.push(right[r++])
  return merged
}
