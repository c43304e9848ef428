/**
 * Where symbols come from: the program's own set, and folders of drawings that the user added. What was read
 * and drawn once is kept, so that the panel and the palette together ask for it once.
 */
import type { Api } from '../../src/api/contract.ts'
import { runSliced } from '../../src/core/model/steps.ts'
import { builtinSymbols } from '../../src/core/symbols/builtin.ts'
import { drawSymbolThumb } from '../../src/core/symbols/linework.ts'
import { symbolsFromDxfSteps } from '../../src/core/symbols/reading.ts'
import { cleanSymbolName, type LibrarySymbol } from '../../src/core/symbols/symbol.ts'
import { joinRel } from '../../src/core/xref/paths.ts'
import { Queue } from '../app/queue.ts'
import { el } from '../dialogs/kit.ts'

/** One place that symbols come from. */
export interface SourceEntry {
  id: string
  kind: 'builtin' | 'folder'
  name: string
  path?: string | null
}

export const BUILTIN_SOURCE: SourceEntry = Object.freeze({
  id: 'builtin',
  kind: 'builtin',
  name: 'Built-in',
})

interface BuiltinItem {
  /** Names it in its source. */
  key: string
  name: string
  category: string
  file?: undefined
}

interface FileItem extends Omit<BuiltinItem, 'file'> {
  /** The file's name, and its path in the folder. */
  file: string
  rel: string
  size: number
  mtimeMs: number
}

/** One entry of a source: a symbol of the program, or a file. */
export type SymbolItem = BuiltinItem | FileItem

export interface SymbolItems {
  items: SymbolItem[]
  /** The folder holds more files than are listed. */
  truncated: boolean
}

export type SymbolSource = ReturnType<typeof createSymbolSource>

const THUMB_SIZE = 64

/** Bytes of symbol files that stay read. The ones unused for longest go first. */
const MAX_KEPT = 64 * 1024 * 1024

type SymbolApi = Pick<Api, Extract<keyof Api, `symbols${string}`>>

interface Kept {
  symbols: Promise<LibrarySymbol[]>
  size: number
}

