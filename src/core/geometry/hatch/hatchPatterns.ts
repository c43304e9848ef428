/**
 * Hatch patterns by name: a few built in, and those loaded from .pat files, which come first. A pattern
 * is a set of line families, turned into the lines a HATCH stores by its scale and angle.
 */
import { nameKey } from '../../model/names.ts'
import type { Document, Entity, PatternLine, Point } from '../../model/types.ts'
import { DEG } from '../matrix.ts'
import type { LoadedPattern, PatternFamily } from './patFile.ts'

export const PATTERN_NAMES: readonly string[] = [
  'SOLID',
  'LINE',
  'ANSI31',
  'ANSI32',
  'ANSI37',
  'NET',
  'DASH',
]

function family(angle: number, spacing: number, x = 0, dashes: number[] = []): PatternFamily {
  return { angle, base: [x, 0], delta: [0, spacing], dashes }
}

const BUILT_IN = new Map<string, PatternFamily[]>([
  ['LINE', [family(0, 3.175)]],
  ['ANSI31', [family(45, 3.175)]],
  ['ANSI32', [family(45, 9.525), family(45, 9.525, 4.49)]],
  ['ANSI37', [family(45, 3.175), family(135, 3.175)]],
  ['NET', [family(0, 3.175), family(90, 3.175)]],
  ['DASH', [family(0, 3.175, 0, [3.175, -1.5875])]],
])

const loaded = new Map<string, LoadedPattern>()

/** Replaces all loaded patterns. Hatches keep the lines they were built with. */
export function setLoadedPatterns(patterns?: readonly LoadedPattern[] | null): void {
  loaded.clear()
  for (const pattern of patterns ?? []) {
    if (pattern?.name && pattern.lines?.length) loaded.set(nameKey(pattern.name), pattern)
  }
}

export function loadedPatterns(): LoadedPattern[] {
  return [...loaded.values()]
}

export function isLoadedPattern(name: string | null | undefined): boolean {
  return loaded.has(nameKey(String(name ?? '')))
}

function definitionOf(name: string | null | undefined): PatternFamily[] | undefined {
  const upper = nameKey(String(name ?? ''))
  return loaded.get(upper)?.lines ?? BUILT_IN.get(upper)
}

export function hasPattern(name: string | null | undefined): boolean {
  return !!definitionOf(name)
}

/** The lines of the pattern with this name, null when there is none. */
export function patternLines(
  name: string | null | undefined,
  scale = 1,
  angle = 0,
): PatternLine[] | null {
  const definition = definitionOf(name)
  return definition ? linesOfDef(definition, scale, angle) : null
}

function linesOfDef(definition: readonly PatternFamily[], scale = 1, angle = 0): PatternLine[] {
  return definition.map((line) => ({
    angle: line.angle + angle,
    base: turned(line.base, scale, angle),
    offset: turned(line.delta, scale, line.angle + angle),
    dashes: line.dashes.map((dash) => dash * scale),
  }))
}

function turned([x, y]: readonly [number, number], scale: number, degrees: number): Point {
  const c = Math.cos(degrees * DEG) * scale
  const s = Math.sin(degrees * DEG) * scale
  return { x: x * c - y * s, y: x * s + y * c }
}

/** The patterns a drawing names and nothing defines; such hatches are drawn as ANSI31. */
export function unknownPatterns(doc: Document): string[] {
  const unknown = new Set<string>()
  const look = (entities: readonly (Entity | undefined)[]): void => {
    for (const entity of entities) {
      if (entity?.type !== 'HATCH' || entity.solid || entity.pattern === 'SOLID') continue
      if (!entity.patLines?.length && !hasPattern(entity.pattern)) unknown.add(entity.pattern)
    }
  }
  look(doc.entities)
  for (const block of doc.blocks.values()) look(block.entities)
  return [...unknown]
}
