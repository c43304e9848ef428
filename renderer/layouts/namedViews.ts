/** VIEW: the named views of the space shown, in a dialog and in the View menu. */
import { MODEL } from '../../src/core/layouts/spaces.ts'
import { FORBIDDEN_CHARACTERS } from '../../src/core/model/names.ts'
import type { NamedView } from '../../src/core/model/types.ts'
import {
  deleteView,
  findView,
  renameView,
  restorable,
  restoreView,
  saveView,
  validViewName,
  viewFromBox,
  viewFromScreen,
  viewsIn,
} from '../../src/core/model/views.ts'
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import {
  el,
  message,
  modal,
  orCancel,
  pressMainButton,
  promptDialog,
  select,
} from '../dialogs/kit.ts'
import { pickBox } from '../tools/pickPoint.ts'

const MENU_VIEWS = 10
/** What the drawing calls the space of the model's views. */
const MODEL_SPACE = 'model'

const viewSpace = (app: App) => app.active.places.layout?.name ?? MODEL_SPACE

export function viewCommands(app: App): readonly Command[] {
  // The menus are built before there is a drawing.
  const menuView = (i: number): NamedView | undefined =>
    app.documents.active ? viewsIn(app.fileDoc, viewSpace(app)).filter(restorable)[i] : undefined
  return [
    {
      id: 'view',
      label: 'Named views…',
      names: ['view', 'v'],
      hint: 'VIEW',
      run: () => viewManager(app),
    },
    ...Array.from({ length: MENU_VIEWS }, (_, i) => ({
      id: `view-${i + 1}`,
      label: () => menuView(i)?.name ?? '',
      run: () => {
        const view = menuView(i)
        if (view) setCurrentView(app, view.name)
      },
      isOffered: () => menuView(i) !== undefined,
    })),
  ]
}

/** True when views can't be shown or taken, which the user has been told. */
function isRefused(app: App): boolean {
  if (app.active.places.block) {
    // A block's points are not those of the model.
    app.toast('Named views show the drawing: close the block editor first (BCLOSE).')
    return true
  }
  if (!app.vp.mspace) return false
  app.toast(
    'Named views work in model space or on the layout sheet: leave the viewport first (PSPACE).',
  )
  return true
}

/** Shows a named view; no change of the drawing, though a save keeps how the model is turned. */
function setCurrentView(app: App, name: string): boolean {
  if (isRefused(app)) return false
  const { vp, fileDoc } = app
  const found = restoreView(fileDoc, name, vp.view.width, vp.view.height)
  if (!found) {
    app.toast(`View "${name}" cannot be shown (a 3D view, or no such view).`)
    return false
  }
  app.viewHistory.breakGesture(app.viewHistoryKey)
  vp.showAgain(found)
  return true
}

/** Saves what is shown, or a window the user picks; answers the view's name, null when it was not saved. */
async function newView(app: App): Promise<string | null> {
  const title = 'New view'
  const field = el('input', { type: 'text', class: 'wide' })
  const boundaries = ['Current display', 'Define window'] as const
  const boundary = select(
    boundaries.map((text) => [text, text]),
    boundaries[0],
    () => {},
  )
  const form = el(
    'div',
    { class: 'form' },
    el('label', null, 'View name ', field),
    el('label', null, 'Boundary ', boundary),
  )
  const isAccepted = await app.answerHere(modal(title, form, orCancel('OK')))
  if (!isAccepted) return null
  const name = field.value.trim()
  if (!validViewName(name)) {
    const why = `"${name}" is not a valid view name: it cannot contain ${FORBIDDEN_CHARACTERS}`
    await message(title, name ? why : 'Enter a name for the view.')
    return null
  }
  if (isRefused(app)) return null
  const space = viewSpace(app)
  const { session, fileDoc } = app
  let view = viewFromScreen(name, app.vp.view, space)
  if (boundary.value === boundaries[1]) {
    const box = await pickBox(app, [
      'VIEW  first corner of the window',
      'VIEW  opposite corner of the window',
    ])
    if (!box) return null
    view = viewFromBox(name, box, space)
  }
  const existing = findView(fileDoc, name)
  if (existing) {
    const text = `A view named "${existing.name}" already exists. Replace it?`
    const replaces = await app.answerHere(modal(title, el('p', { text }), orCancel('Replace')))
    if (!replaces) return null
  }
  try {
    return saveView(session, view).name
  } catch (error) {
    await message(title, (error as Error).message)
    return null
  }
}

