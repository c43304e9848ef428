import { expect, test } from 'vitest'
import { mtextFont, standIns } from './canvasText.ts'

test('a font name from a drawing can not end its quotes', () => {
  expect(mtextFont({ font: 'A"B\\\n;', bold: true }, 20, 'Arial')).toBe(
    'bold 20px "AB;", Arial, "Segoe UI", sans-serif',
  )
  expect(mtextFont({ font: null, italic: true }, 8, '"')).toContain('italic 8px "Arial"')
})

// A trailing CN means narrow only after Swis721, so the last name gets plain Arial.
test('only narrow letters have narrow ones to stand in for them', () => {
  const named = [
    'Arial Narrow',
    'Swis721 LtCn BT',
    'Open Sans Condensed Light',
    'Source Han Sans CN',
  ]
  expect(named.map((font) => standIns(font).includes('Narrow'))).toEqual([true, true, true, false])
})
