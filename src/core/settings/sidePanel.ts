/** What the side panel keeps between runs, and how stored values are read, whatever they have become. */

/** The sections in their order on the page. Those of the page decide what there is. */
export const SIDE_SECTIONS = ['layers', 'markups', 'symbols', 'props'] as const
export type SideSection = (typeof SIDE_SECTIONS)[number]

export const SIDE_MODES = ['expanded', 'collapsed', 'hidden'] as const
export type SideMode = (typeof SIDE_MODES)[number]

/** A layer name of about twenty characters shows in full. */
export const SIDE_W_DEFAULT = 340
export const SIDE_W_MIN = 220

export function isSideMode(mode: unknown): mode is SideMode {
  return (SIDE_MODES as readonly unknown[]).includes(mode)
}

export function sideShownFrom(saved: unknown): boolean {
  return saved !== false
}

/** Earlier versions only stored whether the panel was shown. */
export function sideModeFrom(mode: unknown, shown?: unknown): SideMode {
  if (isSideMode(mode)) return mode
  return sideShownFrom(shown) ? 'expanded' : 'collapsed'
}

export function sideFoldedFrom(saved: unknown): SideSection[] {
  return Array.isArray(saved) ? SIDE_SECTIONS.filter((key) => saved.includes(key)) : []
}
