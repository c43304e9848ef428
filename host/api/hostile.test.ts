/*
 * Sends a real host the wrong arguments for each operation that takes any, and checks the exact
 * error or the empty answer it gives. The tables are built while the module loads, from a folder
 * that holds one opened drawing, one symbol folder and a private file nobody chose. One loop then
 * runs all the cases, and another test compares the table with the operations the host registered.
 * The host and its files are shared and the order counts: consent is given only after the table
 * has run, and the last test checks that everything before it left files, dialogs and shell
 * untouched.
 */
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Host, startHost } from '../main.ts'
import { FakeShell } from '../shell/fakeShell.ts'
import { MAX_FILE_BYTES, OversizedBytes } from './checks.ts'

const SECRET = '0\nSECTION\nnobody chose this'
/**
 * Made here and not in beforeAll, because the tables below put these paths into their cases while
 * the module is still loading.
 */
const root = await mkdtemp(join(tmpdir(), 'hostile-'))
const [project, library] = [join(root, 'project'), join(root, 'library')]
const [plan, secret] = [join(project, 'plan.dxf'), join(root, 'private/secret.dxf')]
/** Only administrators can make them on Windows. */
const hasLinks = process.platform !== 'win32'
/**
 * The letters matter: the case with toUpperCase() needs an id that changes by it.
 */
const folderId = '0123456789abcdef'
const shell = new FakeShell()
let host: Host

/** The user has opened one drawing and added one symbol folder; both hold links that lead outside. */
beforeAll(async () => {
  for (const folder of [project, library, join(root, 'private'), join(root, 'data')])
    await mkdir(folder)
  await writeFile(plan, 'plan')
  await writeFile(secret, SECRET)
  await writeFile(join(root, 'private/secret.png'), SECRET)
  // Both folders get a link to the private folder and one straight to the private file, so that a
  // path can look as if it stayed inside and still lead out.
  for (const folder of hasLinks ? [project, library] : []) {
    await symlink(join(root, 'private'), join(folder, 'link'))
    await symlink(secret, join(folder, 'link.dxf'))
  }
  const folders = [{ id: folderId, path: library, name: 'library' }]
  // Both lists are written before the host starts, as if left by an earlier run. The recent files
  // list isn't empty, so recentOpen has to refuse by comparing and not for want of entries.
  await writeFile(join(root, 'data/symbol-folders.json'), JSON.stringify(folders))
  await writeFile(join(root, 'data/recent.json'), JSON.stringify([plan]))
  // The drawing is handed over on the command line, which makes it the one path the window may
  // name. Cases that test a later argument rely on that.
  const started = await startHost({
    shell,
    argv: ['quillmere', plan],
    cwd: root,
    appFolder: 'app',
    version: '1',
    userData: join(root, 'data'),
    documents: root,
  })
  if (!started) throw new Error('not started')
  host = started
})
afterAll(async () => {
  await host.end()
  await rm(root, { recursive: true, force: true })
})

/**
 * A plain string is the message of the expected error. An object with `is` holds a value that the
 * call must return without failing.
 */
type Case = [args: unknown[], answer: string | { is: unknown }]

/**
 * Used wherever a string is expected. The empty string is missing because some operations answer
 * it differently, so cases add it themselves.
 */
const notText = [undefined, null, 5, {}, [], new Uint8Array(3)]
/**
 * Longer than the 4096 characters allowed for a path, so it is refused before anyone looks whether
 * it was granted.
 */
const long = 'x'.repeat(5000)
const tooLarge = new OversizedBytes()
/**
 * Valid as a byte array, so that in most cases the other argument must be the reason for the
 * refusal. For print it is the content that is wrong.
 */
const png = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const is = (value: unknown) => ({ is: value })
const notChosen = 'path was not opened or chosen in this session'

/** Calls with a path of the user's as their first argument, which must be one he opened. */
const paths = (...rest: unknown[]): Case[] => [
  ...[...notText, '', long, `${plan}\0.dxf`].map((path): Case => [[path, ...rest], 'invalid path']),
  ...[secret, 'plan.dxf', `${project}/../private/secret.dxf`, `${project}/link.dxf`, '/'].map(
    (path): Case => [[path, ...rest], notChosen],
  ),
]

/**
 * First the drawing is wrong, then the reference with a drawing that is open. The last case is a
 * well-formed path to a file outside, which gets an empty answer and no error.
 */
const references = (kind: string, nothing: unknown = null): Case[] => [
  ...paths('a.dxf'),
  ...[...notText, '', long, 'a\0.dxf'].map((path): Case => [[plan, path], `invalid ${kind} path`]),
  [[plan, '/etc/passwd'], is(nothing)],
]

/**
 * The checks are passed one after the other: the form of the id, then whether it is known, then
 * the form of the path. The 16 letters f have the right form but belong to no folder. 'link.dxf'
 * is a valid name and fails only because it is a link, whereas './link.dxf' already fails by its
 * spelling.
 */
