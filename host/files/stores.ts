/** The small JSON files of the user-data folder: settings, window place, last session, recent files. */
import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { atomicWrite } from './safeSave.ts'

export type JsonStores = ReturnType<typeof createJsonStores>

export function createJsonStores(folder: string) {
  const text = (value: unknown) => JSON.stringify(value, null, 2)

  return {
    /** The record in the file; empty when it is missing, broken or no record. */
    async loadJson(name: string): Promise<Record<string, unknown>> {
      try {
        const value: unknown = JSON.parse(await readFile(join(folder, name), 'utf8'))
        return isRecord(value) ? value : {}
      } catch {
        return {}
      }
    },

    async saveJson(name: string, value: unknown): Promise<void> {
      await mkdir(folder, { recursive: true })
      await atomicWrite(join(folder, name), text(value))
    },

    /** For what must be read before anything else goes on. */
    readJsonSync(name: string): unknown {
      try {
        return JSON.parse(readFileSync(join(folder, name), 'utf8'))
      } catch {
        return undefined
      }
    },

    /** For what must be written before the process ends. A failure is reported and otherwise ignored. */
    writeJsonSync(name: string, value: unknown): void {
      const file = join(folder, name)
      const temp = `${file}.${process.pid}-${randomBytes(4).toString('hex')}.tmp`
      try {
        mkdirSync(folder, { recursive: true })
        writeFileSync(temp, text(value), { flag: 'wx' })
        renameSync(temp, file)
      } catch (error) {
        rmSync(temp, { force: true })
        console.error(`could not save ${name}: ${error instanceof Error ? error.message : error}`)
      }
    },
  }
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
