/** What the window and its reader thread say to each other, beside the document's own batches. */

export type DrawingContent =
  | { bytes: Uint8Array<ArrayBuffer> }
  | { blob: Blob }
  /** Where the host hands the drawing over, once. */
  | { url: string }
  | { text: string }

export type ReaderRequest =
  /** With `willShow` the thread also lays the spatial index. `room` is the memory that the drawing may take. */
  | (DrawingContent & { willShow: boolean; room: number })
  /** The last batch has been taken: the next may come, in the same memory. */
  | { ack: ArrayBuffer | null }

export type ReaderAnswer =
  /** Whole percent of the file read. */
  | { progress: number }
  /** The memory that the entities will take. */
  | { footprint: number }
  | { error: { message: string; code: string | null } }

/** Begins with the mark that says it is UTF-8, whatever the drawing says of itself. */
export const bytesOfText = (text: string): Uint8Array<ArrayBuffer> =>
  new TextEncoder().encode(`\uFEFF${text}`)
