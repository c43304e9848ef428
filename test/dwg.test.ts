import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { program, testFolder } from '../host/dwg/standIns.ts'
import type { App } from '../renderer/app/app.ts'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeViewport } from '../src/core/layouts/viewports.ts'
import { addEntity, addLayer, newDocument } from '../src/core/model/document.ts'
import { makeLine } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import type { Point } from '../src/core/model/types.ts'
import { dwgFile } from './harness/dwgFile.ts'
import type { Quillmere } from './harness/launch.ts'
import { openQuillmere, sharedQuillmere } from './harness/quillmere.ts'

declare global {
  var app: App
}

const plan = dwgFile({
  layers: [{ name: '0' }, { name: 'Hidden', off: true }],
  lines: [
    [
      { x: 0, y: 0 },
      { x: 10, y: 5 },
    ],
  ],
})

const shared = sharedQuillmere()

/** What is on the screen of a program that was asked for a DWG. */
async function openDwg(content: Uint8Array, quillmere?: Quillmere) {
  quillmere ??= await shared().renew()
  const path = join(quillmere.folder, 'plan.dwg')
  await writeFile(path, content)
  quillmere.dialogs.answerNext([path])
  await quillmere.page.evaluate(() => void app.documents.open())
  const text = () => quillmere.page.evaluate(() => document.body.textContent)
  return { ...quillmere, path, text }
}

test('a DWG opens as it was saved, and the second time without a conversion', async () => {
  const { page, path } = await openDwg(plan)
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('plan.dwg')
  const shown = await page.evaluate(() => ({
    types: app.doc.entities.map(({ type }) => type),
    layers: [...app.doc.layers.values()].map(({ name, visible }) => [name, visible]),
    version: app.active?.conversion?.dwgHeader,
  }))
  expect(shown).toEqual({
    types: ['LINE'],
    layers: [
      ['0', true],
      ['Hidden', false],
    ],
    version: 'AC1015',
  })
  const again = await page.evaluate((file) => api.dwgOpen?.(file), path)
  expect(again).toMatchObject({ cached: true, engine: 'libredwg', dwgSize: plan.length })
})

test('who goes on with a DWG as DXF reads before that what the DXF will lack, and only then', async () => {
  const { page, path, text, dialogs } = await openDwg(plan)
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('plan.dwg')
  dialogs.answerNext(path.replace('.dwg', '.dxf'))
  await page.evaluate(() => {
    app.doc.skipped.set('3DSOLID', 2)
    void app.save()
  })
  await expect.poll(text).toContain('Left out of this DXF: 2 3DSOLID (not read).')
  await page.locator('#dlg[open] .buttons ::-p-text(Save as DXF)').click()
  await expect.poll(() => page.$eval('#toast', (toast) => toast.textContent)).toBe('Saved')
})

test('a DWG that was cut off says so, and names no other converter', async () => {
  const { text } = await openDwg(plan.subarray(0, 400))
  await expect.poll(text).toContain('plan.dwg: This DWG file was cut off.')
  expect(await text()).not.toContain('Install the free ODA File Converter')
})

test('a DWG that no converter can read says what helps', async () => {
  const { text, page } = await openDwg(
    Buffer.concat([Buffer.from('AC1032'), plan.subarray(6, 400)]),
  )
  await expect.poll(text).toContain('Install the free ODA File Converter')
  expect(await page.evaluate(() => app.tabs.map(({ file }) => file.name))).toEqual(['Untitled.dxf'])
})

test.skipIf(process.platform === 'win32')('cancelling ends the converter', async () => {
  const programs = await testFolder()
  await program(programs, 'dwg2dxf', 'if [ "$1" = --version ]; then echo 1.0; else sleep 60; fi')
  vi.stubEnv('KELVANE_LIBREDWG_DIR', programs)
  const { text, page, host } = await openDwg(plan, await openQuillmere())
  vi.unstubAllEnvs()
  await expect.poll(() => host.services.dwg.running).toBe(1)
  await page.locator('#toast button').click()
  await expect.poll(text).toContain('Opening plan.dwg was cancelled.')
  await expect.poll(() => host.services.dwg.running).toBe(0)
})

