/**
 * One table of how long each stage of work takes on small, large and very large drawings, in the real window:
 *
 *   npm run bench [-- entities...]
 *
 * The drawings are made up, and the same each time. "grows" tells how many times longer the largest drawing
 * takes than the one before it. The floor is the least that such work can take, measured in the same run, so
 * that ratios can be compared between machines and days: decoding and splitting the text for reading, writing the
 * same bytes for saving, and merely reading on the same thread for opening.
 *
 * Last, a small drawing as a DWG beside the same as a DXF: most of what it takes is the converter.
 */
import { writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { Page } from 'puppeteer-core'
import { dwgFile } from '../test/harness/dwgFile.ts'
import { launch } from '../test/harness/launch.ts'
import { generateDrawing } from './generateDrawing.ts'
import type * as Stages from './stages.ts'

/**
 * Typings for the functions that run inside the page. addModule puts the module there under this
 * name, so stages may be used in callbacks given to page.evaluate, not in this process.
 */
declare global {
  var stages: typeof Stages
}

/**
 * Times are in milliseconds. A row without a floor or megabytes leaves those cells blank in the
 * table.
 */
interface Row {
  time: number
  floor?: number
  megabytes?: number
}

type Rows = Map<string, Row>

const SIZES = [10_000, 100_000, 1_000_000]
const EDITS: readonly Stages.Edit[] = [
  'move',
  'copy',
  'rotate',
  'scale',
  'mirror',
  'explode',
  'colour',
  'layer',
]

/** Megabytes that the page holds once its garbage is gone. */
async function memory(page: Page): Promise<number> {
  // Garbage is collected first, as otherwise the figure would depend on when the engine last
  // happened to clean up.
  const devtools = await page.createCDPSession()
  await devtools.send('HeapProfiler.collectGarbage')
  const use = (await devtools.send('Runtime.getHeapUsage')) as {
    usedSize: number
    backingStorageSize?: number
  }
  await devtools.detach()
  // Buffers lie outside the script heap and are added to it, or count as nothing when the browser
  // does not report them. 30,000,000 bytes of heap and 12,000,000 of buffers give 42.
  return (use.usedSize + (use.backingStorageSize ?? 0)) / 1e6
}

/**
 * Each size gets a window of its own. The stages build on one another inside the page: load before
 * read, read before the scene and the index, so their order cannot be changed freely.
 */
async function measure(entities: number): Promise<Rows> {
  const rows: Rows = new Map()
  const quillmere = await launch(dirname(fileURLToPath(import.meta.url)))
  try {
    const { page, host, folder, dialogs } = quillmere
    const path = join(folder, 'large.dxf')
    writeFileSync(path, generateDrawing(entities))
    host.services.grants.grant(path)
    await quillmere.addModule('bench/stages.ts', 'stages')
    await page.evaluate((file) => stages.load(file), path)

    let before = await memory(page)
    // Adds the growth since the last baseline to a row and then moves the baseline, so that the
    // next stage is charged for its own growth alone. The figure is negative when a stage ends
    // with less than it began with.
    const withMemory = async (name: string, row: Row) => {
      const now = await memory(page)
      rows.set(name, { ...row, megabytes: now - before })
      before = now
    }
    const read = await page.evaluate(() => stages.read())
    await withMemory('read', read)
    const { reading, handOff } = await page.evaluate(() => stages.readOnThread())
    rows.set('read on the reader thread', { ...reading, floor: read.floor })
    rows.set('hand-off to the window', handOff)
    // A new baseline, so that what the reader thread and the hand-off left behind is not charged
    // to the scene.
    before = await memory(page)
    await withMemory('scene', await page.evaluate(() => stages.buildScene()))
    await withMemory('index', await page.evaluate(() => stages.buildIndex()))
    await page.evaluate(() => stages.forget())

    // Taken after forget, so that the growth shown is that of opening the drawing and not of the
    // stages before.
    before = await memory(page)
    dialogs.answerNext([path])
    // Not awaited yet: the watch has to be running before the keys are pressed, and it yields its
    // result after the picture has come.
    const watching = page.evaluate(() => stages.watchOpening())
    await page.keyboard.down('Control')
    await page.keyboard.press('o')
    await page.keyboard.up('Control')
    const { progress, picture, held } = await watching
    // The floor is the bare reading on the reader thread, measured above on the same file.
    await withMemory('open, until the picture', { time: picture, floor: reading.time })
    rows.set('open, until progress shows', { time: progress })
    rows.set('open, longest hold', { time: held })

    const full = await page.evaluate(() => stages.fullFrame())
    rows.set('full frame, first slice', full.first)
    rows.set('full frame', full.whole)
    rows.set('pan frame, everything in view', await pan(page))
    await page.evaluate(() => stages.zoomToRoom())
    rows.set('zoomed frame', (await page.evaluate(() => stages.fullFrame())).whole)
    rows.set('pan frame, a room in view', await pan(page))
    const { pick, snap } = await page.evaluate(() => stages.pointing())
    rows.set('pick', pick)
    rows.set('snap', snap)
    rows.set('edit and patch', await page.evaluate(() => stages.editOne()))
    const comparing = await page.evaluate(() => stages.compareRevision())
    // The comparison may yield nothing, and then its two rows are left out.
    if (comparing) {
      rows.set('compare with a revision', comparing.whole)
      rows.set('compare, longest hold', comparing.held)
    }
    for (const name of EDITS) {
      // Each edit starts from a new baseline. Memory is read after the undo as well, so the
      // megabytes are what the edit and its undo leave behind together.
      before = await memory(page)
      const { edit, undo } = await page.evaluate((wanted) => stages.editAll(wanted), name)
      const what = name === 'layer' ? 'switch a layer off' : `${name} everything`
      await withMemory(what, edit.whole)
      rows.set(`${what}, longest hold`, edit.held)
      rows.set(`undo ${what}`, undo.whole)
      rows.set(`undo ${what}, longest hold`, undo.held)
    }
    const { whole, held: heldBySave } = await page.evaluate(() => stages.save())
    rows.set('save', whole)
    rows.set('save, longest hold', heldBySave)
    const plot = await page.evaluate(() => stages.plot())
    rows.set('plot to PDF', plot.whole)
    rows.set('plot, longest hold', plot.held)
  } finally {
    await quillmere.close()
  }
  return rows
}

/** The time that 95 of 100 frames keep to while the hand moves the drawing. */
async function pan(page: Page): Promise<Row> {
  const [x, y] = [600, 400]
  await page.mouse.move(x, y)
  await page.mouse.down({ button: 'middle' })
  // The page decides when the measuring is over. The loop below moves the pointer until this
  // promise settles, whether it succeeds or fails, so a failure cannot leave the loop running.
  const watching = page.evaluate(() => stages.frameGaps(1500))
  let isOver = false
  const gaps = watching.finally(() => {
    isOver = true
  })
  for (let step = 1; !isOver; step++) {
    // A smooth sway of at most 250 pixels to either side, so x stays between 350 and 850. One full
    // sway takes about 126 steps.
    const way = 250 * Math.sin(step / 20)
    await page.mouse.move(x + way, y + way / 3)
  }
  await page.mouse.up({ button: 'middle' })
  const sorted = await gaps
  // The gaps are not sorted here, so they must arrive in rising order. With 90 gaps the index is
  // floor(0.95 × 89) = 84.
  return { time: sorted[Math.floor(0.95 * (sorted.length - 1))] }
}

const SMALL = 400
const RUNS = 5
/** How long a quick hand takes to choose a file. */
const CHOOSING_MS = 2000

/** From the end of the dialog until the picture. */
async function measureDwg(): Promise<Rows> {
  const rows: Rows = new Map()
  const quillmere = await launch(dirname(fileURLToPath(import.meta.url)))
  try {
    const { page, host, folder, dialogs } = quillmere
    // Line number at runs from (at, 0) to (0, at), so the first one has no length.
    const dwg = dwgFile({
      lines: Array.from({ length: SMALL }, (_, at) => [
        { x: at, y: 0 },
        { x: 0, y: at },
      ]),
    })
    const { dwg: converter } = host.services
    // The DXF is made from the DWG by the converter itself, so both files hold the same drawing.
    const { dxfBytes } = await converter.toDxf(dwg)
    // Opens the file RUNS times and gives the best time, the one least disturbed by other work on
    // the machine.
    const open = async (name: string, content: Uint8Array, choosing: number) => {
      const times: number[] = []
      for (let run = 0; run < RUNS; run++) {
        // Every run begins with a renewed window and an empty cache, as a conversion kept from the
        // run before would make the DWG look faster than it is. The stages have to be added again
        // after that.
        await quillmere.renew()
        await converter.cache.clear()
        await quillmere.addModule('bench/stages.ts', 'stages')
        const path = join(folder, name)
        writeFileSync(path, content)
        const picture = new Promise<number>((resolve) => {
          const choose = async () => {
            await delay(choosing)
            // The watch starts when the choice is made and is not awaited, so the path goes back
            // to the dialog at once. Resolving with its promise makes picture wait for the result.
            resolve(page.evaluate(async () => (await stages.watchOpening()).picture))
            return [path]
          }
          // The choosing time already runs from here, just before the page is told to open.
          dialogs.answerNext(choose())
        })
        // Without void, evaluate would wait for the whole opening to end.
        await page.evaluate(() => void app.documents.open())
        times.push(await picture)
      }
      return Math.min(...times)
    }
    const floor = await open('small.dxf', dxfBytes, CHOOSING_MS)
    rows.set('open a small DXF', { time: floor })
    const time = await open('small.dwg', dwg, CHOOSING_MS)
    rows.set('open the same as DWG', { time, floor })
    // With no time spent on choosing, whatever gets ready behind the dialog has no head start.
    rows.set('open it before the converter is ready', {
      time: await open('small.dwg', dwg, 0),
      floor,
    })
  } finally {
    await quillmere.close()
  }
  return rows
}

/**
 * Needs at least one result, with the sizes in the same order as the results. Growth and floor are
 * worked out for the last size; with a single size the growth stays blank.
 */
function table(sizes: readonly number[], results: readonly Rows[]): string {
  const last = results[results.length - 1]
  const previous = results.at(-2)
  const lines = [
    ['milliseconds', ...sizes.map((size) => size.toLocaleString('en')), 'grows', 'MB', '× floor'],
  ]
  // The names of all sizes together, in the order in which they were first set, so a stage that
  // one size lacks still gets its row.
  for (const name of new Set(results.flatMap((rows) => [...rows.keys()]))) {
    const row = last.get(name)
    // A missing or zero time leaves the growth blank instead of dividing by it. 150 ms after 12 ms
    // gives ×12.5.
    const earlier = previous?.get(name)?.time
    lines.push([
      name,
      ...results.map((rows) => shown(rows.get(name)?.time)),
      row && earlier ? `×${shown(row.time / earlier)}` : '',
      row?.megabytes?.toFixed(0) ?? '',
      row?.floor ? (row.time / row.floor).toFixed(2) : '',
    ])
  }
  // Every line needs as many cells as the heading, since the widths are taken column by column.
  const widths = lines[0].map((_, column) => Math.max(...lines.map((line) => line[column].length)))
  return lines
    .map((line) =>
      line
        .map((cell, i) => (i ? cell.padStart(widths[i]) : cell.padEnd(widths[i])))
        .join('  ')
        .trimEnd(),
    )
    .join('\n')
}

/**
 * Fewer decimals the larger the value: 123.4 becomes 123, 12.34 becomes 12.3 and 0.1234 becomes
 * 0.123.
 */
function shown(value: number | undefined): string {
  if (value === undefined) return ''
  return value >= 100 ? value.toFixed(0) : value >= 1 ? value.toFixed(1) : value.toFixed(3)
}

/**
 * Sizes given on the command line replace the usual ones. They should rise, as the table compares
 * the last with the one before it.
 */
const given = process.argv.slice(2).map(Number)
const sizes = given.length ? given : SIZES
const results: Rows[] = []
// One after another, so that the windows do not compete for the processor.
for (const size of sizes) {
  console.log(`Measuring ${size.toLocaleString('en')} entities…`)
  results.push(await measure(size))
}
console.log(table(sizes, results))
console.log('Measuring a small DWG…')
console.log(table([SMALL], [await measureDwg()]))
