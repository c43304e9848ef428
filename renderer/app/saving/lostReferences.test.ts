import { expect, test } from 'vitest'
import { newDocument } from '../../../src/core/model/document.ts'
import { lostReferences } from './lostReferences.ts'

test('a picture that was erased since it was loaded is not missed', async () => {
  const doc = newDocument()
  doc.images = new Map([['logo.png', { status: 'loaded', file: '/old/logo.png' }]])
  const api = { refFile: async () => null, imageRead: async () => null }
  expect(await lostReferences(api, doc, '/old/plan.dxf', '/new/plan.dxf')).toBe('')
})
