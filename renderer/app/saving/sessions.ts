/** The drawings of the last run, offered again at the start, and the recent files; the host keeps both. */
import type { OpenedFile } from '../../../src/api/contract.ts'
import { api } from '../../bridge.ts'
import { answered, counted, el, modal, toast } from '../../dialogs/kit.ts'
import { doneTyping } from '../../dialogs/typing.ts'
import type { DocState } from '../docState.ts'
import { storeSetting } from '../settings.ts'
import { withoutRecovered } from '../tabs.ts'
import { fileLabel, fileRow, fileTexts } from './fileRows.ts'

/** What the last session needs of the window. */
export interface SessionHost {
  /**
   * Read anew at each use, since tabs open and close while a restore is running.
   */
  readonly tabs: readonly DocState[]
  readonly active: DocState | null
  /**
   * Callers wait for the promise so that files open one after another; its result is not used.
   */
  openFromFile(file: OpenedFile): Promise<unknown>
  switchTo(tab: DocState): void
}

/**
 * Keeps the host informed of the open files and brings a stored session back. The start leads to
 * the restore either directly or through the panel, and the restore puts its remaining files into
 * the same report, so the host also knows of those still waiting.
 */
class SessionStore {
  private readonly app: SessionHost
  private lastReport = ''
  /** Files of the last session that are not open yet. */
  private opening: string[] = []

  constructor(app: SessionHost) {
    this.app = app
  }

  /** Tells the host which files are open, when that has changed. */
  changed(): void {
    if (!api.isDesktop) return
    const { tabs, active } = this.app
    // A drawing without a path is left out, and gives null when it is the active one. With a.dxf
    // open beside a new drawing that is shown, files holds a.dxf and active is null.
    const report = {
      files: tabs.flatMap(({ file }) => (file.path ? [file.path] : [])),
      active: active?.file.path ?? null,
      opening: this.opening,
    }
    // The text covers paths, their order and the active tab, so tabs in another order count as a
    // change too.
    const text = JSON.stringify(report)
    if (text === this.lastReport) return
    // Kept before the host has answered: a second call with the same state sends nothing while the
    // first is on its way.
    this.lastReport = text
    void api.sessionUpdate(report).catch(() => {})
  }

  /** Offers the last session. The start goes on while the offer stands. */
  async start(): Promise<void> {
    if (!api.isDesktop) return
    // A failed call and an empty answer both count as no offer.
    const { offer } = (await api.sessionInfo().catch(() => null)) ?? { offer: null }
    if (!offer) return
    if (offer.auto) await this.restore()
    else this.showOffer(offer.count)
  }

  private showOffer(count: number): void {
    const always = el('input', { type: 'checkbox' })
    // Makes the click handler of one button. It can name the panel before that is declared, since
    // it runs no earlier than a click.
    const answer = (mode: 'restore' | 'new') => async () => {
      // Removed before the first wait, so that a second click can't start another restore.
      panel.remove()
      if (always.checked) storeSetting('startup.mode', mode)
      if (mode === 'restore') await this.restore()
      else await api.sessionDismiss().catch(() => {})
    }
    const panel = el(
      'div',
      { id: 'last-session', role: 'group', 'aria-label': 'Last session' },
      el('button', {
        type: 'button',
        class: 'primary',
        text: `Reopen last session (${counted(count, 'file')})`,
        onclick: answer('restore'),
      }),
      el('button', { type: 'button', text: 'Start new', onclick: answer('new') }),
      el('label', null, always, 'Always do this'),
    )
    document.getElementById('stage')?.append(panel)
  }

  private async restore(): Promise<void> {
    const { app } = this
    let session: Awaited<ReturnType<typeof api.sessionRestore>>
    try {
      session = await api.sessionRestore()
    } catch (error) {
      toast(`Could not reopen the last session: ${(error as Error).message}`)
      return
    }
    if (!session) return
    const files = withoutRecovered(session.files, app.tabs)
    // An empty session stays silent; the message is for files that were there and were all
    // filtered out.
    if (session.files.length && !files.length) {
      toast('The drawings of the last session are open already, as recovered.')
    }
    for (const [i, file] of files.entries()) {
      // The file about to be opened still counts as waiting. For files a, b and c the rounds
      // report a b c, then b c, then c.
      this.opening = files.slice(i).flatMap(({ path }) => path ?? [])
      this.changed()
      await app.openFromFile(file)
    }
    this.opening = []
    this.changed()
    const { active, missing } = session
    await doneTyping()
    await answered()
    // Looked up after both waits, since the tabs may change during them. A file that did not open
    // has no tab here, and the shown tab then stays.
    const tab = active && app.tabs.find(({ file }) => file.path === active)
    if (tab && tab !== app.active) app.switchTo(tab)
    if (missing.length) await modal('Some files are not available', missingList(missing))
  }

  async showRecent(): Promise<void> {
    if (!api.isDesktop) {
      toast('Recent files are available in the desktop app')
      return
    }
    const chosen = await askForRecent(await api.recentList())
    if (chosen === 'clear') {
      await api.recentClear()
      toast('Recent files list cleared')
    } else if (chosen) {
      // The file may have gone since the list was made, so an empty answer is possible even for a
      // row that was enabled.
      const file = await api.recentOpen(chosen.path)
      if (file) await this.app.openFromFile(file)
      else await modal('File not available', missingList([chosen.path]))
    }
  }
}

export function initSession(app: SessionHost): SessionStore {
  return new SessionStore(app)
}

function missingList(paths: readonly string[]) {
  const rows = paths.map((path) => {
    const { name, folder } = fileLabel(path)
    return fileRow(name, folder)
  })
  return [
    el('p', { text: 'These files are no longer available:' }),
    el('ul', { class: 'file-rows' }, rows),
    el('p', { text: 'They may have been deleted, moved or renamed.' }),
  ]
}

async function askForRecent(
  files: Awaited<ReturnType<typeof api.recentList>>,
): Promise<{ path: string } | 'clear' | null> {
  // Set by the click on a row, which closes the dialog itself instead of using one of its two
  // buttons.
  let chosen: { path: string } | null = null
  const rows = files.map(({ path, name, folder, exists }) =>
    el(
      'li',
      null,
      el(
        'button',
        {
          type: 'button',
          title: path,
          disabled: !exists,
          onclick: ({ currentTarget }: Event) => {
            chosen = { path }
            ;(currentTarget as HTMLElement).closest('dialog')?.close()
          },
        },
        fileTexts(name, folder, exists ? null : 'Not found'),
      ),
    ),
  )
  const body = rows.length
    ? el('ul', { class: 'file-rows' }, rows)
    : el('p', { text: 'No recent files.' })
  const answer = await modal<'clear' | null>('Recent files', body, [
    { label: 'Clear list', value: 'clear' },
    { label: 'Close', value: null, primary: true },
  ])
  // A picked row wins over what the dialog answers.
  return chosen ?? answer
}
