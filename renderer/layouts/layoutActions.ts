/** What the user does with layouts: the menu of their tabs, and the commands LAYOUT and PAGESETUP. */
import {
  addLayout,
  copyLayout,
  copyName,
  deleteLayout,
  findLayout,
  layoutNameError,
  layoutsOf,
  moveLayout,
  nextLayoutName,
  renameLayout,
} from '../../src/core/layouts/commands.ts'
import { MODEL } from '../../src/core/layouts/spaces.ts'
import type { Layout } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import { setSpace, syncSpace } from '../app/layoutTabs.ts'
import { el, message, modal, orCancel, popMenu, select } from '../dialogs/kit.ts'
import { pageSetupDialog } from './pageSetup.ts'

/**
 * These need an existing layout, which `layoutAction` finds before it calls `changeLayout`.
 * Creating one and switching to one don't.
 */
type ChangingAction = 'copy' | 'rename' | 'delete' | 'left' | 'right' | 'pagesetup'
type LayoutAction = 'new' | 'set' | ChangingAction

export function layoutCommands(app: App): readonly Command[] {
  return [
    { id: 'layout', names: ['layout', 'lo'], run: () => layoutCommand(app) },
    {
      id: 'pagesetup',
      names: ['pagesetup'],
      run: () => {
        const { layout } = app.active.places
        // Returned so that whoever runs the command can wait for it; the toast for the model needs
        // no waiting.
        if (layout) return layoutAction(app, 'pagesetup', layout.name)
        app.toast('PAGESETUP works on a layout tab.')
      },
    },
  ]
}

/** Runs one action on the layout of this name, or on the model. */
async function layoutAction(app: App, action: LayoutAction, name: string): Promise<void> {
  try {
    // The order matters. "new" ignores the name, and "set" must come before the refusal for the
    // model, since switching to the model is allowed. For "set", a layout that is found gives its
    // own name, and otherwise the name is passed on as it came.
    if (action === 'new') await makeLayout(app)
    else if (action === 'set') setSpace(app, findLayout(app.fileDoc, name)?.name ?? name)
    else if (name === MODEL) app.toast('The Model tab cannot be changed.')
    else {
      const layout = findLayout(app.fileDoc, name)
      if (layout) await changeLayout(app, action, layout)
      else app.toast(`There is no layout "${name}".`)
    }
  } catch (error) {
    // The menu starts actions without waiting for them, so an error from a layout command has to
    // be shown here or nobody would handle it.
    await message('Layout', (error as Error).message)
  }
  // Runs after success, cancelling and failure alike.
  syncSpace(app)
}

async function makeLayout(app: App): Promise<void> {
  const { session, doc } = app.active
  const name = await askLayoutName(app, 'New layout', nextLayoutName(doc))
  // Uses the name of the layout that `addLayout` returns, not the text that was typed.
  if (name !== null) setSpace(app, addLayout(session, name).name)
}

async function changeLayout(app: App, action: ChangingAction, layout: Layout): Promise<void> {
  const { session, doc } = app.active
  const { name } = layout
  // Nothing in this table runs until one entry is picked at the end. Its type makes the compiler
  // ask for a handler whenever an action is added to `ChangingAction`.
  const actions: Record<ChangingAction, () => unknown> = {
    async copy() {
      const wanted = await askLayoutName(app, `Copy ${name}`, copyName(doc, layout))
      if (wanted !== null) copyLayout(session, name, wanted)
    },
    async rename() {
      // The layout itself goes along as the exception for the name check, because its present name
      // is what the field starts with.
      const wanted = await askLayoutName(app, `Rename ${name}`, name, layout)
      if (wanted !== null) renameLayout(session, name, wanted)
    },
    async delete() {
      // The tab menu has the same limit, but the LAYOUT command gets here without that menu.
      if (layoutsOf(doc).length <= 1) app.toast('A drawing keeps at least one layout.')
      else if (await confirmDelete(app, name)) {
        // What is pending on it would become a step after its end.
        app.handOver('leave')
        deleteLayout(session, name)
      }
    },
    left: () => moveLayout(session, name, -1),
    right: () => moveLayout(session, name, 1),
    pagesetup: () => pageSetupDialog(app, layout),
  }
  // Waiting here works for the plain and the asynchronous handlers, and lets their errors reach
  // the `catch` in `layoutAction`.
  await actions[action]()
}

