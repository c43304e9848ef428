/** What the plot commands ask of a PDF, and what they get. */
import type { Steps } from '../../model/steps.ts'
import type { Box, Document, Layout } from '../../model/types.ts'
import type { PreviewPicture, SceneItem } from '../../scene/sceneItems.ts'
import type { Watcher } from '../pace.ts'
import type { PlotStyleTable } from '../plotStyleTable.ts'
import type { LayoutPageOptions, ModelPageOptions } from './placement.ts'

/** All that a plot reads of a scene. */
export interface PlotScene {
  readonly bbox: Box | null
  /** The items that touch the box, or all, in drawing order. */
  itemList(box?: Box): Steps<PlotItems>
}

export interface PlotItems {
  readonly length: number
  /** Null for an item that shows nothing. */
  at(i: number): SceneItem | null
}

/** The model without the layers of these names. */
export interface ModelSceneSource {
  (frozen: readonly string[]): PlotScene | Promise<PlotScene>
  /** Told before the first scene is asked for what every VIEWPORT of the sheet freezes. */
  prepare?(lists: readonly (readonly string[])[]): void | Promise<void>
}

/** The contents of font files, the one to be tried first in front; `failed` names those that could not be had. */
export type FontFiles = readonly Uint8Array[] & { readonly failed?: readonly string[] }

export interface PdfLook {
  monochrome?: boolean
  keepGreys?: boolean
  lineweights?: boolean
  transparency?: boolean
  plotStyle?: PlotStyleTable | null
}

export interface PdfOptions extends PdfLook, ModelPageOptions, LayoutPageOptions, Watcher {
  /** The layout to plot; without one, model space. */
  layout?: Layout | null
  /** The part of model space to plot, which cuts off the rest; without one, all of it. */
  region?: Box | null
  /** The page setup of a layout tells what of it is plotted, in place of `area`. */
  asSetUp?: boolean
  /** The scene of model space, where it is there already. */
  scene?: PlotScene | null
  /** The scene of the layout's own entities, where it is there already. */
  paperScene?: PlotScene | null
  modelScene?: ModelSceneSource | null
  /** For text that Helvetica can't write; a function is asked only when there is some. */
  unicodeFonts?: FontFiles | (() => Promise<FontFiles>) | null
  /** The pixels of a loaded picture. */
  imageRgba?: ((bitmap: unknown) => PreviewPicture | null) | null
}

/** One page of a plot of several sheets. */
export interface PdfSheet {
  doc: Document
  layout?: Layout | null
  /** Stands before the sheet's warnings. */
  label?: string
  region?: Box | null
  /** Where it is given, even as null, it replaces that of the options. */
  plotStyle?: PlotStyleTable | null
}

export interface PdfResult {
  bytes: Uint8Array
  warnings: string[]
}
