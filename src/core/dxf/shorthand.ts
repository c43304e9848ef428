/** DXF files in short, as tests are read best: "SECTION 2=ENTITIES LINE 8=WALLS ENDSEC EOF". */
export function dxfOf(text: string): string {
  return text
    .trim()
    .split(/\s+/)
    .map((group) => {
      const at = group.indexOf('=')
      if (at < 0) return `0\n${group}\n`
      // A tilde stands for a blank in a value.
      return `${group.slice(0, at)}\n${group.slice(at + 1).replaceAll('~', ' ')}\n`
    })
    .join('')
}
