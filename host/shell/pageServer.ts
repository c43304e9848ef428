/**
 * Serves the window's page on this machine only, and carries large content between page and host.
 *
 * Any program or web page can reach a local port, so every request must show the secret cookie that
 * was given to the window's browser, name our host, and come from our own page. All others get the
 * same 404. Only the empty page that the window starts with comes before the secret, and never after it.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingHttpHeaders, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { MAX_FILE_BYTES } from '../api/checks.ts'
import { NOT_FOUND } from './appFiles.ts'
import type { PageRequest, PageResponse } from './shell.ts'

const HOST = 'quillmere.localhost'
const COOKIE = 'quillmere'
/** Content on its way between page and host, each piece fetched once by its random name. */
const PARCELS = '/_parcel/'
const PARCEL_LIFE_MS = 60_000
/** A parcel under this address is a PDF, and the only thing that the page may hold in a frame. */
const PRINTS = '/_print/'

/** The page runs its own scripts and reaches its own server; it embeds, sends and loads nothing else. */
const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "worker-src 'self'",
  "style-src 'self'",
  "img-src 'self' blob: data:",
  "font-src 'self'",
  "connect-src 'self'",
  "frame-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

const START_HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'content-security-policy':
    "default-src 'none'; script-src 'unsafe-inline'; frame-ancestors 'none'",
}

export interface PageServer {
  readonly origin: string
  readonly cookie: { name: string; value: string; domain: string }
  readonly parcels: Parcels
  /** The address at which the page gets a PDF to print, once. */
  addPrint(pdf: Uint8Array): string
  close(): void
}

export async function startPageServer(
  serve: (request: PageRequest) => Promise<PageResponse>,
  startPage: string,
): Promise<PageServer> {
  const secret = randomBytes(32).toString('base64url')
  const parcels = new Parcels()
  let host = HOST
  let hasStarted = false

  const answer = async (request: IncomingMessage): Promise<PageResponse> => {
    if (!isFromOurPage(request.method, request.headers, host)) return NOT_FOUND
    if (!hasStarted && request.method === 'GET' && request.url === '/')
      return { status: 200, headers: START_HEADERS, body: startPage }
    if (!showsSecret(request.headers, secret)) return NOT_FOUND
    hasStarted = true
    const method = request.method ?? 'GET'
    const path = (request.url ?? '/').replace(/[?#].*$/s, '')
    if (method === 'GET' && path.startsWith(PRINTS)) {
      const pdf = parcels.take(path.slice(PRINTS.length))
      const headers = {
        'content-type': 'application/pdf',
        'cache-control': 'no-store',
        'content-security-policy': "frame-ancestors 'self'",
      }
      return pdf ? { status: 200, headers, body: pdf } : NOT_FOUND
    }
    if (!path.startsWith(PARCELS)) return serve({ method, path })
    if (method === 'POST') {
      const content = await receive(request)
      return content ? { status: 200, headers: {}, body: parcels.put(content) } : NOT_FOUND
    }
    const body = method === 'GET' ? parcels.take(path.slice(PARCELS.length)) : null
    const headers = { 'content-type': 'application/octet-stream', 'cache-control': 'no-store' }
    return body ? { status: 200, headers, body } : NOT_FOUND
  }

  const server = createServer(async (request, response) => {
    const { status, headers, body } = await answer(request).catch(() => NOT_FOUND)
    response.writeHead(status, {
      'content-security-policy': POLICY,
      'referrer-policy': 'no-referrer',
      'content-length': typeof body === 'string' ? Buffer.byteLength(body) : body.length,
      ...headers,
    })
    response.end(body)
  })
  server.requestTimeout = 0
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  host = `${HOST}:${(server.address() as AddressInfo).port}`

  return {
    origin: `http://${host}`,
    cookie: { name: COOKIE, value: secret, domain: HOST },
    parcels,
    addPrint: (pdf) => PRINTS + parcels.put(pdf),
    close() {
      server.close()
      server.closeAllConnections()
      parcels.clear()
    },
  }
}

function isFromOurPage(
  method: string | undefined,
  headers: IncomingHttpHeaders,
  host: string,
): boolean {
  if (headers.host !== host) return false
  const site = headers['sec-fetch-site']
  if (site && site !== 'same-origin' && site !== 'none') return false
  if (method !== 'GET' && headers.origin !== `http://${host}`) return false
  return !headers.origin || headers.origin === `http://${host}`
}

function showsSecret(headers: IncomingHttpHeaders, secret: string): boolean {
  return (headers.cookie ?? '').split(/;\s*/).some((pair) => {
    const shown = Buffer.from(pair)
    const wanted = Buffer.from(`${COOKIE}=${secret}`)
    return shown.length === wanted.length && timingSafeEqual(shown, wanted)
  })
}

/** The body of a request in one piece; null when it is larger than any content we take. */
async function receive(request: IncomingMessage): Promise<Uint8Array | null> {
  const length = Number(request.headers['content-length'])
  if (!(length >= 0 && length <= MAX_FILE_BYTES)) return null
  const content = Buffer.allocUnsafeSlow(length)
  let received = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    chunk.copy(content, received)
    received += chunk.length
  }
  return received === length ? content : null
}

/** Content waiting to be fetched. What nobody fetches is dropped after a while. */
class Parcels {
  private readonly waiting = new Map<string, { content: Uint8Array; timer: NodeJS.Timeout }>()

  put(content: Uint8Array): string {
    const name = randomBytes(16).toString('hex')
    const timer = setTimeout(() => this.waiting.delete(name), PARCEL_LIFE_MS)
    timer.unref()
    this.waiting.set(name, { content, timer })
    return name
  }

  take(name: string): Uint8Array | null {
    const found = this.waiting.get(name)
    if (!found) return null
    clearTimeout(found.timer)
    this.waiting.delete(name)
    return found.content
  }

  clear(): void {
    for (const name of [...this.waiting.keys()]) this.take(name)
  }
}
