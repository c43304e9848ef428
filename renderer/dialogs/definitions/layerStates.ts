/**
 * The Layer States Manager: keeps the settings of all layers under a name, gives them back, and exchanges them
 * as .las files. Layer states belong to the whole drawing, whichever of its spaces is shown.
 */
import {
  deleteLayerState,
  exportLas,
  frozenCurrent,
  getLayerState,
  hasReferredLayers,
  importLayerStates,
  LS,
  LS_ALL,
  LS_PROPS,
  parseLas,
  renameLayerState,
  restoreLayerState,
  saveLayerState,
} from '../../../src/core/model/layerStates.ts'
import type { Session } from '../../../src/core/model/session.ts'
import type { LayerState } from '../../../src/core/model/types.ts'
import { savePathIn } from '../../app/fileNames.ts'
import type { AppHost } from '../../app/host.ts'
import { readSetting, storeSetting } from '../../app/settings.ts'
import { api } from '../../bridge.ts'
import { confirmDialog, el, message, modal, orCancel, promptDialog, toast } from '../kit.ts'
import { chosenTexts } from './chosenTexts.ts'
import { LayerStateList } from './layerStateList.ts'

/**
 * Runs the layer states dialog, one `LayerStates` object for each opening. The body is built once
 * and shown by `run` in a loop, until a restore is done or the user closes. The buttons beside the
 * list go through `act`, which keeps the ticks, waits for the command and refreshes the list, so
 * the commands needn't redraw it themselves. States are looked up in `app.fileDoc` and changed
 * through the session. The properties to restore are kept in the settings, the choice about
 * missing layers just in this module.
 */
const MASK_KEY = 'layerstates.restoreMask'
const LAS = 'las'

/**
 * Typed by `LS_PROPS`, so a property added there doesn't compile until it has a label here.
 */
const LABELS: Readonly<Record<(typeof LS_PROPS)[number], string>> = {
  on: 'On / off',
  frozen: 'Frozen / thawed',
  locked: 'Locked / unlocked',
  plot: 'Plot / no plot',
  color: 'Colour',
  linetype: 'Linetype',
  lineweight: 'Lineweight',
  transparency: 'Transparency',
}

/** Whether a restore turns off the layers that a state doesn't know; kept while the window is open. */
let turnsOffMissing = false

/**
 * The saved mask has to be there before the object is made, as the constructor sets the boxes from
 * it.
 */
export async function layerStatesDialog(app: AppHost): Promise<void> {
  await new LayerStates(app, await readSetting(MASK_KEY)).run()
}

class LayerStates {
  private readonly app: AppHost
  /**
   * One bit for each property; a set bit means that a restore brings the property back.
   */
  private mask: number
  private readonly session: Session
  /**
   * A double click presses the dialog's own Restore button, so both ways end in `run`. The button
   * is looked up at that moment, since it doesn't exist yet when this field is set.
   */
  private readonly list = new LayerStateList(() => this.restoreButton?.click())
  private readonly boxes: ReadonlyMap<number, HTMLInputElement>
  private readonly missing = el('input', { type: 'checkbox', checked: turnsOffMissing })
  /** The buttons that need a selected state. */
  private readonly onSelected: HTMLButtonElement[] = []
  private readonly body: HTMLElement

  constructor(app: AppHost, mask: number) {
    this.app = app
    this.session = app.session
    this.mask = mask
    const ticked = (bit: number) =>
      el('input', { type: 'checkbox', checked: (this.mask & bit) !== 0 })
    // Needs `mask` to be set, and must itself come before `buildBody`, which puts these boxes into
    // the form.
    this.boxes = new Map(LS_PROPS.map((property) => [LS[property], ticked(LS[property])]))
    this.body = this.buildBody()
  }

