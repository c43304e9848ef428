/**
 * The one table of everything the window can ask for. A handler receives its arguments exactly as
 * the page sent them and checks each before it touches a file, a dialog or a store.
 */
import type { RequestName, Requests } from '../../src/api/contract.ts'
import type { Services } from '../services.ts'
import { autosaveHandlers } from './autosave.ts'
import { clipboardHandlers } from './clipboard.ts'
import { dwgHandlers } from './dwg.ts'
import { fileHandlers } from './files.ts'
import { referenceHandlers } from './references.ts'
import { sessionHandlers } from './session.ts'
import { settingsHandlers } from './settings.ts'
import { symbolHandlers } from './symbols.ts'
import { windowHandlers } from './window.ts'

type Answer<Name extends RequestName> = Awaited<ReturnType<NonNullable<Requests[Name]>>>

export type Handlers = {
  [Name in RequestName]-?: (...args: unknown[]) => Answer<Name> | Promise<Answer<Name>>
}

/** Every operation the host offers. The page's `api` has exactly these. */
export function createHandlers(services: Services): Handlers {
  return {
    ...windowHandlers(services),
    ...fileHandlers(services),
    ...referenceHandlers(services),
    ...settingsHandlers(services),
    ...sessionHandlers(services),
    ...autosaveHandlers(services),
    ...symbolHandlers(services),
    ...clipboardHandlers(services),
    ...dwgHandlers(services),
  }
}
