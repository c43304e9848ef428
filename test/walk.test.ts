import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'vitest'
import { generateDrawing } from '../bench/generateDrawing.ts'
import { openQuillmere } from './harness/quillmere.ts'
import { openDrawing } from './shake/openDrawing.ts'
import { RandomDialogs, Walk } from './shake/walk.ts'

test('random events lose no edit and leave the window alive', async () => {
  const answers = new RandomDialogs(5)
  const quillmere = await openQuillmere({ answers })
  answers.folder = quillmere.folder
  const drawing = join(quillmere.folder, 'made.dxf')
  writeFileSync(drawing, generateDrawing(100))
  await openDrawing(quillmere, drawing)
  await new Walk(quillmere, 5).run(200)
}, 120_000)
