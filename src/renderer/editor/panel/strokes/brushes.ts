import type { Engine, EnginePixels } from '../../../../../engine/index.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { BUILTIN_BRUSHES } from '../../../../shared/look/builtin-brushes.ts'
import type { EditorController } from '../../controller/controller.ts'

export interface BrushEntry {
  /** Id of the brush in this file. Null for a built-in brush that the file doesn't use yet. */
  guid: string | null
  name: string
  type: 'STRETCH' | 'SCATTER'
  /** Key of a built-in brush. Null for brushes that were created in this file. */
  builtin: string | null
}
/** Returns the brush's name to show. The names of built-in brushes are translated. */
export const brushLabel = ({ name, builtin }: BrushEntry): string => (builtin ? tx('brush', name) : name)
export type BrushSections = Record<'stretch' | 'scatter' | 'custom', BrushEntry[]>

/** The sections of the brush menu in their order. The labels are in English. */
export const BRUSH_MENU_SECTIONS = [
  { id: 'stretch', label: 'Stretch' },
  { id: 'scatter', label: 'Scatter' },
  { id: 'custom', label: 'In this file' },
] as const

export function listBrushSections({ engine }: EditorController): BrushSections {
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

export const findBrushEntry = (sections: BrushSections, guid: string | null): BrushEntry | null =>
  (guid &&
    Object.values(sections)
      .flat()
      .find((entry) => entry.guid === guid)) ||
  null

const lastChosenBrush = new WeakMap<EditorController, BrushEntry>()
export const rememberBrush = (ed: EditorController, entry: BrushEntry): void =>
  void lastChosenBrush.set(ed, entry)

/**
 * Returns the brush that the user chose last since opening the file. If there is none, returns any brush that the file
 * contains.
 */
export function lastUsedOrFirstBrush(ed: EditorController): BrushEntry | null {
  const kept = lastChosenBrush.get(ed)
  if (kept) return kept
  const sections = listBrushSections(ed)
  return [...sections.custom, ...sections.stretch, ...sections.scatter].find(({ guid }) => guid) ?? null
}

/** Returns the id of a brush in this file. A built-in brush is added to the file first. */
export function ensureBrushInFile(
  { engine }: Pick<EditorController, 'engine'>,
  entry: BrushEntry,
): string | null {
  if (entry.guid) return entry.guid
  const builtin = BUILTIN_BRUSHES.find((brush) => brush.key === entry.builtin)
  if (!builtin) return null
  const { name, type, settings } = builtin
  return engine.installBrush({ name, type, artwork: builtin.artwork(), ...(settings && { settings }) })
}

/** Stroke weight in the previews of brushes, in px. */
const PREVIEW_WEIGHT = 6
/**
 * Preview images as data URLs, by brush and size. There is a separate map for each file, because ids are only unique
 * within a file.
 */
const previewUrls = new WeakMap<Engine, Map<string, string>>()

/** Renders a sample stroke of a brush, as a data URL for a CSS mask. The image is cached while the file is open. */
export function brushPreviewUrl(
  { engine }: Pick<EditorController, 'engine'>,
  entry: BrushEntry,
  width: number,
  height: number,
): string | null {
  let kept = previewUrls.get(engine)
  if (!kept) previewUrls.set(engine, (kept = new Map()))
  const ratio = Math.max(1, Math.round(globalThis.devicePixelRatio || 1))
  const key = [entry.guid ?? `builtin ${entry.builtin}`, width, height, ratio].join()
  const known = kept.get(key)
  if (known) return known
  const builtin = BUILTIN_BRUSHES.find((brush) => brush.key === entry.builtin)
  const source = entry.guid
    ? { brush: entry.guid }
    : builtin && { artwork: builtin.artwork(), type: builtin.type, settings: builtin.settings }
  const drawn = source && engine.brushPreview(source, width * ratio, height * ratio, PREVIEW_WEIGHT * ratio)
  const url = drawn ? pixelsToDataUrl(drawn) : null
  if (url) kept.set(key, url)
  return url
}

function pixelsToDataUrl({ width, height, pixels }: EnginePixels): string | null {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  context?.putImageData(new ImageData(pixels, width, height), 0, 0)
  return context && canvas.toDataURL()
}
