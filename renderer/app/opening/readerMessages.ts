/** What the window and its reader thread say to each other, beside the document's own batches. */

export type DrawingContent =
  | { bytes: Uint8Array<ArrayBuffer> }
  | { blob: Blob }
  /** Where the host hands the drawing over, once. */
  | { url: string }

export type ReaderRequest =
  /** With `willShow` the thread also lays the spatial index. */
  | (DrawingContent & { willShow: boolean })
  /** The last batch has been taken: the next may come, in the same memory. */
  | { ack: ArrayBuffer | null }

export type ReaderAnswer =
  /** Whole percent of the file read. */
  { progress: number } | { error: { message: string; code: string | null } }
