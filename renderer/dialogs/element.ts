/** Builds the page's elements. Text always goes in as text, so names from files can never be markup. */

type Attributes = Record<string, unknown>
export type Child = Node | string | number | false | null | undefined | readonly Child[]

/**
 * A new element. `class`, `text`, `value` and `style` set what they name, "on…" adds a listener, any
 * other attribute is set as it is; absent, null and false ones are left out.
 */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes | null = null,
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes ?? {})) {
    if (value === false || value === null || value === undefined) continue
    if (name === 'class') element.className = String(value)
    else if (name === 'text') element.textContent = String(value)
    // The page's policy refuses style attributes, but not styles set by its own code.
    else if (name === 'style') element.style.cssText = String(value)
    else if (name === 'value') (element as unknown as { value: unknown }).value = value
    else if (name.startsWith('on')) element.addEventListener(name.slice(2), value as EventListener)
    else element.setAttribute(name, value === true ? '' : String(value))
  }
  // One by one: a call can't take as many as a long list has.
  for (const child of present(children)) element.append(child)
  return element
}

function present(children: readonly Child[]): (Node | string)[] {
  return children.flatMap((child) => {
    if (child === null || child === undefined || child === false) return []
    if (Array.isArray(child)) return present(child)
    return [child instanceof Node ? child : String(child)]
  })
}

/** A choice control. A current value that no option carries is offered as one more. */
export function select(
  options: readonly (readonly [value: unknown, label: string])[],
  current: unknown,
  onchange: (value: string) => void,
  extraClass = '',
): HTMLSelectElement {
  const wanted = String(current)
  const rows = options.map(([value, label]) => [String(value), label])
  if (!rows.some(([value]) => value === wanted)) rows.push([wanted, wanted])
  const control = el(
    'select',
    { class: extraClass || null, onchange: () => onchange(control.value) },
    rows.map(([value, label]) => el('option', { value, text: label })),
  )
  control.value = wanted
  return control
}

/** Has a usual mouse wheel reach what a row without a scroll bar has no room for. */
export function scrollByWheel(row: HTMLElement): void {
  row.addEventListener('wheel', ({ deltaY }) => row.scrollBy(deltaY, 0), { passive: true })
}

/** A line of a form: what is asked, and its control. */
export function labelled(text: string, control: Child): HTMLElement {
  return el('label', null, el('span', { text }), control)
}

export function tableHead(names: readonly string[]): HTMLElement {
  const cells = names.map((text) => el('th', { text }))
  return el('thead', null, el('tr', null, cells))
}
