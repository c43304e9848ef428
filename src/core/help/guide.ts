/**
 * Puts the guide together from its pages and tables. Whatever points nowhere, such as a link to a page that
 * was renamed, ends the build with its place.
 */
import type { HelpData, HelpSection, HelpTopic, Tour } from './helpData.ts'
import { splitReference } from './helpData.ts'
import { markupOf, textOf } from './markup.ts'
import { indexEntry } from './search.ts'

export interface GuideSources {
  /** The text of each page by its id: its heading, its keywords, and what it says. */
  pages: Readonly<Record<string, string>>
  sections: readonly HelpSection[]
  tours: readonly Tour[]
  targets: Readonly<Record<string, string>>
  context: Readonly<Record<string, string>>
}

export function buildGuide({ pages, sections, tours, targets, context }: GuideSources): HelpData {
  const listed = sections.flatMap((section) => section.topics.map((id) => [id, section] as const))
  const topics = listed.map(([id, section]) => topic(id, section.title, pages[id]))
  const data: HelpData = {
    sections,
    topics,
    tours,
    index: topics.map(indexEntry),
    targets,
    context,
  }
  const faults = [
    ...repeated(listed.map(([id]) => id)).map((id) => `${id} is listed twice`),
    ...Object.keys(pages)
      .filter((id) => !listed.some(([known]) => known === id))
      .map((id) => `${id} is in no section`),
    ...brokenLinks(data),
  ]
  if (faults.length) throw new Error(`The guide does not hold together:\n${faults.join('\n')}`)
  return data
}

function topic(id: string, section: string, page: string | undefined): HelpTopic {
  const parts = /^# (.+)\n+keywords: (.+)\n/.exec(page ?? '')
  if (!parts || page === undefined) throw new Error(`The guide has no sound page "${id}".`)
  const [head, title, keywords] = parts
  const html = markupOf(`# ${title}\n\n${page.slice(head.length)}`)
  return { id, title, section, keywords: keywords.split(/,\s*/), html, text: textOf(html) }
}

const valuesOf = (html: string, attribute: string) =>
  [...html.matchAll(new RegExp(` ${attribute}="([^"]*)"`, 'g'))].map(([, value]) => value)

const repeated = (values: readonly string[]) =>
  values.filter((value, place) => values.indexOf(value) !== place)

function brokenLinks({ topics, tours = [], targets = {}, context = {} }: HelpData): string[] {
  const headings = new Map(topics.map(({ id, html }) => [id, valuesOf(html, 'id')]))
  const leadsNowhere = (topic: string, anchor?: string) => {
    const known = headings.get(topic)
    return !known || (anchor !== undefined && !known.includes(anchor))
  }
  const faults: string[] = []
  for (const { id, html } of topics) {
    for (const heading of repeated(headings.get(id) ?? [])) {
      faults.push(`${id} has two headings "${heading}"`)
    }
    for (const [, topic, anchor] of html.matchAll(
      /data-topic="([^"]*)"(?: data-anchor="([^"]*)")?/g,
    )) {
      if (leadsNowhere(topic, anchor)) faults.push(`${id} links to ${topic}#${anchor ?? ''}`)
    }
    for (const target of valuesOf(html, 'data-showme')) {
      if (!Object.hasOwn(targets, target)) faults.push(`${id} shows the unknown control ${target}`)
    }
  }
  for (const [key, reference] of Object.entries(context)) {
    if (leadsNowhere(...splitReference(reference))) faults.push(`${key} leads to ${reference}`)
  }
  for (const { id, steps } of tours) {
    for (const { target } of steps) {
      if (!Object.hasOwn(targets, target)) faults.push(`${id} shows the unknown control ${target}`)
    }
  }
  return faults
}
