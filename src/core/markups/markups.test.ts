import { expect, test } from 'vitest'
import { parseDxf } from '../dxf/read/readDxf.ts'
import { writeDxf } from '../dxf/write/writeDxf.ts'
import { explodeEntities, setText } from '../edit/editCommands.ts'
import { replaceInDocument } from '../edit/findReplace.ts'
import { buildFragment, pasteFragment } from '../edit/fragments.ts'
import { moveEntities } from '../edit/transformCommands.ts'
import { copyLayout } from '../layouts/commands.ts'
import { newDocument } from '../model/document.ts'
import { Session } from '../model/session.ts'
import type { Document, Entity, MTextEntity } from '../model/types.ts'
import {
  addFollowUp,
  addMarkup,
  deleteMarkup,
  editFollowUp,
  removeFollowUp,
  renumberMarkups,
  saveFollowUps,
  setMarkupCode,
  setMarkupStatus,
} from './edits.ts'
import { markupsCrsSheet, markupsCsv } from './listExports.ts'
import { listMarkups, MARKUP_LAYER, type MarkupOptions } from './markups.ts'
import { MARKUP_APP, type MarkupData, markupData, markupXData, xdataBytes } from './metadata.ts'

const CIRCLE = { c: { x: 10, y: 10 }, r: 4 }

/** A drawing with one markup for each of these. */
function reviewed(...markups: MarkupOptions[]): Session {
  const s = new Session(newDocument())
  for (const options of markups) addMarkup(s, 'circle', CIRCLE, { date: '2026-01-02', ...options })
  return s
}

const uidOf = (s: Session, place = 0) => listMarkups(s.doc)[place].uid
const texts = (s: Session) =>
  s.doc.entities.flatMap((entity) => (entity.type === 'MTEXT' ? [entity.text] : []))
const lines = (entity: Entity) => (entity.xdata?.[MARKUP_APP] ?? []).map(([, line]) => line)

test('a markup is a shape, a leader and its comment; a note is text alone', () => {
  const s = reviewed({ comment: 'Too {low}', no: 3 })
  const [shape, leader, text] = s.doc.entities
  expect(shape).toMatchObject({ type: 'CIRCLE', layer: MARKUP_LAYER, color: 1, ltscale: 1 })
  expect(leader).toMatchObject({ type: 'LINE', p2: { x: 10 + Math.SQRT1_2 * 4 + 2 } })
  expect(text).toMatchObject({ type: 'MTEXT', text: '3: Too \\{low\\}', height: 1, attach: 7 })
  addMarkup(s, 'text', { p: { x: 0, y: 0 } }, { comment: 'Note', height: 2 })
  expect(listMarkups(s.doc).map(({ no, ids }) => [no, ids.length])).toEqual([
    [3, 3],
    [4, 1],
  ])
  s.undo()
  s.undo()
  expect(s.doc.entities).toEqual([])
  expect(s.doc.layers.has(MARKUP_LAYER)).toBe(false)
})

test('what reviewers wrote comes back from a file', () => {
  const comment = String.raw`\\srv\U+00B0 100%25 = ${'длинный '.repeat(30)}${'word '.repeat(100)}end`
  const s = reviewed({ comment, author: 'Ö'.repeat(40), rev: 'Rev.00' })
  addFollowUp(s, uidOf(s), { text: 'Line 1\nis 5% off \\U+0041', code: 'B', author: 'MB' })
  const [before] = listMarkups(s.doc)
  const [read] = listMarkups(parseDxf(writeDxf(s.doc)))
  expect(read).toMatchObject({ ...before, ids: expect.any(Array), bbox: expect.any(Object) })
  expect(read).toMatchObject({ comment, author: 'Ö'.repeat(30), status: 'Open', code: 'B' })
  expect(read.followUps).toMatchObject([{ rev: 'Rev.01', text: 'Line 1\nis 5% off \\U+0041' }])
  for (const line of lines(s.doc.entities[0])) {
    expect(xdataBytes({ '': [[1000, line]] }) - 6).toBeLessThanOrEqual(255)
  }
})

test('a record from elsewhere is read for what it holds', () => {
  const record = (...values: string[]) =>
    markupData({ xdata: { [MARKUP_APP]: values.map((value) => [1000, value]) } })
  expect(record('no=1', 'comment=x')).toBeNull()
  const data = record(
    'uid=U',
    'no=abc',
    'fu999999999.text=last',
    'fu2.text=b',
    'followUps=x',
    '__proto__=y',
    'checked=yes',
    'fu2.text=c%0a',
    'fu1.code=A',
  ) as MarkupData
  expect(data).toMatchObject({ uid: 'U', no: 0, checked: 'yes', origStatus: 'Open' })
  expect(data.followUps.map(({ text, status }) => [text, status])).toEqual([
    ['', 'Closed'],
    ['bc', 'Open'],
    ['last', 'Open'],
  ])
  expect(markupXData(data)[MARKUP_APP].join()).not.toContain('checked')
})