  private buildBody(): HTMLElement {
    const button = (text: string, title: string, run: () => unknown) =>
      el('button', { type: 'button', text, title, onclick: () => void this.act(run) })
    // Makes the same button and also notes it in `onSelected`, by which `refresh` switches it off
    // when no state is selected.
    const ofSelected: typeof button = (...given) => {
      const made = button(...given)
      this.onSelected.push(made)
      return made
    }
    const buttons = [
      button('New…', 'Save the current layers as a new layer state', () => this.create()),
      ofSelected('Update', 'Save the current layers under the selected name', () => this.update()),
      ofSelected('Rename…', 'Rename the selected layer state', () => this.rename()),
      ofSelected('Delete', 'Delete the selected layer state', () => this.delete()),
      button('Import .las…', 'Add layer states from an AutoCAD .las file', () => this.import()),
      ofSelected('Export .las…', 'Save the selected layer state as an AutoCAD .las file', () =>
        this.export(),
      ),
    ]
    return el(
      'div',
      { class: 'layer-state-manager' },
      el('div', { class: 'columns' }, this.list.element, el('div', { class: 'actions' }, buttons)),
      el(
        'fieldset',
        null,
        el('legend', { text: 'Restore these properties' }),
        LS_PROPS.map((property) =>
          el('label', null, this.boxes.get(LS[property]), LABELS[property]),
        ),
      ),
      el('label', null, this.missing, 'Turn off layers not found in the state'),
    )
  }

  /**
   * Each round shows the same body again, so the ticks and the selection survive a restore that
   * couldn't be done.
   */
  async run(): Promise<void> {
    for (;;) {
      this.refresh()
      // The answer is awaited further down, so that the list can take the focus while the dialog
      // is open.
      const answer = modal('Layer states', this.body, [
        { label: 'Restore', value: true, primary: true },
        { label: 'Close', value: false },
      ])
      this.list.element.focus()
      const isRestore = await answer
      // Comes before `restore`, which works from the kept choices and not from the boxes.
      this.keepChoices()
      // Restore without a selected state gives false, and the dialog opens again.
      if (!isRestore || this.restore()) return
    }
  }

  /**
   * Null or undefined while the body is in no open dialog; the double click then does nothing.
   */
  private get restoreButton(): HTMLElement | null | undefined {
    return this.body.closest('dialog')?.querySelector<HTMLElement>('.buttons .primary')
  }

  /**
   * Read anew at each use, so the calls get the layer that is current at that time.
   */
  private get current() {
    return { currentLayer: this.app.state.layer }
  }

  private refresh(): void {
    const { app, list } = this
    list.show(app.fileDoc)
    for (const button of this.onSelected) button.disabled = list.selected === null
  }

  /**
   * The ticks are kept before the command runs, and the list is refreshed after it has finished,
   * including any question it asks.
   */
  private async act(run: () => unknown): Promise<void> {
    this.keepChoices()
    await run()
    this.refresh()
    // The button pressed may have been switched off.
    if (document.activeElement?.matches('body, dialog, :disabled')) this.list.element.focus()
  }

  private keepChoices(): void {
    turnsOffMissing = this.missing.checked
    // Starts with all bits and clears those of unticked boxes. If LS_ALL were 7, unticking the box
    // of bit 2 would give 7 & ~2 = 5.
    let mask: number = LS_ALL
    for (const [bit, box] of this.boxes) if (!box.checked) mask &= ~bit
    // Spares writing an unchanged setting. `turnsOffMissing` isn't part of the mask and so is set
    // before this return.
    if (mask === this.mask) return
    this.mask = mask
    storeSetting(MASK_KEY, mask)
  }

  /** False when nothing could be restored and the dialog is to stay. */
  private restore(): boolean {
    const { app, session, mask } = this
    const name = this.list.selected
    if (name === null) {
      toast('Select a layer state to restore.')
      return false
    }
    const options = { mask, offMissing: turnsOffMissing, ...this.current }
    // Asked before the restore changes the layers; it gives the name of the current layer if that
    // is to be spared from freezing, otherwise null.
    const kept = frozenCurrent(app.fileDoc, name, options)
    const changed = restoreLayerState(session, name, options)
    app.refreshPanels()
    app.vp.requestRender()
    const layers = changed === 1 ? 'layer' : 'layers'
    const done =
      changed > 0
        ? `Layer state ${name} restored (${changed} ${layers} changed).`
        : `Layer state ${name}: the layers already match.`
    const note = kept === null ? '' : ` Layer ${kept} is current and was not frozen.`
    toast(done + note, note ? 4000 : 2500)
    // Also true when no layer had to change: the drawing is as the state wants it, so the dialog
    // can close.
    return true
  }

  private async create(): Promise<void> {
    const { session, list } = this
    const typed = await askNewState()
    if (!typed) return
    const { name, description } = typed
    if (!(await this.mayReplace(name, 'Replace it?'))) return
    // Selects by the name that the save gave back, since the list finds its row by the exact name.
    // The refresh in `act` then shows it.
    list.selected = saveLayerState(session, name, description, this.current).name
    const leftOut = this.leftOut()
    if (leftOut) toast(`Layer state ${name} saved.${leftOut}`, 4000)
  }

