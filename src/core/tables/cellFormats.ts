/** The looks of a workbook's cells: each distinct one is written once, and cells name it by its place. */

export interface CellStyle {
  bold?: boolean
  wrap?: boolean
  vAlign?: 'top' | 'center' | 'bottom'
  /** RRGGBB. */
  fill?: string
}

const FONT = '<sz val="11"/><name val="Calibri"/>'

export class CellFormats {
  private readonly places = new Map<string, number>()
  private readonly styles: Required<{ [Key in keyof CellStyle]: CellStyle[Key] | '' }>[] = []

  constructor() {
    this.indexOf({})
    this.indexOf({ bold: true })
  }

  /** The place of this look, which joins the workbook when it is new. */
  indexOf({ bold = false, wrap = false, vAlign, fill }: CellStyle): number {
    const style = { bold, wrap, vAlign: vAlign ?? '', fill: fill?.toUpperCase() ?? '' } as const
    const key = Object.values(style).join('|')
    const known = this.places.get(key)
    if (known !== undefined) return known
    this.places.set(key, this.styles.length)
    return this.styles.push(style) - 1
  }

  /** What the style sheet of the workbook holds. */
  xml(): string {
    const { styles } = this
    const fills = [...new Set(styles.flatMap(({ fill }) => fill || []))]
    const formats = styles.map(({ bold, wrap, vAlign, fill }) => {
      const alignment = (vAlign && ` vertical="${vAlign}"`) + (wrap ? ' wrapText="1"' : '')
      const head =
        `<xf numFmtId="0" fontId="${bold ? 1 : 0}" fillId="${fill ? 2 + fills.indexOf(fill) : 0}"` +
        ' borderId="0" xfId="0"' +
        (bold ? ' applyFont="1"' : '') +
        (fill ? ' applyFill="1"' : '')
      return alignment ? `${head} applyAlignment="1"><alignment${alignment}/></xf>` : `${head}/>`
    })
    return [
      counted('fonts', [`<font>${FONT}</font>`, `<font><b/>${FONT}</font>`]),
      counted('fills', [
        '<fill><patternFill patternType="none"/></fill>',
        '<fill><patternFill patternType="gray125"/></fill>',
        ...fills.map(
          (fill) =>
            `<fill><patternFill patternType="solid"><fgColor rgb="FF${fill}"/><bgColor indexed="64"/></patternFill></fill>`,
        ),
      ]),
      counted('borders', ['<border><left/><right/><top/><bottom/><diagonal/></border>']),
      counted('cellStyleXfs', ['<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>']),
      counted('cellXfs', formats),
      counted('cellStyles', ['<cellStyle name="Normal" xfId="0" builtinId="0"/>']),
    ].join('')
  }
}

const counted = (name: string, children: readonly string[]) =>
  `<${name} count="${children.length}">${children.join('')}</${name}>`
