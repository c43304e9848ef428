/** The kinds of object snap: their order, names and marks, and the polar angles that go with them. */
import { inTurn } from '../geometry/matrix.ts'
import type { Point } from '../model/types.ts'

/** In order of priority: a kind wins over all kinds after it, however near they are. */
export const SNAP_KINDS = [
  'end',
  'int',
  'mid',
  'cen',
  'gcen',
  'quad',
  'node',
  'ins',
  'per',
  'tan',
  'par',
  'near',
] as const

/** Also what tracking gives, and a mode that is listed but not there. */
export type SnapKind = (typeof SNAP_KINDS)[number] | 'ext' | 'app' | 'track' | 'trackint'

/** Those that run until the user chooses. */
export const DEFAULT_KINDS: readonly SnapKind[] = [
  'end',
  'int',
  'mid',
  'cen',
  'quad',
  'node',
  'ins',
  'per',
]

export interface SnapMode {
  kind: SnapKind
  label: string
  implemented: boolean
}

const MODES: readonly (readonly [SnapKind, string])[] = [
  ['end', 'Endpoint'],
  ['mid', 'Midpoint'],
  ['cen', 'Center'],
  ['gcen', 'Geometric center'],
  ['node', 'Node'],
  ['quad', 'Quadrant'],
  ['int', 'Intersection'],
  ['ext', 'Extension'],
  ['ins', 'Insertion'],
  ['per', 'Perpendicular'],
  ['tan', 'Tangent'],
  ['near', 'Nearest'],
  ['app', 'Apparent intersection'],
  ['par', 'Parallel'],
]

/** The running modes in the order of their dialog. */
export const OSNAP_MODES: readonly SnapMode[] = MODES.map(([kind, label]) => ({
  kind,
  label,
  implemented: kind !== 'app',
}))

export const OSNAP_LABEL: Readonly<Partial<Record<SnapKind, string>>> = Object.fromEntries(MODES)

/** Degrees. */
export const POLAR_STEPS: readonly number[] = [90, 45, 30, 22.5, 18, 15, 10, 5]

/** The modes that a stored value switches on; null when it is no list. */
export function cleanModes(value: unknown): SnapKind[] | null {
  if (!Array.isArray(value)) return null
  const known = OSNAP_MODES.filter((mode) => mode.implemented).map((mode) => mode.kind)
  return [...new Set(value)].filter((kind): kind is SnapKind => known.includes(kind))
}

/** The angles in a typed list, each once and brought into a full turn. */
export function parseAngles(text: string | null | undefined): number[] {
  const angles = (text ?? '')
    .split(/[\s,;]+/)
    .filter(Boolean)
    .map(Number)
    .filter(Number.isFinite)
    .map(inTurn)
  return [...new Set(angles)]
}

/** A part of a mark, in units of half its size, Y down. */
export type GlyphItem = { points: Point[]; closed: boolean } | { r: number }

const line = (...flat: number[]): GlyphItem => ({ points: pairs(flat), closed: false })
const ring = (...flat: number[]): GlyphItem => ({ points: pairs(flat), closed: true })

function pairs(flat: readonly number[]): Point[] {
  const points: Point[] = []
  for (let i = 0; i < flat.length; i += 2) points.push({ x: flat[i], y: flat[i + 1] })
  return points
}

const SQUARE = ring(-1, -1, 1, -1, 1, 1, -1, 1)
const SMALL_CROSS = [line(-0.6, -0.6, 0.6, 0.6), line(0.6, -0.6, -0.6, 0.6)]
const OTHER = [SQUARE, line(-1, -1, 1, 1)]

const GLYPHS: ReadonlyMap<string, readonly GlyphItem[]> = new Map([
  ['end', [SQUARE]],
  ['mid', [ring(-1, 1, 1, 1, 0, -1)]],
  ['cen', [{ r: 1 }]],
  ['gcen', [{ r: 1 }, line(-0.6, 0, 0.6, 0), line(0, -0.6, 0, 0.6)]],
  ['node', [{ r: 1 }, line(-0.7, -0.7, 0.7, 0.7), line(0.7, -0.7, -0.7, 0.7)]],
  ['quad', [ring(0, -1, 1, 0, 0, 1, -1, 0)]],
  ['int', [line(-1, -1, 1, 1), line(1, -1, -1, 1)]],
  ['ins', [ring(-1, -1, 0.2, -1, 0.2, -0.2, 1, -0.2, 1, 1, -0.2, 1, -0.2, 0.2, -1, 0.2)]],
  ['per', [line(-1, -1, -1, 1, 1, 1), line(-1, 0, 0, 0, 0, 1)]],
  ['tan', [{ r: 0.75 }, line(-1, -0.75, 1, -0.75)]],
  ['near', [ring(-1, -1, 1, -1, -1, 1, 1, 1)]],
  ['par', [line(-1, 0.4, 0, -1), line(0, 1, 1, -0.4)]],
  ['ext', [line(-1, 0, 1, 0), line(0, -1, 0, 1)]],
  ['track', SMALL_CROSS],
  ['trackint', SMALL_CROSS],
])

/** The mark of a snap kind. */
export function snapGlyph(kind: string): readonly GlyphItem[] {
  return GLYPHS.get(kind) ?? OTHER
}
