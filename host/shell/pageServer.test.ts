/*
 * Starts the real server on a temporary folder and talks to it over HTTP, to see that whatever
 * breaks its rules on host, cookie, origin, method or path gets the same plain 404. The tests
 * share one server and one map of hand-offs, so their order counts. The start page is there only
 * until a first request shows the cookie, which is why the test for it comes first.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createAppFileServer } from './appFiles.ts'
import { type PageServer, startPageServer } from './pageServer.ts'

let folder: string
let server: PageServer
const handOffs = new Map([['token', new TextEncoder().encode('converted')]])

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'page-'))
  await mkdir(join(folder, 'renderer'))
  // This name begins like that of the served folder. A comparison by prefix without the separator
  // at the end of `servedDirs` would take it for a part of that folder.
  await mkdir(join(folder, 'renderer-private'))
  await writeFile(join(folder, 'renderer/index.html'), 'page')
  await writeFile(join(folder, 'renderer-private/secret.txt'), 'secret')
  await writeFile(join(folder, 'secret.txt'), 'secret')
  server = await startPageServer(
    createAppFileServer({
      root: folder,
      servedDirs: [join(folder, 'renderer') + sep],
      openPrefix: '/_open/',
      // Reading removes the entry, so a second request for the same token finds nothing.
      take(token) {
        const content = handOffs.get(token)
        handOffs.delete(token)
        return content
      },
    }),
    'start page',
  )
})
afterAll(async () => {
  server.close()
  await rm(folder, { recursive: true })
})

/** Asks as any program of this machine could: with whatever headers it likes. */
function ask(path: string, headers: Record<string, string> = {}, method = 'GET') {
  const { origin, cookie } = server
  // `host` includes the port, and so does the value that the server compares with the Host header.
  const { port, host } = new URL(origin)
  const ours = { host, cookie: `${cookie.name}=${cookie.value}` }
  return new Promise<{ status?: number; body: string }>((resolve, reject) => {
    // Connects by number and names the host in a header, so no name has to be looked up. The
    // test's own headers come last and replace ours: `cookie: ''` sends no secret.
    const options = { host: '127.0.0.1', port, path, method, headers: { ...ours, ...headers } }
    request(options, (response) => {
      let body = ''
      response.on('data', (part) => {
        body += part
      })
      response.on('end', () => resolve({ status: response.statusCode, body }))
    })
      .on('error', reject)
      .end()
  })
}

const notFound = { status: 404, body: 'Not found' }

test('the window gets its page, and before it the one it starts with, which needs no secret', async () => {
  const start = () => ask('/', { cookie: '' })
  // Comes before the start page has been used up, so it is the foreign host alone that leads to
  // the 404.
  expect(await ask('/', { cookie: '', host: 'attacker.example' })).toEqual(notFound)
  expect(await start()).toEqual({ status: 200, body: 'start page' })
  // The first request with the cookie, which ends the start page for good. The query is cut off
  // before the file is looked up.
  expect(await ask('/renderer/index.html?x=1')).toEqual({ status: 200, body: 'page' })
  expect(await start()).toEqual(notFound)
})

test.each<[string, Record<string, string>]>([
  ['without the secret', { cookie: '' }],
  ['with another secret', { cookie: `quillmere=${'A'.repeat(43)}` }],
  ['with the address of the machine as host', { host: '127.0.0.1' }],
  ['with a foreign host that leads here', { host: 'attacker.example' }],
  ['from a page of another origin', { origin: 'http://attacker.example' }],
  ['from a page of the same site on another port', { 'sec-fetch-site': 'same-site' }],
])('a request %s finds nothing', async (_, headers) => {
  expect(await ask('/renderer/index.html', headers)).toEqual(notFound)
})

test('content is taken only from our own page', async () => {
  // Cookie and host are right here, and only the Origin header is missing. The empty body isn't
  // what is refused: the same request with an origin gets 200.
  expect(await ask('/_parcel/', { 'content-length': '0' }, 'POST')).toEqual(notFound)
  const sent = await ask('/_parcel/', { 'content-length': '0', origin: server.origin }, 'POST')
  expect(sent.status).toBe(200)
})

// Node sends these paths as they are written. `fetch` or the URL class would resolve the dots
// first, and the server would never see them.
test.each([
  '/secret.txt',
  '/renderer/../secret.txt',
  '/renderer/%2e%2e/secret.txt',
  '/renderer/..%2fsecret.txt',
  '/renderer/../renderer-private/secret.txt',
  '/renderer-private/secret.txt',
  '/renderer',
  '/renderer/',
  '/renderer/missing.js',
  '/renderer/%ff',
  '/renderer/index.html%00',
])('%s is not served', async (path) => {
  expect(await ask(path)).toEqual(notFound)
})

test('a converted drawing is handed over once, and only to a GET', async () => {
  // The origin is right, so the method alone is refused. The POST goes first to show that it
  // doesn't use up the content, which the GET after it still receives.
  expect(await ask('/_open/token', { origin: server.origin }, 'POST')).toEqual(notFound)
  expect(await ask('/_open/token')).toEqual({ status: 200, body: 'converted' })
  expect(await ask('/_open/token')).toEqual(notFound)
})
