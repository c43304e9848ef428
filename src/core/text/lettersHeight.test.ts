/*
 * Checks that `inHeight` brings text to the height asked for and that `lettersHeight` then reads
 * that height back.
 */
import { expect, test } from 'vitest'
import { inHeight, lettersHeight } from './lettersHeight.ts'

test.each([
  ['plain letters', 'Hall', 2.2, 'Hall', 10],
  ['a fraction, which stays smaller', 'Hall {\\H1.4;\\S1/2;}', 2, 'Hall {\\H7;\\S1/2;}', 10],
  ['letters that are all higher than the object says', '{\\H5;Hall} ', 2, '{\\H10;Hall} ', 4],
  ['letters that are all a share of it', '{\\H2x;Hall}', 2, '{\\H2x;Hall}', 5],
  ['letters of several heights', '{\\H5;Hall} room', 2, '{\\H25;Hall} room', 10],
])('%s can be 10 high', (_, text, height, changed, own) => {
  // In the third row the letters are seen 5 high, so codes and own height double; a factor such as
  // "2x" stays, as it follows the own height.
  const other = inHeight({ text, height }, 10)
  expect(other).toEqual({ text: changed, height: own })
  expect(lettersHeight(other)).toBe(10)
})
