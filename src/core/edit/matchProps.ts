/** Making objects look like another one: the properties they can share, in groups that can be left out. */
import { rebuildDimension } from '../dimension/dimension.ts'
import { hasScale, scaledLike } from '../dimension/drawnStyle.ts'
import { dimRegenNotes } from '../dimension/picture.ts'
import { resolveDimStyle } from '../model/dimensionStyles.ts'
import { copyEntity, getEntity, separate } from '../model/document.ts'
import type { Session } from '../model/session.ts'
import type {
  DimensionEntity,
  Entity,
  EntityHead,
  HatchEntity,
  MLeaderEntity,
  MTextEntity,
  PolylineEntity,
  TextEntity,
} from '../model/types.ts'
import { inHeight, lettersHeight, seenHeight } from '../text/lettersHeight.ts'
import { withItsParts } from './layerChange.ts'

/** The groups in the order of their dialog. */
export const MATCH_SETTINGS = [
  ['color', 'Colour'],
  ['layer', 'Layer'],
  ['linetype', 'Linetype'],
  ['ltscale', 'Linetype scale'],
  ['lineweight', 'Lineweight'],
  ['text', 'Text (style, height, oblique, width)'],
  ['dim', 'Dimension (dimstyle)'],
  ['hatch', 'Hatch (pattern, scale, angle)'],
  ['polyline', 'Polyline (width)'],
  ['mleader', 'Multileader (style, arrow, landing, text height)'],
] as const

export type MatchSettings = Record<(typeof MATCH_SETTINGS)[number][0], boolean>

export function defaultMatchSettings(): MatchSettings {
  return Object.fromEntries(MATCH_SETTINGS.map(([key]) => [key, true])) as MatchSettings
}

const COMMON = ['color', 'layer', 'linetype', 'ltscale', 'lineweight'] as const

/** A copy of `dst` with the properties of `src` that the settings leave on. */
export function matchProps(
  src: Entity,
  dst: Entity,
  settings: MatchSettings = defaultMatchSettings(),
): Entity {
  const copy = copyEntity(dst)
  take<EntityHead, keyof EntityHead>(
    copy,
    src,
    COMMON.filter((key) => settings[key]),
  )
  if (copy.type === 'MLEADER') {
    const parts: Partial<MLeaderEntity> = src.type === 'MLEADER' ? src : {}
    if (settings.color) {
      takeOrDrop<MLeaderEntity, 'lineColor'>(copy, parts, 'lineColor')
      takeOrDrop<MLeaderEntity, 'textColor'>(copy, parts, 'textColor')
    }
    if (settings.lineweight)
      takeOrDrop<MLeaderEntity, 'lineLineweight'>(copy, parts, 'lineLineweight')
  }
  if (settings.text && isText(copy) && isText(src)) {
    take<TextEntity | MTextEntity, 'style'>(copy, src, ['style'])
    const height = seenHeight(src)
    Object.assign(copy, copy.type === 'MTEXT' ? inHeight(copy, height) : { height })
    if (copy.type === 'TEXT' && src.type === 'TEXT') {
      take(copy, src, ['widthFactor'])
      // Upright text has none.
      takeOrDrop<TextEntity, 'oblique'>(copy, src, 'oblique')
    }
  }
  if (settings.dim && copy.type === 'DIMENSION' && src.type === 'DIMENSION') {
    take<DimensionEntity, 'style'>(copy, src, ['style'])
  }
  if (settings.hatch && copy.type === 'HATCH' && src.type === 'HATCH') {
    take(copy, src, ['pattern', 'solid', 'scale', 'angle'])
    takeOrDrop<HatchEntity, 'patLines'>(copy, src, 'patLines')
    takeOrDrop<HatchEntity, 'patternType'>(copy, src, 'patternType')
    takeOrDrop<HatchEntity, 'crossed'>(copy, src, 'crossed')
  }
  if (settings.polyline && copy.type === 'LWPOLYLINE' && src.type === 'LWPOLYLINE') {
    // Whether it is closed is its shape: it keeps all its sides, and gets no other.
    takeOrDrop<PolylineEntity, 'width'>(copy, src, 'width')
    for (const vertex of copy.vertices) {
      delete vertex.sw
      delete vertex.ew
    }
  }
  if (settings.mleader && copy.type === 'MLEADER' && src.type === 'MLEADER') {
    take<MLeaderEntity, keyof MLeaderEntity>(copy, src, [
      'style',
      'arrowSize',
      'landingGap',
      'arrow',
      'dogleg',
    ])
    const [own, wanted] = [copy, src].map(({ text, textHeight: height }) => ({ text, height }))
    const { text, height: textHeight } = inHeight(own, lettersHeight(wanted))
    Object.assign(copy, { text, textHeight })
  }
  return separate(copy, src)
}

const isText = (e: Entity): e is TextEntity | MTextEntity => e.type === 'TEXT' || e.type === 'MTEXT'

/** A property that the source lacks stays as it is. */
function take<E extends object, Key extends keyof E>(
  to: E,
  from: Pick<E, Key>,
  keys: readonly Key[],
): void {
  for (const key of keys) if (from[key] !== undefined) to[key] = from[key]
}

function takeOrDrop<E extends object, Key extends keyof E>(
  to: E,
  from: Partial<Pick<E, Key>>,
  key: Key,
): void {
  const value = from[key]
  if (value === undefined) delete to[key]
  else to[key] = value as E[Key]
}

/**
 * Gives the objects the properties of `src`, as one undo step. Answers what dimensions that another program
 * drew lose by being drawn in another style.
 */
export function matchPropsEdit(
  s: Session,
  src: Entity,
  ids: Iterable<number>,
  settings?: MatchSettings,
): string[] {
  const { doc } = s
  const restyled: Entity[] = []
  s.transact('Match properties', (tx) => {
    for (const id of ids) {
      const before = getEntity(doc, id)
      if (!before) continue
      const after = matchProps(src, before, settings)
      const isRestyled =
        after.type === 'DIMENSION' &&
        after.def &&
        before.type === 'DIMENSION' &&
        src.type === 'DIMENSION' &&
        after.style !== before.style
      if (!isRestyled) {
        tx.replace(withItsParts(doc, before, after))
        continue
      }
      restyled.push(before)
      // A style without a scale leaves it to each dimension.
      const areScaled = [before, src].every((e) => hasScale(resolveDimStyle(doc, e.style)))
      tx.replace(rebuildDimension(doc, areScaled ? after : scaledLike(doc, after, src)))
    }
  })
  return dimRegenNotes(doc, restyled)
}
