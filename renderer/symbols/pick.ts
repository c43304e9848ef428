/** From a symbol chosen in a list to the tool that places it. */
import { recentWith } from '../../src/core/settings/symbolsPanel.ts'
import type { LibrarySymbol } from '../../src/core/symbols/symbol.ts'
import type { AppHost } from '../app/host.ts'
import { Queue } from '../app/queue.ts'
import { readSetting } from '../app/settings.ts'
import { api } from '../bridge.ts'
import { el, modal, orCancel, pressMainButton } from '../dialogs/kit.ts'
import type { SymbolInsertTool } from '../tools/blocks/symbolInsert.ts'
import type { SourceEntry, SymbolItem, SymbolSource } from './source.ts'

/** Only the newest pick may start the tool: a DWG can take long to read. */
let picks = 0

export async function pickSymbol(
  app: AppHost,
  src: SymbolSource,
  source: SourceEntry,
  item: SymbolItem,
): Promise<void> {
  picks += 1
  const pick = picks
  const reading = src.current(source, item).then((current) => src.loadSymbol(source, current))
  const question = reading.then(
    (symbols) => ({ symbols }),
    (error: Error) => {
      app.toast(`Symbols: ${error.message}`)
      return { symbols: null }
    },
  )
  const answer = await app.answerHere(question)
  if (pick !== picks) return
  if (!answer) app.toast(`Symbols: ${item.name} is not inserted: something else began first.`)
  if (!answer?.symbols) return
  const symbol = await chosenOf(answer.symbols, item)
  if (symbol === null || pick !== picks) return
  if (!symbol) {
    app.toast(`Symbols: ${item.name} has nothing to insert.`)
    return
  }
  remember(source, item)
  const tool = app.tools.symbolinsert as SymbolInsertTool
  tool.use(symbol)
  app.setTool('symbolinsert')
}

/** Asks which one when there are several; null when cancelled, undefined when there is none. */
async function chosenOf(
  symbols: readonly LibrarySymbol[],
  item: SymbolItem,
): Promise<LibrarySymbol | null | undefined> {
  if (symbols.length < 2) return symbols[0]
  const list = el(
    'select',
    {
      class: 'wide',
      size: Math.min(10, symbols.length),
      'aria-label': 'Symbol',
      ondblclick: pressMainButton,
    },
    symbols.map(({ name }, value) => el('option', { value, text: name })),
  )
  list.selectedIndex = 0
  const title = `${item.file ?? item.name}: ${symbols.length} symbols`
  const accepted = await modal(title, list, orCancel('OK'))
  return accepted ? symbols[list.selectedIndex] : null
}

/** One after another, so that two quick picks are both kept. */
const remembering = new Queue()

function remember({ id: sourceId }: SourceEntry, { key: file, name }: SymbolItem): void {
  const store = async () => {
    const list = await readSetting('symbols.recent')
    await api.settingsSet('symbols.recent', recentWith(list, { sourceId, file, name }))
  }
  void remembering.run(store).catch(() => {})
}
