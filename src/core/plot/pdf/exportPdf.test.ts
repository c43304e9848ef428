import { inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../../model/document.ts'
import { makeLine } from '../../model/entities.ts'
import type { Document, Entity } from '../../model/types.ts'
import { exportPdf } from './exportPdf.ts'
import type { PdfOptions } from './options.ts'

const at = (x: number, y: number) => ({ x, y })

function drawing(...entities: Entity[]): Document {
  const doc = newDocument()
  for (const entity of entities) addEntity(doc, entity)
  return doc
}

/** The file with its streams readable. */
async function plotted(doc: Document, options: PdfOptions = {}) {
  const { bytes, warnings } = await exportPdf(doc, options)
  const file = Buffer.from(bytes)
  let text = ''
  let from = 0
  for (const found of file.toString('latin1').matchAll(/\/Length (\d+)>>\nstream\n/g)) {
    const start = found.index + found[0].length
    const end = start + Number(found[1])
    text += file.toString('latin1', from, start) + inflateSync(file.subarray(start, end))
    from = end
  }
  return { text: text + file.toString('latin1', from), warnings }
}

/** The length of the first line on the page, in points. */
function firstLine(text: string): number {
  const [, x0, y0, x1, y1] = /([\d.-]+) ([\d.-]+) m\n([\d.-]+) ([\d.-]+) l\n/
    .exec(text)!
    .map(Number)
  return Math.hypot(x1 - x0, y1 - y0)
}

test.each(['fit', 'A4', 'A0', 'Letter'])('100 mm at 1:1 are 100 mm on %s', async (pageSize) => {
  const doc = drawing(makeLine(at(5e5, 5.4e6), at(5e5 + 100, 5.4e6)))
  const { text } = await plotted(doc, { pageSize, scale: 1 })
  expect(firstLine(text)).toBeCloseTo(283.4646, 3)
})
