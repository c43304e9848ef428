/**
 * Hatch patterns from .pat files: loaded, listed and removed. Their definitions are kept in the settings, not
 * the paths of their files.
 */
import {
  loadedPatterns,
  setLoadedPatterns,
} from '../../../src/core/geometry/hatch/hatchPatterns.ts'
import { mergePatterns } from '../../../src/core/geometry/hatch/keptPatterns.ts'
import { type LoadedPattern, parsePat } from '../../../src/core/geometry/hatch/patFile.ts'
import type { App } from '../../app/app.ts'
import { readSetting, storeSetting } from '../../app/settings.ts'
import { counted, el, message, modal, tableHead, toast } from '../kit.ts'
import { chosenTexts } from './chosenTexts.ts'

/**
 * Keeps the loaded hatch patterns in step with the tool panel, the drawn hatches and the saved
 * settings. Loading reads and parses the picked files, merges the result with the patterns already
 * loaded and passes the whole new set to `applyPatterns`; removal from the list takes the same
 * way. `loadSavedPatterns` goes in the other direction, from the settings to the loaded set, and
 * so stores nothing.
 */
const PATTERNS_KEY = 'hatch.patterns'
const LOAD_TITLE = 'Load hatch patterns'
const NAMES_SHOWN = 12
const PROBLEMS_SHOWN = 50

/** Brings back the patterns of earlier runs. */
export async function loadSavedPatterns(app: App): Promise<void> {
  // The set is replaced before the panel is refreshed, so that the refresh finds the new patterns.
  setLoadedPatterns(await readSetting(PATTERNS_KEY))
  app.toolPanel.refreshPatterns()
}

/**
 * Takes the complete new set, not an addition: a pattern left out of it is gone. The set has to be
 * replaced first, since the panel and the hatches are then brought up to date from it.
 */
function applyPatterns(app: App, patterns: readonly LoadedPattern[]): void {
  setLoadedPatterns(patterns)
  app.toolPanel.refreshPatterns()
  // Hatches that only name their pattern are drawn by what is loaded.
  for (const { places } of app.tabs) places.forgetScenes()
  app.vp.refreshStructure()
  // Saving isn't waited for, so the screen doesn't depend on how long it takes.
  storeSetting(PATTERNS_KEY, [...patterns])
}

/**
 * The files are all read and parsed before anything is applied, so one that can't be read leaves
 * the loaded patterns as they were.
 */
export async function loadPatFile(app: App): Promise<void> {
  try {
    await load(app)
  } catch (error) {
    await message(LOAD_TITLE, (error as Error).message)
  }
}

async function load(app: App): Promise<void> {
  const files = await chosenTexts({ name: 'Hatch patterns (*.pat)', extensions: ['pat'] }, true)
  if (!files.length) return
  const problems: string[] = []
  /** Where each new pattern came from. */
  const fresh = new Map<LoadedPattern, string>()
  for (const { name: file, text } of files) {
    const { patterns, errors } = parsePat(text)
    // Keyed by the pattern object, not its name, so patterns of the same name from two files keep
    // their own origin. The lookups below rely on `mergePatterns` handing back these same objects.
    for (const pattern of patterns) fresh.set(pattern, file)
    for (const { line, message: problem } of errors) {
      problems.push(`${file}${line ? `, line ${line}` : ''}: ${problem}`)
    }
  }
  const { patterns, tooLarge, dropped } = mergePatterns(loadedPatterns(), [...fresh.keys()])
  for (const pattern of tooLarge) {
    problems.push(`${fresh.get(pattern)}: Pattern ${pattern.name} is too large to be kept.`)
  }
  // What was dropped can be old or new. With three dropped, one of them from these files, `older`
  // is 2 and the new one gets a line of its own among the problems.
  const older = dropped.filter((pattern) => !fresh.has(pattern)).length
  for (const pattern of dropped) {
    const file = fresh.get(pattern)
    if (file) problems.push(`${file}: There was no room for pattern ${pattern.name}.`)
  }
  // When the files held no pattern, the loaded set and the settings stay untouched.
  if (fresh.size) applyPatterns(app, patterns)

  // Taken from the merged set, so a new pattern that was too large or found no room isn't
  // announced as loaded.
  const names = patterns.filter((pattern) => fresh.has(pattern)).map(({ name }) => name)
  const headline = fresh.size ? loadedText(names) : 'No patterns were found in the file.'
  // A toast is enough when all went well; anything to report needs a dialog that stays until it is
  // read.
  if (!problems.length && !older && names.length) toast(headline, 4000)
  else await message(LOAD_TITLE, headline, [older > 0 && olderText(older), problemList(problems)])
}