const symbolFiles = (...rest: unknown[]): Case[] => [
  ...[...notText, '', '../data', folderId.toUpperCase()].map(
    (id): Case => [[id, 'a.dxf', ...rest], 'invalid symbol folder id'],
  ),
  [['f'.repeat(16), 'a.dxf', ...rest], 'unknown symbol folder'],
  ...[
    ...notText,
    '',
    '../private/secret.dxf',
    '..\\private\\secret.dxf',
    secret,
    'C:secret.dxf',
    './link.dxf',
    'a//b.dxf',
    'a\0.dxf',
    'secret.txt',
    `${long}.dxf`,
    ...(hasLinks ? ['link/secret.dxf'] : []),
  ].map((rel): Case => [[folderId, rel, ...rest], 'invalid symbol path']),
  ...(hasLinks ? [[[folderId, 'link.dxf', ...rest], 'not a file'] as Case] : []),
]

/**
 * 'Tab-1' differs from a valid id only by its capital: 'tab-1' gets past this check in the cases
 * of autosaveWrite.
 */
const ids: Case[] = [...notText, '', '../settings', 'Tab-1', 'a'.repeat(65)].map((id) => [
  [id, png, {}],
  'invalid autosave id',
])

/**
 * No string is among these, because dwgOpen shares them and takes a string for a path. It gets its
 * strings from paths() instead.
 */
const dwgData: Case[] = [
  ...[undefined, null, 5, {}, []].map((dwg): Case => [[dwg], 'DWG data must be a byte array']),
  [[tooLarge], 'DWG data too large'],
]
/**
 * Messages are compared whole, so the order counts as well: dxfToDwg lists the versions of the one
 * converter first and then those of the other.
 */
const versions = 'acad2018, acad2013, acad2010, acad2007, acad2004, acad2000, r2000, r14'

/** Every operation that takes anything, with what the host must say to it. */
const hostile: Record<string, Case[]> = {
  setTitle: notText.map((title) => [[title], 'title must be a string']),
  showItem: paths(),
  readFile: paths(),
  fileVersion: [...paths(), [[plan, { realPath: plan }], 'invalid file version']],
  writeFile: [
    ...paths(png),
    [[plan, 'text'], 'bytes must be a byte array'],
    [[plan, tooLarge], 'bytes too large'],
    [[plan, new Uint8Array(MAX_FILE_BYTES + 1)], 'bytes too large'],
    [[plan, png, { realPath: plan }], 'invalid file version'],
  ],
  openFiles: [
    [['text'], 'options must be an object'],
    [[{ filters: {} }], 'filters must be an array'],
    [[{ filters: [null] }], 'invalid filter'],
    [[{ filters: [{ name: 'a', extensions: ['*.dxf; rm'] }] }], 'invalid filter extension'],
  ],
  saveFile: [
    [[[]], 'options must be an object'],
    [[{ bytes: tooLarge }], 'bytes too large'],
    [[{ bytes: png, defaultPath: long }], 'invalid defaultPath'],
  ],
  saveTarget: [
    [[[]], 'options must be an object'],
    [[{ defaultPath: long }], 'invalid defaultPath'],
    [[{ protect: secret }], notChosen],
  ],
  openDropped: [...notText, 'plan.dxf', '/etc/passwd', project].map((path) => [[path], is(null)]),
  openExternal: [
    ...notText.map((address): Case => [[address], 'Invalid URL']),
    [['file:///etc/passwd'], 'link not allowed'],
  ],
  print: [
    [['%PDF-'], 'PDF data must be a byte array'],
    [[tooLarge], 'PDF data too large'],
    [[png], 'not a PDF document'],
  ],
  clipboardWriteDxf: [...notText, 'text', `0\nSECTION\n${'x'.repeat(64 << 20)}`].map((text) => [
    [text],
    is(false),
  ]),
  xrefRead: references('xref'),
  xrefVersion: references('xref'),
  imageRead: references('image'),
  refFile: references('xref'),
  refsDecide: [
    ...paths(true, []),
    [[plan, 'yes', []], 'load must be a boolean'],
    [[plan, true, secret], 'paths must be an array'],
    [[plan, true, Array(1001).fill(secret)], 'paths must be an array'],
  ],
  settingsGet: [...notText, '', 'a b', 'a'.repeat(65), '__proto__', 'constructor'].map((key) => [
    [key],
    'invalid settings key',
  ]),
  settingsSet: [
    [['__proto__', {}], 'invalid settings key'],
    [['dwg.odaPath', secret], 'the setting dwg.odaPath is changed only in Edit > Preferences'],
    [['a', 'x'.repeat(65_535)], 'settings value too large'],
  ],
  sessionUpdate: [...notText, { files: 'a' }].map((report) => [
    [report],
    'sessionUpdate: { files: [path], active } expected',
  ]),
  recentOpen: [...notText, secret, `${project}/../private/secret.dxf`].map((path) => [
    [path],
    'recentOpen: not in the recent files list',
  ]),
  autosaveWrite: [
    ...ids,
    [['tab-1', 'text', {}], 'DXF data must be a byte array'],
    [['tab-1', tooLarge, {}], 'DXF data too large'],
    [['tab-1', png, 'text'], 'options must be an object'],
  ],
  autosaveRead: ids,
  autosaveDiscard: ids,
  symbolsRemoveFolder: [[['..'], 'invalid symbol folder id']],
  symbolsList: [[['..'], 'invalid symbol folder id']],
  symbolsRead: symbolFiles(),
  symbolsThumbGet: symbolFiles(),
  symbolsThumbPut: [
    ...symbolFiles(png),
    [[folderId, 'a.dxf', 'text'], 'thumbnail must be a byte array'],
    [[folderId, 'a.dxf', new Uint8Array(256 * 1024 + 1)], 'thumbnail too large'],
    [[folderId, 'a.dxf', new Uint8Array(8)], 'thumbnail is not a PNG'],
  ],
  dwgToDxf: dwgData,
  dwgOpen: [...dwgData, ...paths().filter(([[path]]) => typeof path === 'string')],
  dwgCancel: [...notText, 'unknown'].map((job) => [[job], is(undefined)]),
  dwgRelease: [...notText, secret, `http://elsewhere/_open/${'a'.repeat(48)}`].map((address) => [
    [address],
    is(undefined),
  ]),
  dwgSetConfig: [
    [[{ mode: 'shell' }], 'mode must be one of auto, oda, libredwg'],
    ...[...notText, '/tmp/ODAFileConverter'].map(
      (odaPath): Case => [
        [{ mode: 'oda', odaPath }],
        'the ODA path can only be chosen with Browse…',
      ],
    ),
  ],
  dxfToDwg: [
    [[png, 'r2000 -o /etc/passwd'], `version must be one of ${versions}`],
    [['text'], 'DXF data must be a byte array'],
    [[tooLarge, 'acad2018'], 'DXF data too large'],
  ],
}

