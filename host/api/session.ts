/** The last session and the recent files, as the window asks for them. */
import type { Services } from '../services.ts'
import type { Handlers } from './handlers.ts'

type SessionHandlers = Pick<
  Handlers,
  | 'sessionUpdate'
  | 'sessionInfo'
  | 'sessionRestore'
  | 'sessionDismiss'
  | 'recentList'
  | 'recentOpen'
  | 'recentClear'
>

export function sessionHandlers({ lastSession }: Services): SessionHandlers {
  return {
    sessionUpdate: (open) => lastSession.update(open),
    sessionInfo: () => lastSession.info(),
    sessionRestore: () => lastSession.restore(),
    sessionDismiss: () => lastSession.dismiss(),
    recentList: () => lastSession.recentFiles(),
    recentOpen: (path) => lastSession.openRecent(path),
    recentClear: () => lastSession.clearRecent(),
  }
}