export function createSymbolSource(api: SymbolApi) {
  const loaded = new Map<string, Kept>()
  const thumbnails = new Map<string, Promise<string | null>>()

  /** One file to a frame at the most: lists are scrolled while their pictures come in. */
  const parsing = new Queue()

  function loadSymbol(source: SourceEntry, item: SymbolItem): Promise<LibrarySymbol[]> {
    const key = keyOf(source, item)
    const known = loaded.get(key)
    const kept = known ?? {
      symbols: read(source, item),
      size: item.file === undefined ? 0 : item.size,
    }
    loaded.delete(key)
    loaded.set(key, kept)
    if (!known) {
      // The next request tries again.
      kept.symbols.catch(() => loaded.get(key) === kept && loaded.delete(key))
      forgetOldest(loaded)
    }
    return kept.symbols
  }

  async function read(source: SourceEntry, item: SymbolItem) {
    const { key, category } = item
    if (item.file === undefined) {
      const symbol = builtinSymbols().find(({ id }) => id === key)
      if (!symbol) throw new Error(`no built-in symbol ${key}`)
      return [symbol]
    }
    const { bytes } = await api.symbolsRead(source.id, item.rel)
    const symbols = await parsing.run(async () => {
      await new Promise(requestAnimationFrame)
      const path = source.path ? joinRel(source.path, item.rel) : item.file
      return runSliced(symbolsFromDxfSteps(bytes, path), { budgetMs: 6 })
    })
    return symbols.map((symbol) => ({ ...symbol, category }))
  }

  async function picture(source: SourceEntry, item: SymbolItem): Promise<string | null> {
    const file = item.file === undefined ? null : item
    const stored = file && (await api.symbolsThumbGet(source.id, file.rel).catch(() => null))
    if (stored) return addressOf(stored)
    try {
      const [symbol] = await loadSymbol(source, item)
      const image = draw(symbol)
      if (file && image) void store(source, file, image)
      return image
    } catch {
      return null
    }
  }

  async function store({ id }: SourceEntry, { rel }: FileItem, image: string): Promise<void> {
    try {
      await api.symbolsThumbPut(id, rel, bytesOf(image))
    } catch {
      // It is drawn again in the next run.
    }
  }

  async function listSymbols(source: SourceEntry): Promise<SymbolItems> {
    if (source.kind === 'builtin') return { items: builtinItems(), truncated: false }
    const { files, truncated } = await api.symbolsList(source.id)
    const items = files.map(({ rel, name, ...file }) => ({
      ...file,
      rel,
      key: rel,
      file: name,
      name: cleanSymbolName(name),
    }))
    return { items, truncated }
  }

  return {
    async listSources(): Promise<SourceEntry[]> {
      const folders = await api.symbolsFolders()
      return [BUILTIN_SOURCE, ...folders.map(folderEntry)]
    },

    /** Lets the user choose a folder; null when cancelled. */
    async addFolder(): Promise<SourceEntry | null> {
      const folder = await api.symbolsAddFolder()
      return folder && folderEntry(folder)
    },

    async removeFolder({ id }: SourceEntry): Promise<void> {
      await api.symbolsRemoveFolder(id)
    },

    listSymbols,

    /** The item as its file is now, which may have been saved again since it was listed. */
    async current(source: SourceEntry, item: SymbolItem): Promise<SymbolItem> {
      if (item.file === undefined) return item
      const { items } = await listSymbols(source).catch(() => ({ items: [] }))
      return items.find(({ key }) => key === item.key) ?? item
    },

    /** The symbols of an item: one, but for a library of blocks. */
    loadSymbol,

    /** The address that holds a picture of the item's first symbol; null when it can't be drawn. */
    thumbnail(source: SourceEntry, item: SymbolItem): Promise<string | null> {
      const key = keyOf(source, item)
      let image = thumbnails.get(key)
      if (!image) {
        image = picture(source, item)
        thumbnails.set(key, image)
      }
      return image
    },
  }
}

/** A file that has changed is another one. */
function keyOf({ id }: SourceEntry, item: SymbolItem): string {
  const version = item.file === undefined ? [] : [item.mtimeMs, item.size]
  return JSON.stringify([id, item.key, ...version])
}

const folderEntry = ({ id, name, path }: { id: string; name: string; path: string | null }) =>
  ({ id, kind: 'folder', name, path }) satisfies SourceEntry

const builtinItems = (): SymbolItem[] =>
  builtinSymbols().map(({ id = '', name, category = '' }) => ({ key: id, name, category }))

function forgetOldest(loaded: Map<string, Kept>): void {
  let total = 0
  for (const { size } of loaded.values()) total += size
  for (const [key, { size }] of loaded) {
    if (total <= MAX_KEPT || loaded.size === 1) return
    loaded.delete(key)
    total -= size
  }
}

const PNG = 'data:image/png;base64,'

/** The picture itself as an address, so that nothing needs to be released when a cell goes. */
const addressOf = (png: Uint8Array): string =>
  PNG + btoa(Array.from(png, (byte) => String.fromCharCode(byte)).join(''))

const bytesOf = (address: string): Uint8Array =>
  Uint8Array.from(atob(address.slice(PNG.length)), (character) => character.charCodeAt(0))

/** Black on nothing: the dark theme turns it round. */
function draw(symbol: LibrarySymbol): string | null {
  // An offscreen canvas would encode its picture only when the window has nothing else to do.
  const canvas = el('canvas', { width: THUMB_SIZE, height: THUMB_SIZE })
  const ctx = canvas.getContext('2d', { willReadFrequently: true })
  const isDrawn = ctx !== null && drawSymbolThumb(ctx, symbol, THUMB_SIZE, THUMB_SIZE, '#000')
  return isDrawn ? canvas.toDataURL('image/png') : null
}
