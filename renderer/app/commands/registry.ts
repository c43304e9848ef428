/**
 * Every command of the window, one record for each. Menus, the command line, shortcuts, the Quick Access row
 * and the help read the records; nothing is run but through `run`, where a place of the drawing can refuse.
 * A name or a key given twice would hide a command, and a menu may name one that doesn't exist: the window
 * doesn't start with either.
 */
import type { MenuEntry } from '../../chrome/menuItems.ts'
import { keyName } from '../browser/keptKeys.ts'

export interface Command {
  /** Names it in menus and settings, in lower case. */
  id: string
  /** What menus call it; one that follows the state of the program is asked each time. */
  label?: string | (() => string)
  /** What runs it when typed on the command line, in lower case. */
  names?: readonly string[]
  /** The keys that run it, such as "Ctrl+Shift+C" or "F8". */
  keys?: readonly string[]
  /** What menus show at the right when that isn't the first key: a name to type, for instance. */
  hint?: string
  run(): unknown
  /** Gives its menu entry a tick. */
  isOn?(): boolean
  /** Leaves its menu entry out while false. */
  isOffered?(): boolean
}

/** Refuses a command by its id or typed name; it has told the user why when it answers true. */
export type Gate = (name: string) => boolean

export class Commands {
  /** What may refuse a command where the user is, such as an open block editor. */
  readonly gates = new Set<Gate>()
  private readonly byId = new Map<string, Command>()
  private readonly byName = new Map<string, Command>()
  private readonly byKey = new Map<string, Command>()

  add(...commands: Command[]): void {
    for (const command of commands) {
      claim(this.byId, command.id, command, 'command')
      for (const name of command.names ?? []) claim(this.byName, name, command, 'name')
      for (const key of command.keys ?? []) claim(this.byKey, key, command, 'key')
    }
  }

  get(id: string): Command | undefined {
    return this.byId.get(id)
  }

  withName(name: string): Command | undefined {
    return this.byName.get(name)
  }

  withKey(key: string): Command | undefined {
    return this.byKey.get(key)
  }

  /** All that can be typed. */
  get names(): readonly string[] {
    return [...this.byName.keys()]
  }

  isRefused(name: string): boolean {
    return [...this.gates].some((gate) => gate(name))
  }

  /** Runs a command, by its id too. */
  run(wanted: Command | string): unknown {
    const command = typeof wanted === 'string' ? this.existing(wanted) : wanted
    return this.isRefused(command.id) ? undefined : command.run()
  }

  /** The line of a menu for a command. */
  menuEntry(id: string): MenuEntry {
    const command = this.existing(id)
    const { label = id, hint, keys, isOn, isOffered } = command
    return [label, hint ?? keyName(keys?.[0]), () => this.run(command), isOn, isOffered]
  }

  /** To ask for a command that doesn't exist is a fault of the program. */
  private existing(id: string): Command {
    const command = this.byId.get(id)
    if (!command) throw new Error(`There is no command "${id}".`)
    return command
  }
}

function claim(known: Map<string, Command>, name: string, command: Command, what: string): void {
  const holder = known.get(name)
  if (holder) {
    throw new Error(`The ${what} "${name}" stands for both "${holder.id}" and "${command.id}".`)
  }
  known.set(name, command)
}