function loadedText(names: readonly string[]): string {
  if (!names.length) return 'No pattern was loaded.'
  // With 13 names, 12 are written and ", …" follows, while the count still says 13.
  const shown = names.slice(0, NAMES_SHOWN).join(', ') + (names.length > NAMES_SHOWN ? ', …' : '')
  return `${counted(names.length, 'pattern')} loaded: ${shown}.`
}

function olderText(count: number): HTMLElement {
  const were = count === 1 ? 'pattern was' : 'patterns were'
  return el('p', {
    text: `${count} older loaded ${were} removed to keep the saved list within the settings size limit.`,
  })
}

function problemList(problems: readonly string[]) {
  if (!problems.length) return null
  // With 53 problems, the first 50 are listed and the last line reads "… 3 more".
  const more = problems.length - PROBLEMS_SHOWN
  const lines = problems.slice(0, PROBLEMS_SHOWN)
  if (more > 0) lines.push(`… ${more} more`)
  return [
    el('p', { text: 'Lines that were skipped:' }),
    el('pre', { class: 'report wrapped', tabindex: 0, text: lines.join('\n') }),
  ]
}

/** Lists the loaded patterns and lets the user remove them. */
export async function patternsDialog(app: App): Promise<void> {
  const content = el('div', { class: 'patterns' })
  // Compares objects, so it removes just the pattern of the pressed button. `show` is declared
  // further down, which works because this runs on a click, after both are set.
  const remove = (pattern: LoadedPattern) => {
    applyPatterns(
      app,
      loadedPatterns().filter((other) => other !== pattern),
    )
    show()
    // The keyboard stays in the list while there is something to remove.
    const next = content.querySelector('button') ?? document.querySelector('#dlg .primary')
    ;(next as HTMLElement | null)?.focus()
  }
  // Replaces what is inside `content` and keeps the element itself, so the open dialog changes in
  // place.
  const show = () => content.replaceChildren(patternTable(remove))
  show()
  const note =
    'Hatches already drawn keep their pattern lines in the drawing; removing a pattern only affects new hatches.'
  await modal('Hatch patterns', [content, el('p', { class: 'note', text: note })])
}

function patternTable(remove: (pattern: LoadedPattern) => void): HTMLElement {
  const patterns = loadedPatterns()
  if (!patterns.length) {
    return el('p', {
      text: 'No patterns are loaded. Format > Load patterns from .pat file… adds the patterns of an acad.pat / acadiso.pat style file.',
    })
  }
  // The empty heading stands over the column of Remove buttons.
  const heads = ['Name', 'Description', 'Lines', 'Units', '']
  return el(
    'table',
    null,
    tableHead(heads),
    el(
      'tbody',
      null,
      patterns.map((pattern) => {
        const { name, description, lines, units } = pattern
        const button = el('button', {
          type: 'button',
          text: 'Remove',
          'aria-label': `Remove ${name}`,
          onclick: () => remove(pattern),
        })
        const cells = [name, description, lines.length, units ?? ''].map((text) =>
          el('td', { text }),
        )
        return el('tr', null, cells, el('td', null, button))
      }),
    ),
  )
}
