/**
 * Keys that every browser keeps for its own tabs and windows. A page never hears of them, so it must not name
 * them either: who pressed Ctrl+W to close one drawing would close them all.
 */
import type { HelpData } from '../../../src/core/help/helpData.ts'
import { api } from '../../bridge.ts'

const KEPT = /^Ctrl\+([NTW]|F4|(Shift\+)?Tab)$/

const isKept = (key: string) => !api.isDesktop && KEPT.test(key)

/** A key as menus and tooltips name it. */
export const keyName = (key = ''): string => (isKept(key) ? '' : key)

/** The guide without the rows and paragraphs that tell of such keys. */
export function withoutKeptKeys(guide: HelpData): HelpData {
  if (api.isDesktop) return guide
  const namesOne = (part: string) =>
    [...part.matchAll(/<kbd>(.*?)<\/kbd>/g)].some(([, key]) => isKept(key))
  const topics = guide.topics.map((topic) => ({
    ...topic,
    html: topic.html.replace(/<(tr|p)>.*?<\/\1>/g, (part) => (namesOne(part) ? '' : part)),
  }))
  return { ...guide, topics }
}