test.each<[string, (s: Session, uid: string) => unknown, status: string, code: string]>([
  ['closing sets code A', (s, uid) => setMarkupStatus(s, uid, 'Closed'), 'Closed', 'A'],
  ['code A closes', (s, uid) => setMarkupCode(s, uid, 'A'), 'Closed', 'A'],
  [
    'reopening drops code A',
    (s, uid) => [setMarkupCode(s, uid, 'A'), setMarkupStatus(s, uid, 'Open')],
    'Open',
    '',
  ],
  [
    'closing keeps code B',
    (s, uid) => [setMarkupCode(s, uid, 'B'), setMarkupStatus(s, uid, 'Closed')],
    'Closed',
    'B',
  ],
  ['an unknown status changes nothing', (s, uid) => setMarkupStatus(s, uid, 'Done'), 'Open', ''],
])('%s', (_, change, status, code) => {
  const s = reviewed({ comment: 'x' })
  change(s, uidOf(s))
  expect(listMarkups(s.doc)[0]).toMatchObject({ status, code })
})

test('the latest follow-up speaks for the markup, and without any the first round does again', () => {
  const s = reviewed({ comment: 'Check', status: 'In progress', code: 'C', rev: 'Rev.A' })
  const uid = uidOf(s)
  addFollowUp(s, uid, { text: 'Done?' })
  addFollowUp(s, uid, { text: 'Yes', code: 'A' })
  expect(texts(s)).toEqual(['1: Check\\P{\\C5;Rev.B: Done?}\\P{\\C5;Rev.C: Yes}'])
  expect(setMarkupCode(s, uid, '')).toBe(0)
  expect(listMarkups(s.doc)[0]).toMatchObject({ status: 'Closed', code: 'A' })
  expect(editFollowUp(s, uid, 2, { text: 'x' })).toBe(0)

  saveFollowUps(s, uid, { index: 0, changes: { code: 'A' }, remove: [1] })
  expect(listMarkups(s.doc)[0].followUps).toMatchObject([{ text: 'Done?', status: 'Closed' }])
  removeFollowUp(s, uid, 0)
  expect(listMarkups(s.doc)[0]).toMatchObject({ status: 'In progress', code: 'C' })
  expect(texts(s)).toEqual(['1: Check'])
})

test('a status or code chosen after the answer of another reviewer is an answer of its own', () => {
  const s = reviewed({ comment: 'Low' })
  const uid = uidOf(s)
  const by = { author: 'IJ', rev: 'Rev.01' }
  setMarkupStatus(s, uid, 'In progress', by)
  expect(texts(s)).toEqual(['1: Low'])
  addFollowUp(s, uid, { text: 'Raised', author: 'GH', rev: 'Rev.01' })
  setMarkupCode(s, uid, 'C', by)
  expect(texts(s)).toEqual(['1: Low\\P{\\C5;Rev.01: Raised}\\P{\\C5;Rev.01: Open, code C}'])
  setMarkupStatus(s, uid, 'Closed', by)
  expect(listMarkups(s.doc)[0]).toMatchObject({
    status: 'Closed',
    followUps: [
      { author: 'GH', text: 'Raised', status: 'Open', code: '' },
      { author: 'IJ', text: 'Closed', status: 'Closed', code: 'C' },
    ],
  })
})

test('a comment longer than a drawing can store is refused', () => {
  const long = 'ж'.repeat(2400)
  const s = reviewed({ comment: 'short' })
  const before = [...s.doc.entities]
  expect(() => addMarkup(s, 'circle', CIRCLE, { comment: long })).toThrow(RangeError)
  expect(() => addFollowUp(s, uidOf(s), { text: long })).toThrow(RangeError)
  expect(s.doc.entities).toEqual(before)
  expect(s.undoStack.length).toBe(1)
})

test('renumbering goes by number, then by place, and keeps what was done to a text', () => {
  const s = reviewed({ no: 5, comment: 'a' }, { no: 5, comment: 'b' }, { no: 9, comment: 'c' })
  const [above, , green] = s.doc.entities.filter((entity) => entity.type === 'MTEXT')
  s.transact('Edit', (tx) => {
    tx.replace({ ...above, text: '5: \\Labove\\l' })
    tx.replace({ ...green, text: '{\\C3;9: c9}' })
  })
  expect(renumberMarkups(s, 0)).toBe(3)
  expect(texts(s)).toEqual(['1: \\Labove\\l', '2: b', '{\\C3;3: c9}'])
  expect(renumberMarkups(s)).toBe(0)
})

