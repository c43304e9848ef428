/** Choosing a layer's colour, linetype, lineweight and transparency. */
import { setLayerProps } from '../../src/core/layers/editing.ts'
import { parseTransparency } from '../../src/core/model/document.ts'
import { nameKey, spelledName } from '../../src/core/model/names.ts'
import type { Layer } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'
import { choosing, el, modal, numberField, popUp, select } from '../dialogs/kit.ts'
import { ACI_CHOICES, cssOfAci, LW_CHOICES } from '../dialogs/properties.ts'
import { layerLinetypeText, layerTransparency } from './layerTexts.ts'

/** The drawing's linetypes without the two that stand for another one's, and those of external references. */
export function linetypeNames(app: AppHost): string[] {
  const own = [...app.fileDoc.linetypes.values()].filter(({ xrefDep }) => xrefDep === undefined)
  return own.map(spelledName).filter((name) => !/^by(layer|block)$/i.test(name))
}

/** Offers the colour indexes 1 to 9 at the pointer. */
export function colorMenu(event: MouseEvent, pick: (index: number) => void): void {
  popUp(
    event,
    ACI_CHOICES.slice(1).map(([index, label]) =>
      el(
        'button',
        { type: 'button', role: 'menuitem', onclick: choosing(() => pick(index)) },
        el('span', { class: 'swatch', style: `--swatch: ${cssOfAci(index)}` }),
        label,
      ),
    ),
  )
}

/** Each change applies at once as an undo step of its own. */
export async function layerPropsDialog(app: AppHost, { name }: Layer): Promise<void> {
  const { session } = app
  const layer = app.fileDoc.layers.get(name)
  if (!layer) return
  const change = (props: Partial<Layer>) => setLayerProps(session, name, props)
  let shown = layerTransparency(layer.alpha)
  const takePercent = () => {
    const alpha = parseTransparency(percent.value)?.alpha
    if (alpha === undefined || alpha < 0) {
      app.toast('Enter a transparency from 0 to 90.')
      percent.value = String(shown)
      return
    }
    shown = layerTransparency(alpha)
    change({ alpha })
  }
  const percent = numberField({ value: shown, onchange: takePercent }, { min: 0, max: 90 })
  const linetypes = linetypeNames(app).map((linetype) => [nameKey(linetype), linetype] as const)
  const shownLinetype = layerLinetypeText(layer)
  if (!linetypes.some(([key]) => key === nameKey(shownLinetype))) {
    linetypes.push([nameKey(shownLinetype), shownLinetype])
  }
  const row = (label: string, control: HTMLElement) => el('label', null, label, control)
  await modal(
    `Layer ${name}`,
    el(
      'div',
      { class: 'form' },
      row(
        'Linetype ',
        select(linetypes, nameKey(shownLinetype), (linetype) => change({ linetype })),
      ),
      row(
        'Lineweight ',
        select(LW_CHOICES.slice(1), layer.lineweight >= 0 ? layer.lineweight : -3, (lineweight) =>
          change({ lineweight: Number(lineweight) }),
        ),
      ),
      row('Transparency 0-90 % ', percent),
    ),
    [{ label: 'Close', value: true, primary: true }],
  )
}
