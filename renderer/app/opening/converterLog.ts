/** What the converter said about the DWG that a drawing came from. */
import { grouped } from '../../dialogs/counted.ts'
import { el, message } from '../../dialogs/kit.ts'
import type { DocState } from '../docState.ts'

/** The host keeps no more of a log than this. */
const LOG_LIMIT = 256 * 1024 - 4

export function converterLog({ file, conversion }: DocState): Promise<true | null> {
  if (!conversion) {
    return message(
      'Converter log',
      'The drawing shown was not converted from a DWG file (DXF files are read directly), so there is no converter log.',
    )
  }
  const { converter, errorCount, log, objects, skipped } = conversion
  const isOda = converter === 'ODA'
  const program = isOda ? 'the ODA File Converter' : 'LibreDWG (built-in)'
  const types = [...skipped].map(([type, count]) => `${grouped(count)} ${type}`)
  const facts = [
    `Objects read: ${grouped(objects)}`,
    `Object types not shown: ${types.join(', ') || 'none'}`,
    !isOda && `Converter errors: ${grouped(errorCount)}`,
  ]
  return message('Converter log', `${file.name} was converted from DWG with ${program}.`, [
    el(
      'ul',
      null,
      facts.map((text) => text && el('li', { text })),
    ),
    log
      ? el('pre', { id: 'conv-log', class: 'report wrapped', text: log })
      : el('p', { text: 'The converter wrote no messages.' }),
    log.length >= LOG_LIMIT && el('p', { text: 'Only the beginning of the log is kept.' }),
  ])
}
