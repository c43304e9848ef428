/** Where a box that explains a control goes: beside it, and always within the window. */
export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

export interface Size {
  width: number
  height: number
}

export type Side = 'bottom' | 'top' | 'right' | 'left'

const GAP = 12
const MARGIN = 8
const SIDES: readonly Side[] = ['bottom', 'top', 'right', 'left']

export function placePop(
  control: Box,
  { width, height }: Size,
  room: Size,
  preferred?: string,
): { side: Side; x: number; y: number } {
  // A side fits only with the gap to the control and the margin to the window both kept. In a
  // window 700 high, a box 100 high goes below a control whose bottom is at most 580.
  const fits: Record<Side, boolean> = {
    bottom: control.bottom + GAP + height <= room.height - MARGIN,
    top: control.top - GAP - height >= MARGIN,
    right: control.right + GAP + width <= room.width - MARGIN,
    left: control.left - GAP - width >= MARGIN,
  }
  // Empty for a missing or unknown preference, which leaves the default order.
  const wanted = SIDES.filter((side) => side === preferred)
  const side = [...wanted, ...SIDES].find((candidate) => fits[candidate]) ?? 'bottom'
  const middle = {
    x: (control.left + control.right - width) / 2,
    y: (control.top + control.bottom - height) / 2,
  }
  const { x, y } = {
    bottom: { ...middle, y: control.bottom + GAP },
    top: { ...middle, y: control.top - GAP - height },
    right: { ...middle, x: control.right + GAP },
    left: { ...middle, x: control.left - GAP - width },
  }[side]
  // A width of 300 in 1000 keeps x between 8 and 692. If nothing fits, this pulls the box back
  // over the control. The upper limit is applied last, so it wins when the box is too large for
  // both margins.
  const within = (place: number, size: number, space: number) =>
    Math.round(Math.min(Math.max(place, MARGIN), space - size - MARGIN))
  return { side, x: within(x, width, room.width), y: within(y, height, room.height) }
}
