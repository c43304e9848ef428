/** The abscissas and weights of the five-point Gauss-Legendre rule. */
const NEAR = Math.sqrt(5 - 2 * Math.sqrt(10 / 7)) / 3
const FAR = Math.sqrt(5 + 2 * Math.sqrt(10 / 7)) / 3
const NEAR_WEIGHT = (322 + 13 * Math.sqrt(70)) / 900
const FAR_WEIGHT = (322 - 13 * Math.sqrt(70)) / 900
const GAUSS = [
  [0, 128 / 225],
  [-NEAR, NEAR_WEIGHT],
  [NEAR, NEAR_WEIGHT],
  [-FAR, FAR_WEIGHT],
  [FAR, FAR_WEIGHT],
] as const

/** The integral of `f` from `a` to `b`: exact for a polynomial up to the ninth degree. */
export function integral(f: (t: number) => number, a: number, b: number): number {
  const half = (b - a) / 2
  const middle = (a + b) / 2
  return half * GAUSS.reduce((total, [x, weight]) => total + weight * f(middle + half * x), 0)
}
