import { test } from 'vitest'
import { openQuillmere } from './harness/quillmere.ts'
import { writeMaterial } from './shake/material.ts'
import { openDrawing } from './shake/openDrawing.ts'
import { RandomDialogs, Walk } from './shake/walk.ts'

test('random events lose no edit and leave the window alive', async () => {
  const answers = new RandomDialogs(5)
  const quillmere = await openQuillmere({ answers })
  answers.folder = quillmere.folder
  const drawings = writeMaterial(quillmere.folder, 100)
  for (const drawing of drawings) await openDrawing(quillmere, drawing)
  await new Walk(quillmere, 5, drawings).run(200)
})
