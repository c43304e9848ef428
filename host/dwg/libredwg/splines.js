// SPDX-License-Identifier: GPL-3.0-or-later
//
// The control points of a spline that a DWG keeps by the points it runs through. Other programs write both to a
// DXF, and LibreDWG only the latter, from which each reader would make a curve of its own.

/** @typedef {import('./oldObject.js').Group} Group */

/**
 * The knots and control points of a curve without them, else nothing. It is the cubic whose knots are as far apart
 * as the points, and which has no curvature at an end without a direction.
 *
 * @param {readonly Group[]} groups of a SPLINE
 * @returns {Group[]}
 */
export function controlGroups(groups) {
  /** @param {number} wanted */
  const numbers = (wanted) =>
    groups.flatMap(([code, value]) => (code === wanted ? [Number(value)] : []))
  /** @param {number} code */
  const points = (code) => {
    const [y, z] = [numbers(code + 10), numbers(code + 20)]
    return numbers(code).map((x, i) => [x, y[i], z[i] ?? 0])
  }
  /** A direction of length 0 stands for none. @param {number} code */
  const direction = (code) => points(code).find((vector) => Math.hypot(...vector) > 0)

  const through = points(11)
  const steps = through.slice(1).map((to, i) => distance(to, through[i]))
  const isClosed = through.length > 0 && distance(through[0], through[through.length - 1]) === 0
  const isUsable = steps.length > 0 && steps.every((step) => step > 0 && step < Infinity)
  if (numbers(10).length || isClosed || !isUsable) return []

  const knots = [0]
  for (const [i, step] of steps.entries()) knots.push(knots[i] + step)
  const end = knots[knots.length - 1]
  const [start, arrival] = [direction(12), direction(13)]
  const axes = [0, 1, 2].map((axis) =>
    controlsAlong(
      through.map((point) => point[axis]),
      steps,
      start && start[axis] / Math.hypot(...start),
      arrival && arrival[axis] / Math.hypot(...arrival),
    ),
  )
  return [
    ...[0, 0, 0, ...knots, end, end, end].map((knot) => /** @type {Group} */ ([40, knot])),
    ...axes[0].flatMap((_, i) =>
      axes.map((controls, axis) => /** @type {Group} */ ([10 * (axis + 1), controls[i]])),
    ),
  ]
}

/** @param {readonly number[]} a @param {readonly number[]} b */
const distance = (a, b) => Math.hypot(...a.map((value, axis) => value - b[axis]))

/**
 * One coordinate of the control points.
 *
 * @param {readonly number[]} values at the points
 * @param {readonly number[]} steps between them
 * @param {number | undefined} start the slope there
 * @param {number | undefined} end
 */
function controlsAlong(values, steps, start, end) {
  const last = steps.length
  const slopes = steps.map((step, i) => (values[i + 1] - values[i]) / step)
  // The second derivatives are a tridiagonal system.
  /** @type {number[]} */
  const factors = []
  /** @type {number[]} */
  const bends = []
  for (let i = 0; i <= last; i++) {
    const [before, after] = [steps[i - 1] ?? 0, steps[i] ?? 0]
    const [arriving, leaving] = [slopes[i - 1] ?? start, slopes[i] ?? end]
    const isFree = arriving === undefined || leaving === undefined
    const pivot = 2 * (before + after) - before * (factors[i - 1] ?? 0)
    factors.push(isFree ? 0 : after / pivot)
    bends.push(isFree ? 0 : (6 * (leaving - arriving) - before * (bends[i - 1] ?? 0)) / pivot)
  }
  for (let i = last - 1; i >= 0; i--) bends[i] -= factors[i] * bends[i + 1]

  const first = slopes[0] - (steps[0] * (2 * bends[0] + bends[1])) / 6
  const final = slopes[last - 1] + (steps[last - 1] * (bends[last - 1] + 2 * bends[last])) / 6
  const inner = values.slice(1, -1).map((value, i) => {
    const [before, after] = [steps[i], steps[i + 1]]
    const slope = slopes[i + 1] - (after * (2 * bends[i + 1] + bends[i + 2])) / 6
    return value + (slope * (after - before)) / 3 - (bends[i + 1] * before * after) / 6
  })
  return [
    values[0],
    values[0] + (steps[0] * first) / 3,
    ...inner,
    values[last] - (steps[last - 1] * final) / 3,
    values[last],
  ]
}
