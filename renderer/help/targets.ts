/** Finds the controls that the guide speaks of, however the window has arranged or hidden them. */
import { engine, type Target } from './engine.ts'

const KINDS = ['tool:', 'btn:', 'panel:', 'el:', 'menu:', 'cmd:', 'status:']

/** A control that is covered, or outside the window, still counts. */
export function visible(element: Element | null | undefined): element is Element {
  if (!element?.isConnected) return false
  const { width, height } = element.getBoundingClientRect()
  return width >= 1 && height >= 1 && element.checkVisibility({ visibilityProperty: true })
}

/** Undefined when nobody knows the id; null when its control isn't in the page. */
function lookup(id: string): Element | null | undefined {
  const { adapter, data } = engine
  const own = data.targets ?? {}
  const target: Target | undefined =
    adapter?.targets?.get(id) ?? (Object.hasOwn(own, id) ? own[id] : undefined)
  if (target === undefined) return undefined
  try {
    return (typeof target === 'string' ? document.querySelector(target) : target()) ?? null
  } catch {
    return null
  }
}

/** The control, or what stands for it while it is hidden. */
export async function resolveTarget(id: string): Promise<Element | null> {
  if (!id) return null
  const { adapter } = engine
  const candidates = id.includes(':') ? [id] : [id, ...KINDS.map((kind) => kind + id)]
  for (const candidate of candidates) {
    const { prepare = {} } = adapter ?? {}
    if (Object.hasOwn(prepare, candidate)) await bringUp(prepare[candidate])
    const element = lookup(candidate)
    if (element === undefined) continue
    if (visible(element)) return element
    const other = adapter?.fallback?.(candidate, element)
    if (visible(other)) return other
    if (element) return null
  }
  return null
}

/** The control may still be hidden afterwards. */
async function bringUp(prepare: () => Promise<unknown>): Promise<void> {
  try {
    await prepare()
  } catch {
    // Then it is looked for as it is.
  }
}
