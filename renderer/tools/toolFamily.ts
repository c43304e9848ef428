/** How the tools that belong together join the window. */
import type { AppHost, ToolContract } from '../app/host.ts'

export interface ToolFamily {
  /** A new instance for each id. The host's viewport is there, the rest of it once a tool is used. */
  create(host: AppHost): Record<string, ToolContract>
  /**
   * What starts each tool on the command line beside its own id, in lower case. A tool that isn't here
   * can't be typed.
   */
  names: Readonly<Record<string, readonly string[]>>
}
