// SPDX-License-Identifier: GPL-3.0-or-later
//
// One object of a drawing from before R13, as LibreDWG has read it, and its groups in a DXF.

/** @typedef {[code: number, value: string | number]} Group */
/** @typedef {{ x: number, y: number, z?: number }} Point */
/** @typedef {{ layer: string[], linetype: string[], style: string[], dimstyle: string[], application: string[], block: string[] }} TableNames */

const IN_PAPER_SPACE = 1
/** What the flags of an object say that it has of its own. */
const [OWN_COLOR, OWN_LINETYPE] = [1, 2]
const LINETYPE_BYLAYER = 32767
/** A vertex has widths of its own, even if they are zero. */
const [OWN_START_WIDTH, OWN_END_WIDTH] = [1, 2]
const HAS_FOLLOWERS = 1

/** The kinds that have another name in a DXF, with the flag that tells them apart there. */
const POLYLINES = new Map([
  ['POLYLINE_2D', 0],
  ['POLYLINE_3D', 8],
  ['POLYLINE_MESH', 16],
  ['POLYLINE_PFACE', 64],
])

/** The kinds of dimensions by their flags; beside them is the ordinate, with two points. */
const [ROTATED, ALIGNED, ANGULAR, DIAMETER, RADIUS, THREE_POINTS] = [0, 1, 2, 3, 4, 5]

export class OldObject {
  /**
   * @param {any} module
   * @param {number} object
   * @param {TableNames} names
   */
  constructor(module, object, names) {
    this.module = module
    this.names = names
    this.at = module.dwg_object_to_entity_tio(object)
    /** @type {string} */
    this.kind = module.dwg_object_get_dxfname(object)
    this.isInPaperSpace = this.common('entmode') === IN_PAPER_SPACE
  }

  /** @param {string} field */
  common(field) {
    return this.module.dwg_dynapi_common_value(this.at, field).data
  }

  /** @param {string} field */
  value(field) {
    const { success, data } = this.module.dwg_dynapi_entity_value(this.at, field)
    return success === false ? undefined : data
  }

  /** @param {string} field */
  text(field) {
    return rawText(this.module, this.at, field)
  }

  /** The record in a table that a field names. @param {string} field @param {string[]} table */
  named(field, table) {
    const reference = this.value(field)
    return reference ? table[indexOf(this.module, reference)] : undefined
  }

  /** @returns {Group[]} */
  groups() {
    const [type, own] = this.typeAndGroups()
    return [[0, type], ...this.commonGroups(), ...own]
  }

  /** @returns {Group[]} */
  commonGroups() {
    const flags = this.common('flag_r11')
    const layer = this.names.layer[indexOf(this.module, this.common('layer'))] ?? '0'
    /** @type {Group[]} */
    const groups = [[8, layer]]
    if (flags & OWN_LINETYPE) {
      const index = indexOf(this.module, this.common('ltype'))
      const ofAnother = index === LINETYPE_BYLAYER ? 'BYLAYER' : 'BYBLOCK'
      groups.push([6, this.names.linetype[index] ?? ofAnother])
    }
    if (flags & OWN_COLOR) groups.push([62, this.common('color_r11') & 255])
    if (this.isInPaperSpace) groups.push([67, 1])
    const thickness = this.common('thickness_r11')
    if (thickness) groups.push([39, thickness])
    const normal = this.value('extrusion')
    if (normal && (normal.x || normal.y || normal.z))
      groups.push([210, normal.x], [220, normal.y], [230, normal.z])
    return groups
  }

