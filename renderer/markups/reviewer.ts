/** Who reviews: the name that new markups and follow-ups carry, the same for all drawings. */
import { MARKUP_AUTHOR_MAX } from '../../src/core/markups/metadata.ts'
import type { AppHost } from '../app/host.ts'
import { storeSetting } from '../app/settings.ts'
import { promptDialog } from '../dialogs/kit.ts'

export const DEFAULT_AUTHOR = 'Kelvane user'

/** As much of the name as drawings keep: it is compared with theirs. */
export const authorOf = ({ markupPanel }: AppHost): string =>
  [...markupPanel.markupAuthor].slice(0, MARKUP_AUTHOR_MAX).join('')

function setMarkupAuthor(app: AppHost, name: string): void {
  app.markupPanel.markupAuthor = name
  storeSetting('markup.author', name)
  app.markupPanel.render()
}

/** Asks for the reviewer; without an answer nothing changes. */
export async function askAuthor(app: AppHost, current: string): Promise<void> {
  const answer = await promptDialog('Reviewer name or initials (shown on every markup)', current)
  const name = answer?.trim()
  if (name) setMarkupAuthor(app, name)
}

/** Asks who reviews before the first thing that is said in this run, unless that is known. */
export async function ensureReviewer(app: AppHost): Promise<void> {
  const { markupPanel } = app
  if (authorOf(app) !== DEFAULT_AUTHOR || markupPanel.markupAuthorAsked) return
  markupPanel.markupAuthorAsked = true
  await askAuthor(app, '')
}
