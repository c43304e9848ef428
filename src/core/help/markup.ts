/**
 * Turns a page of the guide into markup. Pages are plain text with a few marks: "#" headings, "-" and "1."
 * lists, "|" tables, "> Tip:" boxes, `commands`, {Keys}, **controls** and [links](topic#heading), where
 * "show:" and a control's id points at the control itself.
 */

/** The id of a heading, by which links and the program reach it. */
export function headingId(text: string): string {
  return text
    .toLowerCase()
    .replace(/['’]/g, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
}

export function markupOf(page: string): string {
  return page
    .trim()
    .split(/\n\s*\n/)
    .map(block)
    .join('\n')
}

/** What a reader sees of it. */
export function textOf(html: string): string {
  return html
    .replace(/<[^>]*>/g, ' ')
    .replace(/&(lt|gt|quot|amp);/g, (_, name: keyof typeof CHARACTERS) => CHARACTERS[name])
    .replace(/\s+/g, ' ')
    .trim()
}

const CHARACTERS = { lt: '<', gt: '>', quot: '"', amp: '&' }

function escaped(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}

function block(text: string): string {
  const heading = /^(#{1,3}) (.+)$/.exec(text)
  if (heading) {
    const [, { length: level }, title] = heading
    return `<h${level} id="${headingId(textOf(inline(title)))}">${inline(title)}</h${level}>`
  }
  const box = /^> (Tip|Note|Important): /.exec(text)
  if (box) {
    const [mark, kind] = box
    const body = text.slice(mark.length).replace(/^> ?/gm, '')
    return `<div class="help-callout help-${kind.toLowerCase()}" role="note"><p class="help-callout-title">${kind}</p><p>${inline(body)}</p></div>`
  }
  if (text.startsWith('| ')) return table(text)
  if (text.startsWith('- ')) return `<ul>${items(text, /^- /m)}</ul>`
  const first = /^(\d+)\. /.exec(text)?.[1]
  if (first) {
    return `<ol${first === '1' ? '' : ` start="${first}"`}>${items(text, /^\d+\. /m)}</ol>`
  }
  return `<p>${inline(text)}</p>`
}

const items = (text: string, mark: RegExp) =>
  text
    .split(mark)
    .slice(1)
    .map((item) => `<li>${inline(item.trim())}</li>`)
    .join('')

function table(text: string): string {
  const [head, , ...rows] = text.split('\n').map((line) => line.slice(1, -1).split('|'))
  const row = (cells: string[], tag: string) =>
    `<tr>${cells.map((cell) => `<${tag}>${inline(cell.trim())}</${tag}>`).join('')}</tr>`
  return `<table><thead>${row(head, 'th')}</thead><tbody>${rows.map((cells) => row(cells, 'td')).join('')}</tbody></table>`
}

const MARKS =
  /`([^`]+)`|\{([^}]+)\}|\*\*(.+?)\*\*|\*(.+?)\*|!\[([^\]]*)\]\(([^)]+)\)|\[([^\]]+)\]\(([^)]+)\)/g

function inline(text: string): string {
  let html = ''
  let end = 0
  for (const found of text.matchAll(MARKS)) {
    html += escaped(text.slice(end, found.index))
    end = found.index + found[0].length
    const [, code, key, strong, emphasis, alternative, picture, label, address] = found
    if (code) html += `<code>${escaped(code)}</code>`
    else if (key) html += `<kbd>${escaped(key)}</kbd>`
    else if (strong) html += `<strong>${inline(strong)}</strong>`
    else if (emphasis) html += `<em>${inline(emphasis)}</em>`
    else if (picture) {
      html += `<img src="${escaped(picture)}" alt="${escaped(alternative)}" loading="lazy">`
    } else html += link(inline(label), escaped(address))
  }
  return html + escaped(text.slice(end))
}

function link(label: string, address: string): string {
  if (address.startsWith('https:')) {
    return `<a class="help-ext" data-ext="1" href="${address}">${label}</a>`
  }
  if (address.startsWith('show:')) {
    const target = address.slice('show:'.length)
    return `<a class="help-showme" role="button" href="#showme:${target}" data-showme="${target}">${label}</a>`
  }
  const [topic, anchor] = address.split('#')
  const toHeading = anchor ? ` data-anchor="${anchor}"` : ''
  return `<a href="#topic:${topic}" data-topic="${topic}"${toHeading}>${label}</a>`
}
