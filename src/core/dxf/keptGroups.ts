/** What reading and writing agree on about records that are kept as they were read. */

/** The dictionary of the named page setups. */
export const PAGE_SETUPS = 'ACAD_PLOTSETTINGS'

/** Extended data names a layer by its name, and everything else by handles. */
export const LAYER_NAME = 1003
const OBJECT = 1005

/** Whether a group says what its record refers to. */
export const isReference = (code: number): boolean =>
  (code >= 320 && code <= 369) ||
  (code >= 390 && code <= 399) ||
  code === 480 ||
  code === 481 ||
  code === LAYER_NAME ||
  code === OBJECT
