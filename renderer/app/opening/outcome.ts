/** What the user hears once a drawing has been opened, or could not be. */
import { codeOf } from '../../../src/core/model/errors.ts'
import { api } from '../../bridge.ts'
import { type Child, el, message, modal, toast } from '../../dialogs/kit.ts'
import { doneTyping } from '../../dialogs/typing.ts'
import type { LoadedDrawing, OpenError } from './reading.ts'

/** Tells what the drawing shows otherwise than it is, if there is anything. */
export async function tellLimitations(
  name: string,
  { notes, warnings }: LoadedDrawing,
): Promise<void> {
  if (!notes.length) return
  await modal('Opened with limitations', [
    el('p', { text: `${name} was opened, but:` }),
    el(
      'ul',
      null,
      notes.map((text) => el('li', { text })),
    ),
    warnings.length > 0 && converterMessages(warnings.join('\n')),
  ])
}

function converterMessages(text: string): Child {
  return el('details', null, el('summary', { text: 'Converter messages' }), el('pre', { text }))
}

export async function tellFailure(name: string, error: OpenError | Error): Promise<void> {
  if (codeOf(error) === 'CANCELLED') {
    toast(`Opening ${name} was cancelled.`, 2500)
    return
  }
  await doneTyping()
  if (!('odaHint' in error && error.odaHint)) {
    await message('Cannot open this file', `${name}: ${error.message}`)
    return
  }
  const [, text, log] = /^(.*?)(?: \[(.*)\])?$/s.exec(error.message) as RegExpExecArray
  const body = [el('p', { text: `${name}: ${text}` }), log ? converterMessages(log) : null]
  const wantsConverter = await modal('Cannot open this file', body, [
    { label: 'Open download page', value: true, primary: true },
    { label: 'OK', value: false },
  ])
  if (wantsConverter) await api.openOdaDownload?.().catch(() => {})
}
