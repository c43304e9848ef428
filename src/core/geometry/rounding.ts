/** How measured numbers are rounded, wherever they are shown. */

/** More decimals than this no length or angle is shown with; a file may say anything. */
export const MOST_DECIMALS = 8

/** Less than half of the last digit that can be shown. */
const UNDER_HALF = 4e-9

/** The value without the rounding of the points that it was measured between, wherever these lie. */
export const settled = (value: number): number => Number(value.toFixed(MOST_DECIMALS))

/** Half a digit is rounded up, away from zero, also where the computer holds a little less: 2.675 is 2.68. */
export function toPlaces(value: number, places: number): string {
  const measured = settled(value)
  return (measured + Math.sign(measured) * UNDER_HALF).toFixed(places)
}
