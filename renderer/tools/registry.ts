/** Every tool of the window by its id, and the names that start them on the command line. */
import type { AppHost, ToolContract } from '../app/host.ts'

/** Each family of tools joins with one line: `...createLineTools(host)`. */
export function createTools(_host: AppHost): Record<string, ToolContract> {
  return {}
}

/** Names in lower case; look up own names only. */
export const TOOL_ALIASES: Record<string, string> = {}