/**
 * Only a true answer deletes; `null` and `false` both leave the layout alone.
 */
function confirmDelete(app: App, name: string): Promise<boolean | null> {
  const text = `The layout "${name}" and everything on it will be deleted.`
  return app.answerHere(modal('Delete layout', el('p', { text }), orCancel('Delete')))
}

/** Asks until the name can be used; null when cancelled. */
async function askLayoutName(
  app: App,
  title: string,
  value: string,
  except: Layout | null = null,
): Promise<string | null> {
  // Made once, outside the loop, so a refused name is still in the field when the dialog comes
  // back, selected and ready to be changed.
  const field = el('input', { type: 'text', size: 20, value })
  const form = el('div', { class: 'form' }, el('label', null, 'Layout name ', field))
  for (;;) {
    const answer = modal(title, form, orCancel('OK'))
    field.select()
    // The dialog is already created at this point, and the text is selected before waiting for the
    // answer.
    if (!(await app.answerHere(answer))) return null
    const error = layoutNameError(app.fileDoc, field.value, except)
    // Spaces at either end are dropped from the name handed back.
    if (!error) return field.value.trim()
    await message('Invalid layout name', error)
  }
}

export function tabMenu(app: App, name: string, event: MouseEvent): void {
  event.preventDefault()
  const layouts = layoutsOf(app.fileDoc)
  // A name that no layout has gives -1 and is treated as the model.
  const at = layouts.findIndex((layout) => layout.name === name)
  const isModel = at < 0
  // Holds only the name; `layoutAction` looks the layout up when the entry is chosen.
  const run = (action: LayoutAction) => () => void layoutAction(app, action, name)
  popMenu(event, [
    ['New layout', run('new')],
    ['Copy', run('copy'), isModel],
    ['Rename', run('rename'), isModel],
    ['Delete', run('delete'), isModel || layouts.length <= 1],
    ['Move left', run('left'), at <= 0],
    ['Move right', run('right'), isModel || at === layouts.length - 1],
    ['Page setup…', run('pagesetup'), isModel],
  ])
}

/** LAYOUT, with its options as buttons. */
async function layoutCommand(app: App): Promise<void> {
  const names = layoutsOf(app.fileDoc).map(({ name }) => name)
  const current = app.active.places.layout?.name ?? MODEL
  const options = ['New', 'Copy', 'Delete', 'Rename', 'Set', '?'] as const
  const option = await app.answerHere(
    modal('LAYOUT', el('p', { text: `Current: ${current}. Choose an option.` }), [
      ...options.map((value) => ({ label: value, value })),
      { label: 'Cancel', value: null },
    ]),
  )
  if (option === null) return
  if (option === '?') {
    await message('Layouts', names.join('\n'))
    return
  }
  // Lower case turns "Copy" into the action "copy". The cast holds because "?" and Cancel have
  // already returned.
  const action = option.toLowerCase() as LayoutAction
  if (action === 'new') {
    // The empty name is never used, since `makeLayout` asks for one.
    await layoutAction(app, action, '')
    return
  }
  // Only "set" may pick the model, so the list can only be empty for copying, deleting and
  // renaming.
  const offered = action === 'set' ? [MODEL, ...names] : names
  if (!offered.length) {
    app.toast('This drawing has no layouts yet.')
    return
  }
  // With the model current, "Delete" has no such entry, so the first layout is preselected.
  const first = offered.includes(current) ? current : offered[0]
  // Changes need no handler, because the value is read once the dialog is confirmed.
  const list = select(
    offered.map((name) => [name, name]),
    first,
    () => {},
  )
  const form = el('div', { class: 'form' }, el('label', null, 'Layout ', list))
  if (await app.answerHere(modal(`LAYOUT ${option}`, form, orCancel('OK')))) {
    await layoutAction(app, action, list.value)
  }
}