  /** @returns {[type: string, groups: Group[]]} */
  typeAndGroups() {
    const { kind } = this
    const polyline = POLYLINES.get(kind)
    if (polyline !== undefined) return ['POLYLINE', this.polyline(polyline)]
    if (kind.startsWith('VERTEX')) return ['VERTEX', this.vertex()]
    if (kind.startsWith('DIMENSION')) return ['DIMENSION', this.dimension()]
    switch (kind) {
      case 'POINT':
        return [
          kind,
          pointGroups(10, { x: this.value('x'), y: this.value('y'), z: this.value('z') }),
        ]
      case 'LINE':
        return [kind, [...this.point(10, 'start'), ...this.point(11, 'end')]]
      case 'CIRCLE':
        return [kind, [...this.point(10, 'center'), [40, this.value('radius')]]]
      case 'ARC':
        return [
          kind,
          [
            ...this.point(10, 'center'),
            [40, this.value('radius')],
            [50, degrees(this.value('start_angle'))],
            [51, degrees(this.value('end_angle'))],
          ],
        ]
      case 'SOLID':
      case 'TRACE':
      case '3DFACE':
        return [
          kind,
          [
            ...[1, 2, 3, 4].flatMap((corner) => this.point(9 + corner, `corner${corner}`)),
            ...this.unlessZero([70, 'invis_flags']),
          ],
        ]
      case 'TEXT':
        return [kind, [...this.writing(73), [1, this.text('text_value')]]]
      case 'ATTRIB':
        return [kind, [...this.writing(74), [1, this.text('text_value')], ...this.tag()]]
      case 'ATTDEF':
        return [
          kind,
          [
            ...this.writing(74),
            [1, this.text('default_value')],
            [3, this.text('prompt')],
            ...this.tag(),
          ],
        ]
      case 'INSERT':
        return [kind, this.insert()]
      case 'VIEWPORT':
        return [
          kind,
          [
            ...this.point(10, 'center'),
            [40, this.value('width')],
            [41, this.value('height')],
            [68, this.value('on_off')],
            [69, this.value('id')],
          ],
        ]
      default:
        return [kind, this.value('ins_pt') ? this.point(10, 'ins_pt') : []]
    }
  }

  /** Flat objects keep their height apart. @param {number} code @param {string} field */
  point(code, field) {
    const { x, y, z } = this.value(field)
    return pointGroups(code, { x, y, z: z || this.common('elevation_r11') })
  }

  /**
   * The groups whose absence stands for zero.
   *
   * @param {...[code: number, field: string]} fields
   * @returns {Group[]}
   */
  unlessZero(...fields) {
    return fields.flatMap(([code, field]) => {
      const value = this.value(field)
      return value ? [/** @type {Group} */ ([code, value])] : []
    })
  }

  /** @param {number} code @param {string} field @returns {Group[]} */
  angle(code, field) {
    const radians = this.value(field)
    return radians ? [[code, degrees(radians)]] : []
  }

  /** @param {number} vertical the group of the vertical alignment @returns {Group[]} */
  writing(vertical) {
    const style = this.named('style', this.names.style)
    const isAligned = this.value('horiz_alignment') || this.value('vert_alignment')
    return [
      ...this.point(10, 'ins_pt'),
      ...(isAligned ? this.point(11, 'alignment_pt') : []),
      [40, this.value('height')],
      ...this.angle(50, 'rotation'),
      ...this.angle(51, 'oblique_angle'),
      ...this.unlessZero(
        [41, 'width_factor'],
        [71, 'generation'],
        [72, 'horiz_alignment'],
        [vertical, 'vert_alignment'],
      ),
      ...(style ? [/** @type {Group} */ ([7, style])] : []),
    ]
  }

  /** @returns {Group[]} */
  tag() {
    return [
      [2, this.text('tag')],
      [70, this.value('flags')],
    ]
  }

  /** @returns {Group[]} */
  insert() {
    const { x, y, z } = this.value('scale')
    return [
      ...(this.value('has_attribs') ? [/** @type {Group} */ ([66, HAS_FOLLOWERS])] : []),
      [2, this.named('block_header', this.names.block) ?? ''],
      ...this.point(10, 'ins_pt'),
      [41, x || 1],
      [42, y || 1],
      [43, z || 1],
      ...this.angle(50, 'rotation'),
      ...this.unlessZero(
        [70, 'num_cols'],
        [71, 'num_rows'],
        [44, 'col_spacing'],
        [45, 'row_spacing'],
      ),
    ]
  }

