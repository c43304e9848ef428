import { expect, test } from 'vitest'
import type { DwgFailure } from '../../../src/api/contract.ts'
import { addEntity, newDocument } from '../../../src/core/model/document.ts'
import { makeLine } from '../../../src/core/model/entities.ts'
import { CodedError } from '../../../src/core/model/errors.ts'
import { baseName, extOf, plotPdfName, savePathIn } from '../fileNames.ts'
import { dxfBytesOf } from '../saving/writing.ts'
import { TRY_DXF } from './conversion.ts'
import { LARGE_FILE } from './memory.ts'
import { loadDrawing, type OpeningApi } from './reading.ts'

const bytesOf = (text: string) => new TextEncoder().encode(text)

/** A host whose converter always answers with this drawing. */
function host(dxfBytes: Uint8Array, answer: object = {}) {
  const released: string[] = []
  let conversions = 0
  const api = {
    isDesktop: true,
    dwgAvailable: async () => ({ available: true, version: null }),
    dwgToDxf: async () => {
      conversions++
      return {
        dxfBytes,
        engine: 'libredwg',
        converter: 'LibreDWG',
        errorCount: 0,
        log: '',
        ...answer,
      }
    },
    dwgRelease: async (url: string) => void released.push(url),
  } as OpeningApi
  return { api, released, conversions: () => conversions }
}

const empty = () => dxfBytesOf(newDocument())

function oneLine(): Uint8Array {
  const doc = newDocument()
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 1, y: 0 }))
  return dxfBytesOf(doc)
}

test('a file is what its content says: a DWG named .dxf is converted', async () => {
  const { api } = host(oneLine())
  const loaded = await loadDrawing(api, 'plan.dxf', bytesOf('AC1015\0\0'))
  expect(loaded.format).toBe('dwg')
  expect(loaded.doc.entities).toHaveLength(1)
  expect(loaded.conversion).toMatchObject({ objects: 1, dwgHeader: 'AC1015' })
  await expect(loadDrawing(api, 'plan.dat', bytesOf('AC1015'))).rejects.toThrow('".dat"')
})

test('a large DWG that converts to nothing is refused, a small one is an empty drawing', async () => {
  const dwg = (size: number) => {
    const bytes = new Uint8Array(size)
    bytes.set(bytesOf('AC1032'))
    return bytes
  }
  const { api } = host(empty(), { errorCount: 1234, log: '\na [1]\n\nb\n' })
  expect((await loadDrawing(api, 'a.dwg', dwg(102400))).doc.entities).toEqual([])
  const refused = loadDrawing(api, 'a.dwg', dwg(102401))
  await expect(refused).rejects.toMatchObject({
    odaHint: true,
    message: expect.stringMatching(/the 100 KB file .* reported 1,234 errors\..* \[a \(1\)\nb]$/s),
  })
})

test('where the converter tells what is in a DWG, its size says nothing', async () => {
  const open = (isEmpty: boolean, size: number) =>
    loadDrawing(host(empty(), { isEmpty }).api, 'a.dwg', new Uint8Array(size))
  expect((await open(true, 200_000)).doc.entities).toEqual([])
  await expect(open(false, 5000)).rejects.toThrow('read as a drawing with no objects')
})

test.each<[DwgFailure | '', string, boolean]>([
  ['TRY_ODA', 'Why.', true],
  ['HOPELESS', 'Why.', false],
  ['FAILED', `Why. ${TRY_DXF}`, false],
  ['', `This DWG file could not be converted (Why.). ${TRY_DXF}`, false],
])(
  'a conversion that ends with the code "%s" is told with what helps',
  async (code, message, odaHint) => {
    const { api } = host(empty())
    api.dwgToDxf = () => Promise.reject(new CodedError('Why.', code))
    await expect(loadDrawing(api, 'a.dwg', bytesOf('AC1032'))).rejects.toMatchObject({
      message,
      odaHint,
    })
  },
)

