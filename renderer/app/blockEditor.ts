/**
 * The block editor in the window: BEDIT shows a block's working copy as a place of its drawing, on which every
 * tool works as in the model. BSAVE writes it back, BCLOSE returns to where the editor was opened.
 */
import {
  blockEditError,
  countShapedReferences,
  editableBlocks,
  openBlockEdit,
  refusedInEditor,
  saveBlockEdit,
  setBlockBase,
} from '../../src/core/blocks/blockEditor.ts'
import { counted, el, isAsking, modal, orCancel, pressMainButton, select } from '../dialogs/kit.ts'
import { unlistedMarkups } from '../markups/visibility.ts'
import { pickPoint } from '../tools/pickPoint.ts'
import type { Painter } from '../viewport/types.ts'
import type { App } from './app.ts'
import type { Command } from './commands/registry.ts'
import type { DocState } from './docState.ts'
import { type BlockPlace, showPlace } from './place.ts'

export function blockEditorCommands(app: App): readonly Command[] {
  return [
    {
      id: 'bedit',
      label: 'Edit block definition…',
      names: ['bedit', 'be'],
      run: () => chooseBlock(app),
    },
    { id: 'bsave', label: 'Save block', names: ['bsave'], run: () => saveBlockEditor(app) },
    { id: 'bclose', label: 'Close', names: ['bclose'], run: () => closeBlockEditor(app) },
    { id: 'bbase', label: 'Set base point', names: ['base'], run: () => pickBase(app) },
  ]
}

/** Makes the bar that shows while an editor is open; it stands in place of the tabs of the layouts. */
export function initBlockEditor(app: App): HTMLElement {
  const bar = el('div', { id: 'beditbar', role: 'toolbar', 'aria-label': 'Block editor' })
  app.commands.gates.add((name) => blockedByEditor(app, name))
  app.settlers.add((tab) => settleBlockEdit(app, tab))
  app.vp.overlays.add(paintBase(app))
  app.vp.on('doc', () => {
    const place = shownEditor(app)
    app.spaceBar.hidden = place !== null
    bar.hidden = place === null
    bar.replaceChildren(...(place ? barContent(app, place) : []))
  })
  return bar
}

function barContent({ commands }: App, { edit }: BlockPlace): HTMLElement[] {
  const buttons = ['bsave', 'bbase', 'bclose'].map((id) => {
    const { label, names } = commands.get(id) as Command
    const title = names?.[0].toUpperCase()
    return el('button', {
      type: 'button',
      title,
      text: label,
      'data-bedit': id.slice(1),
      onclick: () => commands.run(id),
    })
  })
  return [el('span', { text: `Block editor: ${edit.name}` }), ...buttons]
}

/** The editor on screen. */
function shownEditor({ documents }: App): BlockPlace | null {
  const places = documents.active?.places
  return places?.block && places.shown === places.block ? places.block : null
}

/** Tells the user that a command has to wait until the editor is closed. */
function blockedByEditor({ documents, toast }: App, name: string): boolean {
  if (!documents.active?.places.block || !refusedInEditor(name)) return false
  toast('Close the block editor first (BCLOSE).')
  return true
}

async function chooseBlock(app: App): Promise<void> {
  const selected = app.vp.selectedEntities()
  toSelect(app)
  if (selected.length === 1 && selected[0].type === 'INSERT') {
    openBlockEditor(app, selected[0].block)
    return
  }
  const names = editableBlocks(app.fileDoc)
  if (!names.length) {
    app.toast('This drawing has no blocks that can be edited.')
    return
  }
  const list = select(
    names.map((name) => [name, name]),
    names[0],
    () => {},
    'wide',
  )
  list.size = Math.min(12, Math.max(4, names.length))
  list.addEventListener('dblclick', pressMainButton)
  const question = modal(
    'Edit block definition',
    el('label', null, 'Block to create or edit:', list),
    orCancel('OK'),
  )
  if (await app.answerHere(question)) openBlockEditor(app, list.value)
}

/** Opens a block of a drawing that has no editor open: BEDIT is refused in one that has. */
function openBlockEditor(app: App, name: string): void {
  const { active } = app
  const { places, session, doc } = active
  const error = blockEditError(doc, name)
  if (error) {
    app.toast(`BEDIT: ${error}`)
    return
  }
  toSelect(app)
  // Pending work of the place that is left belongs to what the copy rests on.
  app.handOver('leave')
  const edit = openBlockEdit(doc, name, session)
  const from = places.shown.base ?? places.shown
  places.addBlock(edit, from)
  showPlace(app, active, places.block!, { fit: true })
  // What the editor changes in the drawing's tables are steps of the drawing, not of a layout.
  session.doc = doc
}

