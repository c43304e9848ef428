/** How often autosave copies are written. */
export const AUTOSAVE_KEY = 'autosave.minutes'
/** Minutes between copies; 0 is off. */
export const AUTOSAVE_CHOICES: readonly number[] = [0, 5, 10, 20, 30]
export const AUTOSAVE_DEFAULT = 10

export function autosaveMinutesFrom(value: unknown): number {
  return AUTOSAVE_CHOICES.find((minutes) => minutes === value) ?? AUTOSAVE_DEFAULT
}
