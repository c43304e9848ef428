import { expect, test } from 'vitest'
import { newDocument } from '../../../src/core/model/document.ts'
import { entityHead } from '../../../src/core/model/entities.ts'
import { imageFromTags } from '../../../src/core/objects/image.ts'
import { lostReferences } from './lostReferences.ts'

test('a picture that was erased since it was loaded is not missed', async () => {
  const doc = newDocument()
  doc.images = new Map([['logo.png', { status: 'loaded', file: '/old/logo.png' }]])
  const api = { refFile: async () => null }
  expect(await lostReferences(api, doc, '/old/plan.dxf', '/new/plan.dxf')).toBe('')
})

test('a picture that waits to be allowed is missed as well, one that was nowhere is not', async () => {
  const doc = newDocument()
  for (const path of ['../logo.png', 'gone.png']) {
    doc.entities.push({ ...entityHead('IMAGE'), ...imageFromTags([]), path })
  }
  const logos = new Map([
    ['/jobs/plan.dxf', '/logo.png'],
    ['/copy/jobs/plan.dxf', '/copy/logo.png'],
  ])
  const refFile = async (drawing: string, path: string) =>
    (path === '../logo.png' && logos.get(drawing)) || null
  const api = { refFile }
  const lostAt = (to: string) => lostReferences(api, doc, '/jobs/plan.dxf', to)
  expect(await lostAt('/sent/today/plan.dxf')).toBe(
    'Not found from the new folder: logo.png. Copy them there too.',
  )
  expect(await lostAt('/copy/jobs/plan.dxf')).toBe('')
})
