/** Every request of the window passes here: who asks, what is asked, then the handler's own checks. */
import type { WindowRequest } from '../shell/shell.ts'
import type { Handlers } from './handlers.ts'

export function createDispatch(handlers: Partial<Handlers>, startUrl: () => string | undefined) {
  const table = new Map(Object.entries(handlers))

  return async ({ senderUrl, fromWindow, operation, args }: WindowRequest): Promise<unknown> => {
    if (!fromWindow || !senderUrl || senderUrl.replace(/[?#].*$/s, '') !== startUrl())
      throw new Error('unauthorised sender')
    const handler = table.get(operation)
    if (!handler) throw new Error(`unknown operation: ${operation}`)
    return handler(...args)
  }
}
