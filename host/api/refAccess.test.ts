import { win32 } from 'node:path'
import { expect, test } from 'vitest'
import { createRefAccess } from './refAccess.ts'

const plan = 'C:\\Proj\\plan.dxf'

/** The rules for a drawing on a Windows machine with these files; `looked` tells which ones were looked at. */
function machine(files: string[], granted: string[] = [], drawing = plan) {
  const looked: string[] = []
  const access = createRefAccess({
    pathLib: win32,
    isFile: async (path) => {
      looked.push(path)
      return files.includes(path)
    },
    realPath: async (path) =>
      path.replace('C:\\Proj\\link', 'D:\\other').replace(/^P:/, '\\\\srv\\jobs'),
    isGranted: (path) => granted.includes(path),
  })
  const find = (reference: string) => access.find(drawing, reference, (type) => type === '.dxf')
  return { looked, find, decide: access.decide }
}

test.each([
  { reference: 'sub\\a.dxf', answer: { path: 'C:\\Proj\\sub\\a.dxf' } },
  { reference: 'c:\\PROJ\\sub\\a.dxf', answer: { path: 'c:\\PROJ\\sub\\a.dxf' } },
  { reference: '..\\missing.dxf', answer: null },
  { reference: '..\\open.dxf', answer: { path: 'C:\\open.dxf' } },
  { reference: 'D:\\gone\\b.dxf', answer: { path: 'C:\\Proj\\b.dxf' } },
  {
    reference: 'D:\\other\\b.dxf',
    answer: { refused: ['D:\\other\\b.dxf'], declined: false },
  },
  {
    reference: 'link\\b.dxf',
    answer: { refused: ['D:\\other\\b.dxf'], declined: false },
  },
  { reference: '..\\gone\\plan.dxf', answer: null },
  { reference: '..\\b.txt', answer: null },
  { reference: '..\\refs\\c.dxf', answer: { refused: ['C:\\refs\\c.dxf'], declined: false } },
])('$reference', async ({ reference, answer }) => {
  const files = [
    'C:\\Proj\\sub\\a.dxf',
    'c:\\PROJ\\sub\\a.dxf',
    'C:\\Proj\\b.dxf',
    'D:\\other\\b.dxf',
    'C:\\Proj\\link\\b.dxf',
    'C:\\refs\\c.dxf',
    'C:\\open.dxf',
    plan,
  ]
  expect(await machine(files, ['C:\\open.dxf']).find(reference)).toEqual(answer)
})

test('a file on the network is not even looked at before the user agrees', async () => {
  const share = '\\\\server\\share\\c.dxf'
  const { looked, find, decide } = machine([share])
  expect(await find(share)).toEqual({ refused: [share], declined: false })
  expect(looked).toEqual(['C:\\Proj\\c.dxf'])
  expect(decide(plan, true, [share.toUpperCase()])).toBe(true)
  expect(await find(share)).toEqual({ path: share })
})

test.each(['\\\\srv\\jobs', 'P:'])(
  'files are looked for on the server where the drawing lies, here as %s, and on no other',
  async (jobs) => {
    const share = '\\\\srv\\jobs'
    const files = [share, 'P:'].flatMap((root) => [`${root}\\arch\\b.dxf`, `${root}\\el\\b.dxf`])
    const { looked, find } = machine(files, [], `${jobs}\\el\\plan.dxf`)
    for (const reference of ['..\\arch\\b.dxf', `${share}\\arch\\b.dxf`]) {
      expect(await find(reference)).toMatchObject({ refused: [expect.stringMatching(/arch.b/)] })
    }
    const beside = { path: `${jobs}\\el\\b.dxf` }
    expect(await find(`${share}\\el\\b.dxf`)).toEqual(beside)
    looked.length = 0
    for (const other of ['\\\\other\\jobs\\b.dxf', '\\\\?\\UNC\\other\\jobs\\b.dxf']) {
      expect(await find(other)).toEqual(beside)
    }
    expect(new Set(looked)).toEqual(new Set([beside.path]))
  },
)

test('the user agrees only to what was shown, and a refusal stays', async () => {
  const file = 'C:\\refs\\c.dxf'
  const { looked, find, decide } = machine([file])
  decide(plan, true, [file])
  expect(await find('..\\refs\\c.dxf')).toMatchObject({ refused: [file] })

  expect(decide(plan, false, [])).toBe(true)
  looked.length = 0
  expect(await find('..\\refs\\c.dxf')).toEqual({ refused: [file], declined: true })
  expect(looked).toEqual([])
  expect(decide(plan, true, [file])).toBe(false)
})
