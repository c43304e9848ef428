/**
 * The command line. An entry is offered to the tool first, then looked up as a tool's name and as a
 * command, and last read as a coordinate.
 */
import type { CommandHistory } from '../../../src/core/commandLine/history.ts'
import { drawingText } from '../../../src/core/edit/fragments.ts'
import { parseCoordinate, type TypedCoordinate } from '../../../src/core/geometry/coordinates.ts'
import type { Point } from '../../../src/core/model/types.ts'
import { orthoPoint } from '../../../src/core/pick/tracking.ts'
import { toast } from '../../dialogs/kit.ts'
import { keptFrom } from '../../viewport/resolvePoint.ts'
import { passToRepeated } from '../../viewport/staysSelected.ts'
import type { AppHost } from '../host.ts'
import { shownUnits } from '../units.ts'

/** Nothing is going on: the Select tool waits, and no grip is being moved. */
export function isIdle({ toolId, tool }: AppHost): boolean {
  return toolId === 'select' && !tool?.hot
}

export function submit(app: AppHost, text: string): void {
  const { tool } = app
  const entry = text.trim()
  if (!entry) {
    if (!isIdle(app)) tool?.key?.({ key: 'Enter' })
    else if (app.pendingEnter) app.pendingEnter()
    else repeatLast(app)
  } else if (!tool?.text?.(entry) && !run(app, entry.toLowerCase()) && !enterPoint(app, entry)) {
    const unknown = `Unknown command "${entry}".`
    toast(unknown)
    app.log(unknown)
  }
  app.vp.renewPointer()
  app.refreshPrompt()
}

/** These choose objects for the next command, which may be the one before once more. */
const CHOOSING: ReadonlySet<string> = new Set(['select', 'selectall', 'selectsimilar', 'qselect'])

function run(app: AppHost, name: string): boolean {
  const { commands } = app
  const command = commands.withName(name)
  if (command && !commands.isRefused(name)) {
    // Keys and menus save, undo or zoom in between, and Enter then goes on with the tool.
    if (isIdle(app) && !CHOOSING.has(command.id)) app.lastCommand = command.id
    commands.run(command)
  }
  return command !== undefined
}

/** The command before the last one would do something else to what is selected: erase it, for instance. */
function repeatLast(app: AppHost): void {
  const { lastCommand, tools, commands, vp } = app
  if (Object.hasOwn(tools, lastCommand)) {
    passToRepeated(vp, tools[lastCommand])
    app.setTool(lastCommand)
  } else commands.run(lastCommand)
}

/** Gives the tool a typed point, unless it isn't one or nobody waits for one. */
function enterPoint(app: AppHost, entry: string): boolean {
  const typed = isIdle(app) ? null : typedCoordinate(app, entry)
  if (!typed) return false
  const { vp, tool } = app
  if (tool?.choosesObjects) {
    toast(`"${entry}" chooses nothing: click the objects, or drag a window around them.`)
    return true
  }
  if (typed.x === undefined) {
    toast(`"${entry}" doesn't say where: click there, or type x,y.`)
    return true
  }
  const { x, y, distance } = typed
  if (distance && x === vp.lastPoint?.x && y === vp.lastPoint.y) {
    toast(`Move the pointer to show which way "${entry}" goes.`)
    return true
  }
  vp.cursor = { x, y }
  vp.givenPoint = { x, y }
  tool?.click?.({ x, y })
  vp.requestRender()
  return true
}

function typedCoordinate(app: AppHost, entry: string): TypedCoordinate | null {
  const { vp, active } = app
  const { lastPoint, givenPoint, snapMarker } = vp
  const header = active?.doc.header
  // A sheet may be in millimetres, though the drawing is in feet.
  const units = shownUnits(app)
  const track = snapMarker && 'track' in snapMarker ? snapMarker.track : null
  if (track) {
    // A bare distance counts along the tracking line under the cursor.
    const along = parseCoordinate(entry, track.from, track.dir, header, units)
    if (along?.distance !== undefined && isFinitePoint(along)) return along
  }
  const end = wayTo(vp)
  const direction = lastPoint && { x: end.x - lastPoint.x, y: end.y - lastPoint.y }
  const typed = parseCoordinate(
    entry,
    lastPoint ?? givenPoint ?? undefined,
    direction,
    header,
    units,
  )
  return typed?.x === undefined || isFinitePoint(typed) ? typed : null
}

/** Where a bare distance goes. A snap may lie beside the line that ortho keeps it to. */
function wayTo(vp: AppHost['vp']): Point {
  const from = vp.settings.ortho ? keptFrom(vp) : null
  return from ? orthoPoint(from, vp.cursor) : vp.cursor
}

const isFinitePoint = ({ x, y }: Partial<Point>) => Number.isFinite(x) && Number.isFinite(y)

/** What was begun on the command line, which is then empty. */
export function takeLine(box: HTMLInputElement): string {
  const { value } = box
  box.value = ''
  return value
}

export function bindCommandBox(app: AppHost, box: HTMLInputElement, history: CommandHistory): void {
  const { canvas } = app.vp
  const recall = (entry: string | null) => {
    if (entry === null) return
    box.value = entry
    box.setSelectionRange(entry.length, entry.length)
  }
  const enter = () => {
    const text = takeLine(box)
    canvas.focus()
    app.submit(text)
  }
  const leave = () => {
    box.value = ''
    canvas.focus()
    app.tool?.key?.({ key: 'Escape' })
    app.vp.renewPointer()
    app.refreshPrompt()
  }
  box.addEventListener('paste', (event) => {
    if (drawingText(event.clipboardData?.getData('text/plain')) === null) return
    event.preventDefault()
    app.commands.run('pasteclip')
  })
  box.addEventListener('keydown', (event) => {
    const { key } = event
    if (event.isComposing || event.ctrlKey || event.altKey || event.metaKey) return
    const isRecalling = !box.value || box.value === history.recalled
    if (key === 'Enter') enter()
    else if (key === 'Escape' && !app.historyView.open) leave()
    else if (isRecalling && key === 'ArrowUp') recall(history.older())
    else if (isRecalling && key === 'ArrowDown') recall(history.newer())
    else if (key === 'Tab' && !event.shiftKey && box.value.trim()) {
      // Whoever is used to going on to the angle with it types on: that must not become one long number.
      box.setRangeText(' ', box.selectionStart ?? 0, box.selectionEnd ?? 0, 'end')
    } else return
    event.preventDefault()
    event.stopPropagation()
  })
}