test('a comment corrected in the drawing is the one that is listed, answered and kept', () => {
  const s = reviewed({ comment: 'Dor too low', no: 7 })
  const correct = (from: string, to: string) => {
    const text = s.doc.entities[2] as MTextEntity
    s.transact('Edit text', (tx) => tx.replace({ ...text, text: text.text.replace(from, to) }))
  }
  correct('Dor', '{\\fArial|b1;Door}')
  addFollowUp(s, uidOf(s), { text: 'Raised', rev: 'Rev.01' })
  expect(texts(s)).toEqual(['7: Door too low\\P{\\C5;Rev.01: Raised}'])
  correct('7: Door', 'Gate')
  expect(listMarkups(s.doc)[0].comment).toBe('Gate too low')
  renumberMarkups(s)
  expect(texts(s)).toEqual(['1: Gate too low\\P{\\C5;Rev.01: Raised}'])
})

test('a reply written below a comment keeps its line, unless it would be taken for an answer', () => {
  const s = reviewed({ comment: 'Title block missing' })
  const reply = (said: string) => {
    const text = s.doc.entities[2] as MTextEntity
    const [first] = text.text.split('\\P')
    s.transact('Edit text', (tx) => tx.replace({ ...text, text: `${first}\\P${said}` }))
  }
  reply('Added')
  addFollowUp(s, uidOf(s), { text: 'Seen', rev: 'Rev.01' })
  renumberMarkups(s, 4)
  addFollowUp(s, uidOf(s), { text: 'Thanks', rev: 'Rev.02' })
  expect(texts(s)).toEqual([
    '4: Title block missing\\PAdded\\P{\\C5;Rev.01: Seen}\\P{\\C5;Rev.02: Thanks}',
  ])
  expect(listMarkups(s.doc)[0].comment).toBe('Title block missing Added')

  for (let n = 0; n < 3; n++) s.undo()
  reply('Rev.01: Added')
  addFollowUp(s, uidOf(s), { text: 'Seen', rev: 'Rev.01' })
  expect(texts(s)).toEqual(['1: Title block missing Rev.01: Added\\P{\\C5;Rev.01: Seen}'])
})

test('what is written under or into earlier answers in the drawing is listed, and kept by the next one', () => {
  const s = reviewed({ comment: 'Low' })
  addFollowUp(s, uidOf(s), { text: 'Raise it', rev: 'Rev.01' })
  addFollowUp(s, uidOf(s), { text: 'Still low', rev: 'Rev.02' })
  const text = s.doc.entities[2] as MTextEntity
  const edited = text.text.replace('Raise it', 'Raise it: how far?').concat('\\PDone, see A03')
  s.transact('Edit text', (tx) => tx.replace({ ...text, text: edited }))
  const said = () => listMarkups(s.doc)[0].followUps.map((answer) => answer.text)
  expect(said()).toEqual(['Raise it: how far?', 'Still low\nDone, see A03'])
  addFollowUp(s, uidOf(s), { text: 'Agreed', rev: 'Rev.03' })
  expect(said()).toEqual(['Raise it: how far?', 'Still low\nDone, see A03', 'Agreed'])
  expect(texts(s)[0]).toContain('Done, see A03}\\P{\\C5;Rev.03: Agreed}')
})

test('an answer whose line was erased in the drawing does not take the words of the next one', () => {
  const s = reviewed({ comment: 'Low' })
  addFollowUp(s, uidOf(s), { text: 'Raised', author: 'GH', rev: 'Rev.01' })
  addFollowUp(s, uidOf(s), { text: 'Still low', author: 'IJ', rev: 'Rev.01' })
  const text = s.doc.entities[2] as MTextEntity
  const erased = text.text.replace('\\P{\\C5;Rev.01: Raised}', '')
  s.transact('Edit text', (tx) => tx.replace({ ...text, text: erased }))
  const answers = listMarkups(s.doc)[0].followUps.map((answer) => [answer.author, answer.text])
  expect(answers).toEqual([
    ['GH', 'Raised'],
    ['IJ', 'Still low'],
  ])
})

test('a round that is replaced throughout the drawing has its new name in the answers, too', () => {
  const s = reviewed({ comment: 'Wall: Raised' })
  addFollowUp(s, uidOf(s), { text: 'Raised in Rev.01\nas asked by 20', rev: 'Rev.01' })
  addFollowUp(s, uidOf(s), { text: 'Raised in Rev.02\nas asked by 20', rev: 'Rev.02' })
  // As an editor writes the lines of a coloured text.
  setText(s, s.doc.entities[2].id, { text: texts(s)[0].replaceAll('\\Pas', '}\\P{\\C5;as') })
  replaceInDocument(s, 'Rev.01', 'Rev.02')
  addFollowUp(s, uidOf(s), { text: 'Agreed', rev: 'Rev.03' })
  const raised = { rev: 'Rev.02', text: 'Raised in Rev.02\nas asked by 20' }
  const followUps = [raised, raised, { rev: 'Rev.03', text: 'Agreed' }]
  expect(listMarkups(s.doc)).toMatchObject([{ comment: 'Wall: Raised', followUps }])
  const answer = '\\P{\\C5;Rev.02: Raised in Rev.02\\Pas asked by 20}'
  expect(texts(s)).toEqual([`1: Wall: Raised${answer}${answer}\\P{\\C5;Rev.03: Agreed}`])
})