/** Writes the working copy back; false when that isn't possible. */
function saveBlockEditor(app: App): boolean {
  const place = shownEditor(app)
  if (!place) {
    app.toast('BSAVE works inside the block editor (BEDIT).')
    return false
  }
  toSelect(app)
  app.handOver('save')
  const { session, places } = app.active
  const { edit } = place
  let synced: number
  try {
    synced = saveBlockEdit(session, edit).synced
  } catch (error) {
    app.toast(`BSAVE: ${(error as Error).message}`)
    return false
  }
  // The model isn't on screen to follow the change.
  places.spaces.forgetModel()
  const references = counted(synced, 'reference')
  const more = synced ? `; attributes updated in ${references}` : ''
  const shaped = countShapedReferences(app.fileDoc, edit.name)
  const kept = shaped
    ? ` ${counted(shaped, 'reference')} of this dynamic block ${shaped === 1 ? 'keeps its' : 'keep their'} present shape.`
    : ''
  const unlisted = unlistedMarkups(edit.doc.entities)
  const done = [`Block "${edit.name}" saved${more}`, ...unlisted].join('; ')
  app.toast(`${done}.${kept}`, kept || unlisted.length ? 6000 : 2500)
  app.updateTitle()
  return true
}

/** Leaves the editor, asking about unsaved changes; false when it stays open. */
async function closeBlockEditor(app: App): Promise<boolean> {
  const place = shownEditor(app)
  if (!place) {
    app.toast('BCLOSE works inside the block editor (BEDIT).')
    return false
  }
  toSelect(app)
  app.handOver('save')
  if (place.session.dirty) {
    const text = el('p', { text: `Save changes to ${place.edit.name}?` })
    const choice = await modal<'save' | 'discard' | null>('Block editor', text, [
      { label: 'Save', value: 'save', primary: true },
      { label: 'Discard', value: 'discard' },
      { label: 'Cancel', value: null },
    ])
    if (!choice || shownEditor(app) !== place) return false
    if (choice === 'save' && !saveBlockEditor(app)) return false
  }
  app.active.places.removeBlock()
  showPlace(app, app.active, place.from)
  return true
}

/** Before a drawing is saved or closed: what is in its editor must not be left out unasked. */
async function settleBlockEdit(app: App, tab: DocState): Promise<boolean> {
  const { block } = tab.places
  if (!block?.session.dirty) return true
  if (isAsking()) {
    // Showing the editor would end what the dialog is about.
    app.toast(`Close this dialog first: "${block.edit.name}" has changes in the block editor.`)
    return false
  }
  if (tab !== app.active) app.switchTo(tab)
  return closeBlockEditor(app)
}

function pickBase(app: App): void {
  const place = shownEditor(app)
  toSelect(app)
  if (!place) {
    app.toast('BASE sets the base point of a block inside the block editor (BEDIT).')
    return
  }
  pickPoint(app, 'BASE  specify the block base point:', (p) => setBlockBase(place.edit, p))
}

function toSelect(app: App): void {
  if (app.toolId !== 'select') app.setTool('select')
}

/** The axes at the base point of the block being edited. */
function paintBase(app: App): Painter {
  return (ctx, _view, vp) => {
    const place = shownEditor(app)
    if (!place) return
    const { x, y } = vp.toScreen(place.edit.state.base)
    const arm = (colour: string, dx: number, dy: number) => {
      ctx.strokeStyle = colour
      ctx.beginPath()
      ctx.moveTo(x, y)
      ctx.lineTo(x + dx, y + dy)
      ctx.stroke()
    }
    ctx.lineWidth = 1.5
    arm('#d13a3a', 40, 0)
    arm('#2a9d3a', 0, -40)
    ctx.strokeStyle = vp.inkColor
    ctx.strokeRect(x - 4, y - 4, 8, 8)
    ctx.fillStyle = vp.inkColor
    ctx.font = '11px sans-serif'
    ctx.fillText('X', x + 43, y + 4)
    ctx.fillText('Y', x - 3, y - 44)
    ctx.fillText('Base point', x + 6, y + 16)
  }
}
