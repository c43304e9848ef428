/** What the program does with files that it takes something from, without a window. */
import { deflateSync, inflateSync } from 'node:zlib'
import { patternLines, setLoadedPatterns } from '../../src/core/geometry/hatch/hatchPatterns.ts'
import { parsePat } from '../../src/core/geometry/hatch/patFile.ts'
import { alignForImport, importMarkups } from '../../src/core/markups/importing.ts'
import {
  exportLas,
  importLayerStates,
  parseLas,
  restoreLayerState,
} from '../../src/core/model/layerStates.ts'
import { Session } from '../../src/core/model/session.ts'
import type { Document } from '../../src/core/model/types.ts'
import { adler32, HEADER, HEADER_LEN } from '../../src/core/plot/styleTables/format.ts'
import { parsePlotStyleTable } from '../../src/core/plot/styleTables/read.ts'
import { writePlotStyleTable } from '../../src/core/plot/styleTables/write.ts'
import { exportSvg } from '../../src/core/plot/svg.ts'
import { insertSymbol } from '../../src/core/symbols/insertSymbol.ts'
import { symbolsFromDoc } from '../../src/core/symbols/reading.ts'
import { attachXref } from '../../src/core/xref/records.ts'
import { house, lasFile, PATTERNS, penTable } from './material.ts'

/** Attaches a drawing, places its symbols and imports its markups; undo must leave nothing of it. */
export function takeDrawing(source: Document): void {
  const target = house()
  const session = new Session(target)
  const before = exportOf(target)
  importMarkups(session, source, { transform: alignForImport(source, target).transform })
  session.transact('Attach', (tx) => attachXref(tx, 'OTHER', 'other.dxf', source))
  for (const symbol of symbolsFrom(source)) insertSymbol(session, symbol, { x: 5, y: 5 })
  while (session.undo());
  if (exportOf(target) !== before) throw new TypeError('undo leaves something of it')
}

/** A drawing may be no symbol, and says so. */
function symbolsFrom(source: Document) {
  try {
    return symbolsFromDoc(source).slice(0, 5)
  } catch (error) {
    if (isRefusal(error)) return []
    throw error
  }
}

/** The program says itself why it doesn't take a file; anything else that is thrown is a fault. */
export const isRefusal = (error: unknown) =>
  error instanceof Error && (error.name === 'Error' || error.name === 'CodedError')

const exportOf = (doc: Document) => JSON.stringify([doc.entities, [...doc.blocks], [...doc.layers]])

interface Definitions {
  text: string
  /** The file that holds such a text; the text itself where this is missing. */
  file?(text: Uint8Array): Uint8Array
  /** Throws when the file is taken and does harm. */
  take(file: Uint8Array): unknown
}

const textOf = (file: Uint8Array) => new TextDecoder().decode(file)

/** Files with definitions, by their ending. */
export const DEFINITIONS: Readonly<Record<string, Definitions>> = {
  pat: {
    text: PATTERNS,
    take(file) {
      const { patterns } = parsePat(textOf(file))
      setLoadedPatterns(patterns)
      const doc = house()
      for (const entity of doc.entities) {
        if (entity.type !== 'HATCH' || !patterns.length) continue
        entity.pattern = patterns[0].name
        entity.patLines = patternLines(patterns[0].name) ?? undefined
      }
      exportSvg(doc)
      return patterns
    },
  },
  las: {
    text: lasFile().replace('\uFEFF', ''),
    take(file) {
      const states = parseLas(textOf(file))
      const session = new Session(house())
      importLayerStates(session, states, () => true)
      for (const { name } of states) restoreLayerState(session, name)
      const written = exportLas(states)
      if (exportLas(parseLas(written)) !== written) throw new TypeError('written in another way')
      return [states, [...session.doc.layers.values()]]
    },
  },
  ctb: {
    text: inflateSync(penTable().subarray(HEADER_LEN + 12)).toString('latin1'),
    file(text) {
      const stream = deflateSync(text)
      const file = Buffer.alloc(HEADER_LEN + 12 + stream.length)
      file.write(HEADER)
      file.writeUInt32LE(adler32(stream), 48)
      file.writeUInt32LE(text.length, 52)
      file.writeUInt32LE(stream.length, 56)
      file.set(stream, HEADER_LEN + 12)
      return file
    },
    take(file) {
      const table = parsePlotStyleTable(file)
      exportSvg(house(), { plotStyle: table, lineweights: true })
      parsePlotStyleTable(writePlotStyleTable(table))
      return table
    },
  },
}
