/** The page's files: the built window, and converted drawings that are handed over once. */
import { readFile as readFromDisk } from 'node:fs/promises'
import { extname, resolve } from 'node:path'
import type { PageRequest, PageResponse } from './shell.ts'

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.woff2': 'font/woff2',
}

export const NOT_FOUND: PageResponse = { status: 404, headers: {}, body: 'Not found' }

interface AppFiles {
  /** The folder that paths are relative to. */
  root: string
  /** The folders files may come from, absolute, each with a separator at its end. */
  servedDirs: string[]
  /** Paths that begin so name a hand-off instead of a file. */
  openPrefix: string
  /** Gives the content of a hand-off once. */
  take(token: string): Uint8Array | null | undefined
  readFile?(path: string): Promise<Uint8Array>
}

/** Answers every failure alike, so that it tells nothing about the disk. */
export function createAppFileServer(files: AppFiles) {
  const { root, servedDirs, openPrefix, take, readFile = readFromDisk } = files

  return async ({ method, path }: PageRequest): Promise<PageResponse> => {
    if (path.startsWith(openPrefix)) {
      const bytes = method === 'GET' ? take(path.slice(openPrefix.length)) : null
      if (!bytes) return NOT_FOUND
      return response(bytes, 'application/octet-stream', { 'cache-control': 'no-store' })
    }
    try {
      const file = resolve(root, `.${decodeURIComponent(path)}`)
      if (!servedDirs.some((folder) => file.startsWith(folder))) return NOT_FOUND
      const type = CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
      return response(await readFile(file), type)
    } catch {
      return NOT_FOUND
    }
  }
}

function response(body: Uint8Array, type: string, more: Record<string, string> = {}): PageResponse {
  const headers = { 'content-type': type, 'x-content-type-options': 'nosniff', ...more }
  return { status: 200, headers, body }
}
