/** What the viewport hands to tools and shares with whoever sets its switches. */
import type { DisplayView, Point } from '../../src/core/model/types.ts'
import type { SnapKind } from '../../src/core/pick/snapModes.ts'
import type { Viewport } from './viewport.ts'

/** A pointer event as a tool receives it: plain data that may be kept. */
export interface ToolEvent {
  /** 0 left, 1 middle, 2 right. */
  button: number
  clientX: number
  clientY: number
  shiftKey: boolean
  ctrlKey: boolean
  altKey: boolean
  /** The pointer in world units, before any snapping. */
  raw: Point
  /** The pointer in pixels of the canvas. */
  sx: number
  sy: number
  /** On release: the pointer moved further than a click does. */
  dragged?: boolean
  /** On a move: the left button is held and the press has become a drag. */
  dragging?: boolean
  /** On release: the second click of a double click. */
  isSecond?: boolean
}

/** Picks also what is locked: for work that only looks at an object. */
export const TO_READ = { skipLocked: false } as const

/** The drafting and display switches, changed in place; whoever changes one asks for a frame. */
export interface ViewportSettings {
  snap: boolean
  kinds: Set<SnapKind>
  ortho: boolean
  polar: boolean
  polarStep: number
  polarExtra: number[]
  otrack: boolean
  lineweights: boolean
  transparency: boolean
  dark: boolean
  zoomFactor: number
  grid: boolean
  gridSpacing: number
  gridMajor: number
  gridStyle: 'lines' | 'dots'
  gridPaperSpacing: number
  gridSnap: boolean
}

/** Draws above the drawing, in pixels of the canvas. */
export type Painter = (ctx: CanvasRenderingContext2D, view: DisplayView, viewport: Viewport) => void
