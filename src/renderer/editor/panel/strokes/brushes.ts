import { tx } from '../../../../shared/i18n/index.ts'
import { BUILTIN_BRUSHES } from '../../../../shared/look/brushes.ts'
import type { EditorController } from '../../controller/controller.ts'

export interface BrushEntry {
  /** The file's own brush; null for one that the file doesn't have yet. */
  guid: string | null
  name: string
  type: 'STRETCH' | 'SCATTER'
  /** The key of a brush that comes with the application. */
  builtin: string | null
}
/** As shown: the file's own brushes keep the names that people gave them. */
export const brushLabel = ({ name, builtin }: BrushEntry): string => (builtin ? tx('brush', name) : name)
export type BrushSections = Record<'stretch' | 'scatter' | 'custom', BrushEntry[]>

/** In the menu's order; English labels. */
export const SECTIONS = [
  { id: 'stretch', label: 'Stretch' },
  { id: 'scatter', label: 'Scatter' },
  { id: 'custom', label: 'In this file' },
] as const

export function brushSections({ engine }: EditorController): BrushSections {
  const installed = engine.listBrushes() as unknown as {
    guid: string
    name: string
    type: BrushEntry['type'] | null
  }[]
  const same = (a: { name: string; type: unknown }) => (b: { name: string; type: unknown }) =>
    a.name === b.name && a.type === b.type
  const builtin = (type: BrushEntry['type']): BrushEntry[] =>
    BUILTIN_BRUSHES.filter((brush) => brush.type === type).map((brush) => ({
      guid: installed.find(same(brush))?.guid ?? null,
      name: brush.name,
      type,
      builtin: brush.key,
    }))
  return {
    stretch: builtin('STRETCH'),
    scatter: builtin('SCATTER'),
    custom: installed
      .filter((brush) => !BUILTIN_BRUSHES.some(same(brush)))
      .map(({ guid, name, type }) => ({ guid, name, type: type ?? 'STRETCH', builtin: null })),
  }
}

export const brushEntryOf = (sections: BrushSections, guid: string | null): BrushEntry | null =>
  (guid &&
    Object.values(sections)
      .flat()
      .find((entry) => entry.guid === guid)) ||
  null

const latest = new WeakMap<EditorController, BrushEntry>()
export const rememberBrush = (ed: EditorController, entry: BrushEntry): void => void latest.set(ed, entry)

/** The brush used last in this file: here, or else one that it has. */
export function lastBrush(ed: EditorController): BrushEntry | null {
  const kept = latest.get(ed)
  if (kept) return kept
  const sections = brushSections(ed)
  return [...sections.custom, ...sections.stretch, ...sections.scatter].find(({ guid }) => guid) ?? null
}

const pictures = new Map<string, string | null>()

/** The brush along a curve, as a mask; kept for the page's life. */
export function brushPreviewUrl(
  { engine }: EditorController,
  entry: BrushEntry,
  width: number,
  height: number,
): string | null {
  const ratio = window.devicePixelRatio || 1
  const key = [entry.builtin ?? entry.guid, width, height, ratio].join()
  const kept = pictures.get(key)
  if (kept !== undefined) return kept
  const builtin = BUILTIN_BRUSHES.find((brush) => brush.key === entry.builtin)
  const source = builtin
    ? { artwork: builtin.artwork(), type: builtin.type, settings: builtin.settings }
    : { brush: entry.guid }
  const found = engine.brushPreview(source, width * ratio, height * ratio, height * ratio * 0.3)
  let url: string | null = null
  if (found) {
    const canvas = document.createElement('canvas')
    canvas.width = found.width
    canvas.height = found.height
    canvas.getContext('2d')?.putImageData(new ImageData(found.pixels, found.width, found.height), 0, 0)
    url = canvas.toDataURL()
  }
  pictures.set(key, url)
  return url
}
