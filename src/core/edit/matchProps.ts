/** Making objects look like another one: the properties they can share, in groups that can be left out. */
import { rebuildDimension } from '../dimension/dimension.ts'
import { copyEntity, getEntity } from '../model/document.ts'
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

/** The groups in the order of their dialog. */
export const MATCH_SETTINGS = [
  ['color', 'Colour'],
  ['layer', 'Layer'],
  ['linetype', 'Linetype'],
  ['ltscale', 'Linetype scale'],
  ['lineweight', 'Lineweight'],
  ['thickness', 'Thickness'],
  ['text', 'Text (style, height, oblique, width)'],
  ['dim', 'Dimension (dimstyle)'],
  ['hatch', 'Hatch (pattern, scale, angle)'],
  ['polyline', 'Polyline (width, closed)'],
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
  // What is copied below must not be shared with the source.
  const from = copyEntity(src)
  take<EntityHead, keyof EntityHead>(
    copy,
    from,
    COMMON.filter((key) => settings[key]),
  )
  if (settings.text && isText(copy) && isText(from)) {
    take<TextEntity | MTextEntity, 'style' | 'height'>(copy, from, ['style', 'height'])
    if (copy.type === 'TEXT' && from.type === 'TEXT') {
      take(copy, from, ['widthFactor'])
      // Upright text has none.
      takeOrDrop<TextEntity, 'oblique'>(copy, from, 'oblique')
    }
  }
  if (settings.dim && copy.type === 'DIMENSION' && from.type === 'DIMENSION') {
    take<DimensionEntity, 'style'>(copy, from, ['style'])
  }
  if (settings.hatch && copy.type === 'HATCH' && from.type === 'HATCH') {
    take(copy, from, ['pattern', 'solid', 'scale', 'angle'])
    takeOrDrop<HatchEntity, 'patLines'>(copy, from, 'patLines')
  }
  if (settings.polyline && copy.type === 'LWPOLYLINE' && from.type === 'LWPOLYLINE') {
    take(copy, from, ['closed'])
    takeOrDrop<PolylineEntity, 'width'>(copy, from, 'width')
    for (const vertex of copy.vertices) {
      delete vertex.sw
      delete vertex.ew
    }
  }
  if (settings.mleader && copy.type === 'MLEADER' && from.type === 'MLEADER') {
    take<MLeaderEntity, keyof MLeaderEntity>(copy, from, [
      'style',
      'arrowSize',
      'landingGap',
      'textHeight',
      'arrow',
      'dogleg',
    ])
  }
  return copy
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

/** Gives the objects the properties of `src`, as one undo step. */
export function matchPropsEdit(
  s: Session,
  src: Entity,
  ids: Iterable<number>,
  settings?: MatchSettings,
): void {
  const { doc } = s
  s.transact('Match properties', (tx) => {
    for (const id of ids) {
      const before = getEntity(doc, id)
      if (!before) continue
      const after = matchProps(src, before, settings)
      const isRestyled =
        after.type === 'DIMENSION' && after.def && after.style !== (before as DimensionEntity).style
      tx.replace(isRestyled ? rebuildDimension(doc, after as DimensionEntity) : after)
    }
  })
}