test.skipIf(process.platform === 'win32')(
  'what dxf2dwg loses is named before its DWG is saved',
  async () => {
    const programs = await testFolder()
    // Its "DWG" is a DXF without what this one can't hold or doesn't look for.
    const lost =
      'code == 420 || (code == 290 && type ~ /^LAYER/) || (code == 331 && type ~ /^VIEWPORT/)'
    const convert = `NR % 2 { code = $0 + 0; next } code == 0 { type = $0 } ${lost} { next } { print code; print }`
    await program(programs, 'dxf2dwg', `awk '${convert}' "$6" >"$5"`)
    await program(
      programs,
      'dwg2dxf',
      'if [ "$1" = --version ]; then echo 1.0; else cp "$4" "$3"; fi',
    )
    vi.stubEnv('KELVANE_LIBREDWG_DIR', programs)
    const { page, folder, dialogs } = await openQuillmere()
    vi.unstubAllEnvs()

    const doc = newDocument()
    for (const name of ['Notes', 'Walls']) addLayer(doc, { name, plot: name === 'Walls' })
    const ends: [Point, Point] = [
      { x: 0, y: 0 },
      { x: 9, y: 5 },
    ]
    addEntity(doc, { ...makeLine(...ends), color: { r: 250, g: 1, b: 0 } })
    const sheetWindow = { ...makeViewport(...ends), frozen: ['Walls'] }
    doc.layouts = [{ ...newLayout('Sheet', 1), entities: [sheetWindow] }]
    const [source, target] = ['a.dxf', 'a.dwg'].map((name) => join(folder, name))
    await writeFile(source, writeDxf(doc))
    dialogs.answerNext([source])
    dialogs.answerNext(target)
    const saved = page.evaluate(async () => {
      await app.documents.open()
      app.allowDwgSave = true
      await app.saveAs('dwg')
    })
    const button = (label: string) =>
      page.locator(`#dlg[open] .buttons ::-p-text(${label})`).click()
    await button('Save as DWG')
    await page.waitForFunction(() => document.body.textContent?.includes('Save DWG anyway'))
    expect(await page.$eval('#dlg', ({ textContent }) => textContent)).toContain(
      'differs from your drawing for: colours of objects (1), layers that don’t plot (Notes).',
    )
    await button('Save DWG anyway')
    await saved
    expect(await readFile(target, 'utf8')).toContain('LINE')

    // What a copy lacked when it was recovered, the list of what a save leaves out can't name.
    await page.keyboard.type('c 0,0 5 '.replaceAll(' ', '\n'))
    await page.evaluate(async () => {
      await app.autosave.now()
      void app.autosave.recover()
    })
    await button('Recover')
    await expect.poll(() => page.evaluate(() => app.file.name)).toBe('a (recovered).dxf')
    for (const place of [target, false, null]) dialogs.answerNext(place)
    await page.evaluate(() => void app.saveAs('dwg'))
    await button('Save as DWG')
    await button('Save DWG anyway')
    const asked = () => dialogs.shown.find(({ kind }) => kind === 'confirm')?.options
    await expect
      .poll(asked)
      .toMatchObject({ message: expect.stringContaining("that the recovered copy doesn't have") })
  },
)

test.skipIf(process.platform === 'win32')(
  'saving over a DWG asks first when the new one lacks something',
  async () => {
    const { page, host, path } = await openDwg(plan)
    await expect.poll(() => page.evaluate(() => app.file.name)).toBe('plan.dwg')
    // Its "DWG" is a DXF, which it takes back as well; the built-in converter refuses it.
    const convert = (change: string) =>
      `if [ "$4" = DWG ]; then sed "${change}" "$1/$7" >"$2/drawing.dwg"; else cp "$1/$7" "$2/drawing.dxf"; fi`
    const programs = await testFolder()
    const converter = await program(programs, 'ODAFileConverter', convert('s/^LINE/POINT/'))
    await host.services.settings.set({ 'dwg.odaPath': converter })
    await page.keyboard.type('c 0,0 5 '.replaceAll(' ', '\n'))
    const save = () => page.evaluate(() => void app.save())
    const state = () => page.evaluate(() => [app.session.dirty, Boolean(app.active.saving)])

    await save()
    await page.locator('#dlg[open] .buttons ::-p-text(Cancel)').click()
    await expect.poll(state).toEqual([true, false])
    expect(await readFile(path)).toEqual(plan)

    await program(programs, 'ODAFileConverter', convert(''))
    await save()
    await expect.poll(state).toEqual([false, false])
    expect(await readFile(path, 'latin1')).toMatch(/^LINE\r?$.*^CIRCLE\r?$/ms)
    expect(await readFile(path.replace('.dwg', '.bak'))).toEqual(plan)
  },
)
