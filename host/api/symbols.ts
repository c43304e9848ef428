/** The user's folders of symbol files; the library checks every id and path itself. */
import type { Services } from '../services.ts'
import type { Handlers } from './handlers.ts'

type SymbolHandlers = Pick<
  Handlers,
  | 'symbolsAddFolder'
  | 'symbolsFolders'
  | 'symbolsRemoveFolder'
  | 'symbolsList'
  | 'symbolsRead'
  | 'symbolsThumbGet'
  | 'symbolsThumbPut'
>

export function symbolHandlers({ symbols }: Services): SymbolHandlers {
  return {
    symbolsAddFolder: () => symbols.addFolder(),
    symbolsFolders: () => symbols.folders(),
    symbolsRemoveFolder: (id) => symbols.removeFolder(id),
    symbolsList: (id) => symbols.list(id),
    symbolsRead: (id, rel) => symbols.read(id, rel),
    symbolsThumbGet: (id, rel) => symbols.thumbGet(id, rel),
    symbolsThumbPut: (id, rel, png) => symbols.thumbPut(id, rel, png),
  }
}
