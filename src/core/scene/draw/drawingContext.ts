/**
 * The least of a 2D canvas that drawing needs, so that a picture can be made on any of them: on the
 * screen, off it, or on one that a test provides.
 */

export interface CanvasTransform {
  a: number
  b: number
  c: number
  d: number
  e: number
  f: number
}

/** A bitmap, canvas or picture element; only the platform looks inside. */
export type Bitmap = object

export interface DrawingContext {
  fillStyle: unknown
  strokeStyle: unknown
  globalAlpha: number
  lineWidth: number
  lineJoin: string
  lineCap: string
  font: string
  textAlign: string
  textBaseline: string
  direction?: string
  letterSpacing?: string
  fontKerning?: string

  save(): void
  restore(): void
  setTransform(a: number, b: number, c: number, d: number, e: number, f: number): void
  getTransform(): CanvasTransform
  transform(a: number, b: number, c: number, d: number, e: number, f: number): void
  translate(x: number, y: number): void
  rotate(angle: number): void
  scale(x: number, y: number): void

  beginPath(): void
  closePath(): void
  moveTo(x: number, y: number): void
  lineTo(x: number, y: number): void
  rect(x: number, y: number, width: number, height: number): void
  arc(x: number, y: number, radius: number, from: number, to: number, anticlockwise?: boolean): void
  ellipse(
    x: number,
    y: number,
    radiusX: number,
    radiusY: number,
    rotation: number,
    from: number,
    to: number,
    anticlockwise?: boolean,
  ): void

  fill(rule?: 'nonzero' | 'evenodd'): void
  stroke(): void
  clip(rule?: 'nonzero' | 'evenodd'): void
  fillRect(x: number, y: number, width: number, height: number): void
  setLineDash(segments: number[]): void

  fillText(text: string, x: number, y: number): void
  drawImage(image: Bitmap, x: number, y: number, width: number, height: number): void
}
