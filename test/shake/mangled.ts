/** Files cut and mangled by chance. The same seed and number always give the same bytes. */
import { readFileSync } from 'node:fs'
import { generateDrawing } from '../../bench/generateDrawing.ts'
import { writeDxf } from '../../src/core/dxf/write/writeDxf.ts'
import { house } from './material.ts'
import { Chance } from './random.ts'

const NASTY = [
  ...[
    '',
    '0',
    '-1',
    '2',
    '16',
    '2147483647',
    '4294967295',
    '2000000000',
    '1e308',
    '-1e308',
    '1e999',
  ],
  ...['NaN', '1e-320', 'constructor', '__proto__', '*Paper_Space', '*Model_Space', '*', '\\U+D800'],
  ...[
    'SECTION',
    'ENDSEC',
    'EOF',
    'BLOCK',
    'ENDBLK',
    'POLYLINE',
    'VERTEX',
    'INSERT',
    'HATCH',
    '{',
    '}',
  ],
]
const CODES = [
  '0',
  '1',
  '2',
  '5',
  '10',
  '20',
  '40',
  '42',
  '70',
  '72',
  '91',
  '92',
  '93',
  '95',
  '97',
  '210',
  '220',
  '230',
  '330',
  '360',
  '1001',
]

export function loadDrawings(files: readonly string[]): string[][] {
  const drawings = files.map((file) => readFileSync(file, 'latin1'))
  const text = new TextDecoder().decode(generateDrawing(60))
  return [text, writeDxf(house()), ...drawings].map((drawing) => drawing.split(/\r?\n/))
}

/** The drawing of one try: a piece of a drawing with some lines changed, repeated, moved or dropped. */
export function mangled(drawings: readonly string[][], seed: number, attempt: number): Uint8Array {
  const chance = new Chance(Math.imul(seed, 0x9e3779b1) ^ Math.imul(attempt + 1, 0x85ebca6b))
  const below = (limit: number) => chance.below(Math.max(1, limit))
  const pick = <Item>(items: readonly Item[]) => chance.pick(items)
  const lines = pick(drawings).slice()
  for (let changes = 1 + below(12); changes > 0; changes--) {
    const at = below(lines.length)
    const pairAt = at - (at % 2)
    switch (below(9)) {
      case 0:
        lines[pairAt + 1] = pick(NASTY)
        break
      case 1:
        lines[pairAt] = pick(CODES)
        break
      case 2:
        lines.splice(pairAt, 2 * below(20))
        break
      case 3:
        lines.splice(at, 1)
        break
      case 4: {
        const piece = lines.slice(pairAt, pairAt + 2 * below(40))
        for (let copies = below(30); copies > 0; copies--) lines.splice(pairAt, 0, ...piece)
        break
      }
      case 5: {
        const other = pick(drawings)
        const from = 2 * below(other.length / 2)
        lines.splice(pairAt, 0, ...other.slice(from, from + 2 * below(200)))
        break
      }
      case 6:
        lines[at] = (lines[at] ?? '').slice(below(8)) + pick(NASTY)
        break
      case 8: {
        const parts = (lines[at] ?? '').split(/([ ,=]+)/)
        parts[below(parts.length)] = pick(NASTY)
        lines[at] = parts.join('')
        break
      }
      case 7:
        if (below(4) === 0) lines.length = at
        break
    }
  }
  const text = lines.join('\n')
  return Uint8Array.from(
    Buffer.from(text.slice(0, below(20) ? undefined : below(text.length)), 'latin1'),
  )
}