  /** @param {number} kind @returns {Group[]} */
  polyline(kind) {
    return [
      [66, HAS_FOLLOWERS],
      ...pointGroups(10, { x: 0, y: 0, z: this.common('elevation_r11') }),
      [70, this.value('flag') | kind],
      ...this.unlessZero(
        [40, 'start_width'],
        [41, 'end_width'],
        [71, 'num_m_verts'],
        [72, 'num_n_verts'],
        [75, 'curve_type'],
      ),
    ]
  }

  /** @returns {Group[]} */
  vertex() {
    const own = this.common('opts_r11')
    return [
      ...(this.value('point') ? this.point(10, 'point') : []),
      ...(own & OWN_START_WIDTH
        ? [/** @type {Group} */ ([40, this.value('start_width') ?? 0])]
        : []),
      ...(own & OWN_END_WIDTH ? [/** @type {Group} */ ([41, this.value('end_width') ?? 0])] : []),
      ...this.unlessZero([42, 'bulge'], [70, 'flag']),
    ]
  }

  /**
   * LibreDWG takes every dimension for an angular one, so the points of all kinds stand where that kind has
   * its own.
   *
   * @returns {Group[]}
   */
  dimension() {
    const flags = this.value('flag')
    const [first, second, third, fourth] = [
      'xline1start_pt',
      'xline1end_pt',
      'xline2start_pt',
      'xline2end_pt',
    ].map((field) => this.value(field))
    const style = this.named('dimstyle', this.names.dimstyle)
    /** @type {Group[]} */
    const groups = [
      [2, this.named('block', this.names.block) ?? ''],
      ...(style ? [/** @type {Group} */ ([3, style])] : []),
      ...pointGroups(10, this.value('def_pt')),
      ...pointGroups(11, this.value('text_midpt')),
      ...pointGroups(12, this.value('clone_ins_pt')),
      [70, flags],
      [1, this.text('user_text')],
      ...this.angle(51, 'horiz_dir'),
      ...this.angle(53, 'text_rotation'),
    ]
    const kind = flags & 7
    if (kind === RADIUS || kind === DIAMETER) {
      groups.push(...pointGroups(15, first), [40, second.x])
      return groups
    }
    groups.push(...pointGroups(13, first), ...pointGroups(14, second))
    if (kind === ROTATED) groups.push([50, degrees(third.y)])
    if ((kind === ROTATED || kind === ALIGNED) && third.x) groups.push([52, degrees(third.x)])
    if (kind === ANGULAR || kind === THREE_POINTS) groups.push(...pointGroups(15, third))
    if (kind === ANGULAR) groups.push(...pointGroups(16, fourth))
    return groups
  }
}

/** @param {number} code @param {Point} point @returns {Group[]} */
function pointGroups(code, { x, y, z }) {
  return [
    [code, x],
    [code + 10, y],
    [code + 20, z ?? 0],
  ]
}

/** @param {number} radians */
function degrees(radians) {
  return (radians * 180) / Math.PI
}

/** Old objects name a record of a table by its place there. @param {any} module @param {number} reference */
function indexOf(module, reference) {
  return reference ? module.dwg_object_ref(reference).r11_idx : -1
}

/**
 * A text as its bytes are, one character for each: which encoding they have is told by the DXF. Nothing in
 * it may end the line.
 *
 * @param {any} module
 * @param {number} at
 * @param {string} field
 */
export function rawText(module, at, field) {
  const offset = module.dwg_dynapi_entity_field_offset(at, field)
  const memory = module.HEAPU8
  const start = offset < 0 ? 0 : new DataView(memory.buffer).getUint32(at + offset, true)
  if (!start) return ''
  const text = Buffer.from(memory.buffer, start, memory.indexOf(0, start) - start)
  return text.toString('latin1').replace(/[\r\n]/g, ' ')
}
