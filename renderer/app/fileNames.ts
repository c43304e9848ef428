/** File names and paths as the window handles them: whole texts that may come from any system. */
import type { FileFilter } from '../../src/api/contract.ts'

export const OPEN_FILTERS: FileFilter[] = [
  { name: 'Drawings (DWG, DXF)', extensions: ['dwg', 'dxf'] },
  { name: 'AutoCAD DWG', extensions: ['dwg'] },
  { name: 'AutoCAD DXF', extensions: ['dxf'] },
]

/** The extension in lower case, without its dot; empty when there is none. */
export function extOf(name: string | null | undefined): string {
  return /\.([^./\\]*)$/.exec(name ?? '')?.[1].toLowerCase() ?? ''
}

/** `fileName` in the folder of `filePath`: what a dialog starts with. */
export function savePathIn(filePath: string | null | undefined, fileName: string): string {
  return (/^.*[/\\]/s.exec(filePath ?? '')?.[0] ?? '') + fileName
}

/** The part after the last folder separator. */
export function lastPart(path: string): string {
  return path.replace(/^.*[/\\]/s, '')
}

/** The name without its folder and its last extension. */
export function baseName(name: string | null | undefined): string {
  return lastPart(name || 'drawing').replace(/\.[^.]*$/s, '')
}

/** A name for a copy that lies beside its original. */
export function copyName(name: string): string {
  return `${baseName(name)} (copy).${extOf(name)}`
}

export function plotPdfName(drawing: string, layoutName = ''): string {
  const sheet = layoutName
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what file names can't hold
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_')
    .replace(/[. ]+$/, '')
  return `${baseName(drawing)}${layoutName ? `-${sheet}` : ''}.pdf`
}
