/** The lines, arrowheads and text that a multileader is drawn as, and moved copies of it. */
import { type HeadOptions, makeMText, makePolyline, makeSolid } from '../../model/entities.ts'
import type {
  EntityHead,
  Matrix,
  MLeaderBranch,
  MLeaderEntity,
  MTextEntity,
  Point,
  PolylineEntity,
  SolidEntity,
} from '../../model/types.ts'
import { scaledLengths } from '../../text/plainText.ts'
import { apply, applyVec, DEG, det, linearAngle, matScale } from '../matrix.ts'
import { BY_OBJECT } from './byObject.ts'

export type MLeaderFields = Omit<MLeaderEntity, keyof EntityHead | 'type'>

/** How a leader meets the text, where that underlines the last or first line, or all of them. */
const UNDER_ONE_LINE: readonly number[] = [5, 6]
const UNDER_ALL_LINES = 8

/** How the text is met by this leader. */
function landingOf({ landings, textRot }: MLeaderFields, { dir }: MLeaderBranch): number {
  const isFromLeft = dir.x * Math.cos(textRot * DEG) + dir.y * Math.sin(textRot * DEG) >= 0
  return landings?.[isFromLeft ? 'left' : 'right'] ?? 0
}

/** Where the leaders that underline a line of the text end in front of it. */
export function underlinedFrom(mleader: MLeaderFields): Point[] {
  const { leaders, dogleg } = mleader
  return leaders
    .filter((leader) => UNDER_ONE_LINE.includes(landingOf(mleader, leader)))
    .map((leader) => (dogleg === false ? leader.last : doglegEnd(leader)))
}

const doglegEnd = ({ last, dir, doglegLen }: MLeaderBranch): Point => ({
  x: last.x + dir.x * doglegLen,
  y: last.y + dir.y * doglegLen,
})

/** What a multileader is drawn as: each leader line with its arrowhead, then the text. */
export function mleaderParts(
  mleader: MLeaderFields,
): (PolylineEntity | SolidEntity | MTextEntity)[] {
  const parts: (PolylineEntity | SolidEntity | MTextEntity)[] = []
  const { lineColor, lineLineweight, textColor } = mleader
  const look = {
    ...BY_OBJECT,
    color: lineColor ?? BY_OBJECT.color,
    lineweight: lineLineweight ?? BY_OBJECT.lineweight,
  }
  for (const leader of mleader.leaders) {
    for (const line of leader.lines) {
      if (!line.length) continue
      const points = [...line, leader.last]
      if (mleader.dogleg !== false && leader.doglegLen) points.push(doglegEnd(leader))
      parts.push(makePolyline(points, false, look))
      const arrow =
        mleader.arrow !== false && arrowhead(points[0], points[1], mleader.arrowSize, look)
      if (arrow) parts.push(arrow)
    }
  }
  if (mleader.text) {
    const isUnderlined = mleader.leaders.some(
      (leader) => landingOf(mleader, leader) === UNDER_ALL_LINES,
    )
    const content = isUnderlined ? `\\L${mleader.text}` : mleader.text
    const text = makeMText(mleader.textP, mleader.textHeight, content, {
      ...BY_OBJECT,
      color: textColor ?? BY_OBJECT.color,
      width: mleader.textWidth ?? 0,
      rot: mleader.textRot ?? 0,
      attach: mleader.textAttach ?? 1,
      style: mleader.textStyle ?? 'STANDARD',
    })
    parts.push(text)
  }
  return parts
}

/** None when it would be longer than the segment it sits on. */
function arrowhead(tip: Point, next: Point, size: number, look: HeadOptions): SolidEntity | null {
  const length = Math.hypot(next.x - tip.x, next.y - tip.y)
  if (!(size > 0 && length >= size)) return null
  const x = (next.x - tip.x) / length
  const y = (next.y - tip.y) / length
  const base = { x: tip.x + x * size, y: tip.y + y * size }
  const half = size / 6
  const left = { x: base.x - y * half, y: base.y + x * half }
  const right = { x: base.x + y * half, y: base.y - x * half }
  return makeSolid([tip, left, tip, right], look)
}

/**
 * A moved copy. Doglegs turn and sizes scale with it; a mirrored text stays readable, attached on the
 * other side, so that it keeps clear of its leader.
 */
export function transformMLeader<MLeader extends MLeaderFields>(
  mleader: MLeader,
  m: Matrix,
): MLeader {
  const scale = matScale(m) || 1
  return {
    ...mleader,
    ...turnedText(mleader, m),
    base: apply(m, mleader.base),
    textP: apply(m, mleader.textP),
    text: scaledLengths(mleader.text, scale),
    textHeight: mleader.textHeight * scale,
    textWidth: mleader.textWidth * scale,
    arrowSize: mleader.arrowSize * scale,
    landingGap: mleader.landingGap * scale,
    scale: mleader.scale * scale,
    leaders: mleader.leaders.map((leader) => {
      const { x, y } = applyVec(m, leader.dir)
      const length = Math.hypot(x, y) || 1
      return {
        last: apply(m, leader.last),
        dir: { x: x / length, y: y / length },
        doglegLen: leader.doglegLen * scale,
        lines: leader.lines.map((line) => line.map((p) => apply(m, p))),
      }
    }),
  }
}

function turnedText(
  { textRot, textAttach, landings }: MLeaderFields,
  m: Matrix,
): Partial<Pick<MLeaderFields, 'textRot' | 'textAttach' | 'landings'>> {
  if (det(m) >= 0) return { textRot: textRot + linearAngle(m) / DEG }
  const baseline = applyVec(m, { x: Math.cos(textRot * DEG), y: Math.sin(textRot * DEG) })
  const direction = Math.atan2(baseline.y, baseline.x) / DEG
  const column = (textAttach - 1) % 3
  const row = Math.floor((textAttach - 1) / 3)
  if (direction > 90 || direction <= -90) {
    return {
      textRot: direction > 90 ? direction - 180 : direction + 180,
      textAttach: 3 * row + (2 - column) + 1,
      ...(landings ? { landings: { left: landings.right, right: landings.left } } : {}),
    }
  }
  return { textRot: direction, textAttach: 3 * (2 - row) + column + 1 }
}