  /** True when the name is free, or the user gives up the state that has it. */
  private async mayReplace(name: string, question: string): Promise<boolean> {
    if (!getLayerState(this.app.fileDoc, name)) return true
    const text = `A layer state named "${name}" already exists. ${question}`
    // Anything but a clear yes, closing the question included, keeps the existing state.
    return (await confirmDialog('Layer state exists', text, 'Yes', 'No', null)) === 'yes'
  }

  private update(): void {
    const { name } = saveLayerState(this.session, this.selected, null, this.current)
    const leftOut = this.leftOut()
    toast(`Layer state ${name} updated.${leftOut}`, leftOut ? 4000 : 2000)
  }

  private leftOut(): string {
    return hasReferredLayers(this.app.fileDoc)
      ? ' The layers of external references are not part of it.'
      : ''
  }

  private async rename(): Promise<void> {
    const name = this.selected
    const typed = (await promptDialog(`Rename layer state ${name}`, name))?.trim()
    // A cancelled prompt, a blank name and an unchanged one all end here without touching the
    // drawing.
    if (!typed || typed === name) return
    // The selection has to follow the new name, or the next refresh would no longer find it and
    // would jump to the first state.
    if (renameLayerState(this.session, name, typed)) this.list.selected = typed
    else toast(`A layer state named "${typed}" already exists.`)
  }

  private delete(): void {
    // The selection still holds the deleted name; the refresh in `act` finds it gone and takes the
    // first state left, or none.
    deleteLayerState(this.session, this.selected)
  }

  private async import(): Promise<void> {
    const title = 'Import layer states'
    let states: LayerState[]
    // Covers both reading and parsing, so either failure ends in the same message with the drawing
    // unchanged.
    try {
      const [file] = await chosenTexts({ name: 'Layer states (*.las)', extensions: [LAS] })
      if (!file) return
      states = parseLas(file.text)
    } catch (error) {
      await message(title, (error as Error).message)
      return
    }
    if (!states.length) {
      toast('The file has no layer states.')
      return
    }
    // The questions are asked beforehand, as `importLayerStates` takes a callback that answers at
    // once and can't wait for a dialog. If A and B exist and the user gives up just B, the set
    // holds B alone.
    const replaced = new Set<string>()
    for (const { name } of states) {
      const isFree = !getLayerState(this.app.fileDoc, name)
      if (!isFree && (await this.mayReplace(name, 'Replace it with the imported one?'))) {
        replaced.add(name)
      }
    }
    const names = importLayerStates(this.session, states, (name) => replaced.has(name))
    const done = names.length ? `Imported: ${names.join(', ')}` : 'No layer states were imported.'
    toast(done, 3000)
    // Selects the first state that came in; when none did, the selection stays.
    this.list.selected = names[0] ?? this.list.selected
  }

  private async export(): Promise<void> {
    const { app, selected } = this
    const state = getLayerState(app.fileDoc, selected)
    if (!state) return
    // Characters that Windows refuses in file names become underscores: "A/B: plan" is offered as
    // "A_B_ plan.las".
    const fileName = `${selected.replace(/[\\/:*?"<>|]/g, '_')}.${LAS}`
    try {
      await api.saveFile({
        bytes: new TextEncoder().encode(exportLas([state])),
        defaultPath: savePathIn(app.file.path, fileName),
        filters: [{ name: 'Layer states', extensions: [LAS] }],
      })
    } catch (error) {
      await message('Export layer state', (error as Error).message)
    }
  }

  /** For the buttons that are off without one. */
  private get selected(): string {
    return this.list.selected ?? ''
  }
}

async function askNewState(): Promise<{ name: string; description: string } | null> {
  const field = () => el('input', { type: 'text' })
  const name = field()
  const description = field()
  const form = el(
    'div',
    { class: 'form' },
    el('label', null, 'Name', name),
    el('label', null, 'Description', description),
  )
  const isAccepted = await modal('New layer state', form, orCancel('OK'))
  // The fields keep their text after the dialog has closed, so they can be read here. A name of
  // nothing but spaces counts as none and gives null, while the description may be empty.
  const typed = { name: name.value.trim(), description: description.value.trim() }
  return isAccepted && typed.name ? typed : null
}