/**
 * Nothing wrong can be passed to these. They are listed so that the next test can account for each
 * operation.
 */
const withoutArguments = [
  'version',
  'getLaunchFiles',
  'closeWindow',
  'clipboardReadDxf',
  'sessionInfo',
  'sessionRestore',
  'sessionDismiss',
  'recentList',
  'recentClear',
  'autosaveList',
  'symbolsAddFolder',
  'symbolsFolders',
  'dwgAvailable',
  'dwgConfig',
  'dwgBrowseOda',
  'dwgCacheInfo',
  'dwgCacheClear',
  'openOdaDownload',
]

// Fails as soon as the host offers an operation that is in neither list, so a new one can't be
// added without deciding what it must refuse.
test('every operation is in this table', () => {
  const known = [...Object.keys(hostile), ...withoutArguments]
  expect(known.sort()).toEqual(shell.options?.operations.toSorted())
})

test.each(Object.entries(hostile))(
  '%s refuses what the user did not choose',
  async (name, cases) => {
    // The cases of an operation run one after the other on the same host, so none may leave
    // something behind that changes the answer to the next.
    for (const [args, expected] of cases) {
      // An error is turned into its message, so that refusals and returned values can be compared
      // in the same way.
      const answer = await shell.request(name, ...args).catch((error: Error) => error.message)
      // Some arguments are many megabytes long. Cut short, they still tell in a failure which case
      // it was.
      const shown = inspect(args, { maxArrayLength: 4, maxStringLength: 80 })
      expect(answer, `${name} ${shown}`).toEqual(
        typeof expected === 'string' ? expected : expected.is,
      )
    }
  },
)

test.skipIf(!hasLinks)(
  'a link in the drawing folder needs the same consent as the file behind it',
  async () => {
    // All three spellings lead to the same private file. The answer has to name that file and not
    // the link, so that the user is asked about what would really be read.
    const refused = { refused: [secret], declined: false }
    for (const reference of ['link.dxf', 'link/secret.dxf', '..\\private\\secret.dxf'])
      expect(await shell.request('xrefRead', plan, reference)).toEqual(refused)
    // The consent names the file behind the link, and that must be enough for the link too. The
    // answer still carries the name that the drawing uses.
    expect(await shell.request('refsDecide', plan, true, [secret])).toBe(true)
    expect(await shell.request('xrefRead', plan, 'link.dxf')).toMatchObject({ name: 'link.dxf' })
  },
)

// The page may state any original path with a copy it stores. Reading the copy back must not make
// that path a home for references, which grants.homePath would accept: it has to be neither
// granted nor recovered.
test('a copy of a drawing that nobody opened gives no way to its folder', async () => {
  await shell.request('autosaveWrite', 'tab-9', png, { originalPath: secret })
  await shell.request('autosaveRead', 'tab-9')
  await expect(shell.request('xrefRead', secret, 'secret.dxf')).rejects.toThrow(notChosen)
})

// Has to stay last, since it speaks for all the tests above. It also proves that the wrong options
// for openFiles, saveFile and saveTarget were refused before a dialog came up.
test('nothing of this changed a file', async () => {
  expect(await readFile(secret, 'utf8')).toBe(SECRET)
  expect(await readFile(plan, 'utf8')).toBe('plan')
  expect(shell.dialogs.shown).toEqual([])
  expect(shell.done).toEqual([])
})