test('cancelling before the conversion starts none, cancelling after it frees what it made', async () => {
  const early = host(oneLine())
  const cancel = new AbortController()
  const opening = loadDrawing(early.api, 'a.dwg', null, { path: '/a.dwg', signal: cancel.signal })
  cancel.abort()
  await expect(opening).rejects.toMatchObject({ code: 'CANCELLED' })
  expect(early.conversions()).toBe(0)

  const late = host(oneLine())
  const cancelLate = new AbortController()
  const { signal } = cancelLate
  late.api.dwgOpen = async () => {
    cancelLate.abort()
    return { url: '/_open/1' } as Awaited<ReturnType<NonNullable<OpeningApi['dwgOpen']>>>
  }
  await expect(
    loadDrawing(late.api, 'a.dwg', null, { path: '/a.dwg', signal }),
  ).rejects.toMatchObject({ code: 'CANCELLED' })
  expect(late.released).toEqual(['/_open/1'])
})

test('objects that are not displayed are told by kind, with what a save does with them', async () => {
  const solids = '0\n3DSOLID\n1\nacis\n0\n3DSOLID\n0\n3DSOLID\n0\nBODY\n'
  const nothing = '160\n8\n310\n0800000000000000\n'
  const proxy = `0\nACAD_PROXY_ENTITY\n100\nAcDbEntity\n${nothing}100\nAcDbProxyEntity\n`
  const file = `0\nSECTION\n2\nENTITIES\n${solids}${proxy}0\nENDSEC\n0\nEOF\n`
  const { notes } = await loadDrawing(host(empty()).api, 'a.dxf', bytesOf(file))
  expect(notes).toEqual([
    'Not displayed (unsupported object types): 1 BODY, 3 3DSOLID (not drawn; left out when saving), 1 ACAD_PROXY_ENTITY (not drawn; saved back as read).',
  ])
})

test('a drawing opens without a word about what only a save would lose', async () => {
  const data = '0\nDICTIONARY\n5\nC\n330\n0\n3\nSURVEY\n350\nE\n'
  const lost = '0\nLINE\n11\n5\n31\n7\n0\nMTEXT\n1\na\n'
  const notesWith = async (more: string) => {
    const file = `0\nSECTION\n2\nOBJECTS\n${data}0\nENDSEC\n0\nSECTION\n2\nENTITIES\n${lost}${more}0\nENDSEC\n0\nEOF\n`
    return (await loadDrawing(host(empty()).api, 'a.dxf', bytesOf(file))).notes
  }
  expect(await notesWith('')).toEqual([])
  expect(await notesWith('90\n16\n0\nINSERT\n2\nDOOR\n')).toEqual([
    'Not displayed (unsupported object types): 1 INSERT (block missing).',
    'Shown more simply: 1 text frame (not shown).',
  ])
})

test('names and folders come apart in the paths of any system', () => {
  expect(['C:\\a.b\\file', 'Plan.V2.DXF', ''].map(extOf)).toEqual(['', 'dxf', ''])
  expect(['', 'C:\\d\\Plan.rev.dwg'].map(baseName)).toEqual(['drawing', 'Plan.rev'])
  expect(savePathIn('C:\\d\\a.dwg', 'a.dxf')).toBe('C:\\d\\a.dxf')
  expect(savePathIn(null, 'a.dxf')).toBe('a.dxf')
  expect(plotPdfName('Plan.dxf', 'A1: Front?')).toBe('Plan-A1_ Front_.pdf')
  expect(plotPdfName('Plan.dxf', 'Sheet. ')).toBe('Plan-Sheet.pdf')
})

test('a large file is read only once everything unsaved has a copy', async () => {
  const bytes = new Uint8Array(LARGE_FILE)
  bytes.set(empty())
  const events = new Set<string>()
  await loadDrawing({} as OpeningApi, 'a.dxf', bytes, {
    beforeLarge: async () => {
      await new Promise((resolve) => setTimeout(resolve))
      events.add('copies')
    },
    onProgress: () => events.add('read'),
  })
  expect([...events]).toEqual(['copies', 'read'])
})