const number = (value: number) => String(Number(value.toPrecision(6)))

function description(views: readonly NamedView[], view: NamedView | undefined): string {
  if (!views.length) {
    return 'No named views in this space yet: use New… to save the current display.'
  }
  if (!view) return ''
  const { center, width, height } = view
  return `Centre (${number(center.x)}, ${number(center.y)}), ${number(width)} wide, ${number(height)} high`
}

type Choice = 'set' | 'new' | 'update' | 'rename' | 'delete'

/** The dialog comes back after each of its actions. */
async function viewManager(app: App): Promise<void> {
  const { toolId } = app
  const place = app.active.places.shown
  let selected = ''
  // A drawing or a command that the user went on to isn't covered again.
  while (app.active.places.shown === place && app.toolId === toolId) {
    const answer = await askAction(app, selected)
    if (!answer) return
    const { choice, view } = answer
    if (choice === 'new') {
      selected = (await newView(app)) ?? view?.name ?? ''
    } else if (!view) {
      await message('Named views', 'Choose a view in the list first.')
    } else if (choice === 'set') {
      if (setCurrentView(app, view.name)) return
      selected = view.name
    } else selected = await changeView(app, choice, view)
  }
}

async function askAction(
  app: App,
  selected: string,
): Promise<{ choice: Choice; view: NamedView | undefined } | null> {
  const space = viewSpace(app)
  const views = viewsIn(app.fileDoc, space)
  const shown = views.find(({ name }) => name === selected) ?? views.find(restorable) ?? views[0]
  const chosen = () => views[list.selectedIndex]
  const note = el('p', { class: 'note' })
  const describe = () => {
    note.textContent = description(views, chosen())
  }
  const list = el(
    'select',
    {
      size: 10,
      class: 'wide',
      'aria-label': 'Named views',
      onchange: describe,
      ondblclick: ({ target }: Event) => {
        if (target instanceof HTMLOptionElement) pressMainButton()
      },
    },
    views.map((view) =>
      restorable(view)
        ? el('option', { text: view.name })
        : el('option', { class: 'dimmed', text: `${view.name}  (3D view, cannot be shown)` }),
    ),
  )
  list.selectedIndex = shown ? views.indexOf(shown) : -1
  describe()
  const choice = await app.answerHere(
    modal<Choice | null>(
      `Named views: ${space === MODEL_SPACE ? MODEL : space}`,
      [list, note],
      [
        { label: 'Set current', value: 'set', primary: true },
        { label: 'New…', value: 'new' },
        { label: 'Update', value: 'update' },
        { label: 'Rename…', value: 'rename' },
        { label: 'Delete', value: 'delete' },
        { label: 'Close', value: null },
      ],
    ),
  )
  return choice && { choice, view: chosen() }
}

/** Answers the name of the view to select afterwards. */
async function changeView(app: App, choice: Choice, view: NamedView): Promise<string> {
  const { session, vp } = app
  const { name, space, dxf: _asRead, ...rest } = view
  if (choice === 'delete') {
    deleteView(session, name)
    return ''
  }
  if (choice === 'update') {
    if (isRefused(app)) return name
    saveView(session, { ...rest, ...viewFromScreen(name, vp.view, space) })
    app.toast(`View "${name}" updated to the current display.`, 2000)
    return name
  }
  const typed = (await app.answerHere(promptDialog(`Rename view "${name}"`, name)))?.trim()
  if (typed === undefined || typed === name) return name
  try {
    return renameView(session, name, typed).name
  } catch (error) {
    await message('Rename view', (error as Error).message)
    return name
  }
}
