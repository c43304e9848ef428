import { expect, test } from 'vitest'
import { Spaces } from '../layouts/spaces.ts'
import { defaultDimStyle } from '../model/dimensionStyles.ts'
import { newDocument } from '../model/document.ts'
import { dimStyleNames, dimVarsOf, dropLostDimStyle, setCurrentDimStyle } from './current.ts'

test('the spaces of a drawing share its current style, each with a last dimension of its own', () => {
  const doc = newDocument()
  const layout = { name: 'Layout1', entities: [] } as never
  const paper = new Spaces(doc).docOf(layout)
  expect(dimStyleNames(doc)).toEqual(['ISO-25', 'Standard'])

  setCurrentDimStyle(paper, 'Site')
  dimVarsOf(paper).lastId = 7
  expect(dimVarsOf(doc)).toMatchObject({ style: 'Site', lastId: null })

  doc.dimStyles = new Map([['STANDARD', defaultDimStyle('STANDARD')]])
  expect(dimStyleNames(paper)).toEqual(['STANDARD', 'ISO-25', 'Site'])

  // "Site" went with the step that had brought it.
  dropLostDimStyle(paper)
  expect(dimVarsOf(doc).style).toBe('ISO-25')
  setCurrentDimStyle(paper, 'Standard')
  dropLostDimStyle(paper)
  expect(dimVarsOf(doc).style).toBe('Standard')
})