test.each(['Part: A', String.raw`A\B {2}`, ''])(
  'answers stay single in a round renamed "%s"',
  (rev) => {
    const s = reviewed({ comment: 'Low' })
    const said = ['Raise it: now\nby 20', 'Still low']
    for (const text of said) addFollowUp(s, uidOf(s), { text, rev: 'Rev.01' })
    replaceInDocument(s, 'Rev.01', rev)
    addFollowUp(s, uidOf(s), { text: 'Agreed', rev: 'Rev.02' })
    const followUps = [...said.map((text) => ({ rev, text })), { rev: 'Rev.02', text: 'Agreed' }]
    expect(listMarkups(s.doc)).toMatchObject([{ comment: 'Low', followUps }])
  },
)

test('a markup whose text is emptied is left with its number and the answers, and no comment', () => {
  const s = reviewed({ comment: 'Low' })
  addFollowUp(s, uidOf(s), { text: 'Raised', rev: 'Rev.01' })
  setText(s, s.doc.entities[2].id, { text: '' })
  expect(texts(s)).toEqual(['1'])
  expect(listMarkups(s.doc)).toMatchObject([{ comment: '', followUps: [{ text: 'Raised' }] }])
})

test('a copy is a markup of its own, wherever it goes', () => {
  const s = reviewed({ comment: 'a' }, { comment: 'b' })
  const [{ ids }] = listMarkups(s.doc)
  moveEntities(s, ids, 50, 0, { copy: true })
  const fragment = buildFragment(s.doc, ids)
  pasteFragment(s, fragment, { at: { x: 0, y: 90 } })
  expect(listMarkups(s.doc).map(({ no, ids }) => [no, ids.length])).toEqual([
    [1, 3],
    [2, 3],
    [3, 3],
    [4, 3],
  ])
  expect(texts(s)).toEqual(['1: a', '2: b', '3: a', '4: a'])
  deleteMarkup(s, uidOf(s, 2))
  expect(texts(s)).toEqual(['1: a', '2: b', '4: a'])

  const { entities } = pasteFragment(s, fragment, { asBlock: true })
  explodeEntities(s, [entities[0].id])
  expect(texts(s).at(-1)).toBe('5: a')
  s.undo()
  s.undo()

  const elsewhere = reviewed({ comment: 'c' })
  pasteFragment(elsewhere, fragment)
  expect(uidOf(elsewhere, 1)).toBe(uidOf(s))
  expect(texts(elsewhere)).toEqual(['1: c', '2: a'])

  const layout = { name: 'A1', entities: s.doc.entities.map((e) => ({ ...e })) }
  const doc = { ...newDocument(), layouts: [layout] } as unknown as Document
  const copied = copyLayout(new Session(doc), 'A1')
  expect(copied.entities.map((e) => markupData(e)?.no)).toEqual(
    layout.entities.map((e) => markupData(e)?.no),
  )
  expect(markupData(copied.entities[0])?.uid).not.toBe(uidOf(s))
})

test('the lists tell where each markup stands', () => {
  const s = reviewed({ comment: '=1+1', author: 'AB', rev: 'Rev.00' }, { comment: 'b' })
  addFollowUp(s, uidOf(s), { text: 'One', author: 'CD' })
  addFollowUp(s, uidOf(s), { text: 'Two', code: 'A', author: 'CD' })
  const markups = listMarkups(s.doc)
  expect(markupsCsv(markups).split('\r\n').slice(1, 3)).toEqual([
    `1,Rev.00,'=1+1,AB,2026-01-02,Closed,"Rev.01: One\nRev.02: Two"`,
    '2,,b,unknown,2026-01-02,Open,',
  ])
  const sheet = markupsCrsSheet([{ name: 'Model', markups }], { drawing: 'a.dxf' })
  expect(sheet.rows?.[3]).toEqual([expect.anything(), 'Rev.02'])
  expect(sheet.validations?.map(({ sqref }) => sqref)).toEqual(['G7:G8', 'H7:H8'])
  expect(sheet.rows?.[6]).toMatchObject([
    { v: 1 },
    { v: 'Rev.00' },
    { v: 'Model' },
    { v: { runs: [{ text: '=1+1' }, { text: '\nRev.01: One' }, { color: '0070C0' }] } },
    { v: 'AB' },
    {},
    { v: 'Closed', style: { fill: '00B050' } },
    { v: 'A' },
  ])
})
