import {
  formatValue,
  readSocial,
  type SlotData,
  type SocialTemplate,
  slotIn,
  type TemplateFilter,
  type TemplateVariant,
  templateIn,
  templateMatches,
  templateSlotsIn,
} from '../../../../shared/social/index.ts'
import type { LibraryAsset } from '../../../../shared/store/index.ts'
import { componentsOf } from '../../components/component-index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { ensureCopy } from '../../libraries/copies.ts'
import type { LibraryCopy } from '../../libraries/held.ts'
import { type LibraryState, librariesOf } from '../../libraries/library-index.ts'
import { pluginDataOf } from '../records.ts'

export interface TemplateEntry {
  /** The asset's. */
  key: string
  name: string
  data: SocialTemplate
  /** Of the file that published it; null for one of this file. */
  library: string | null
  libraryName: string | null
  /** Its set or component in this file; null for one that wasn't brought in yet. */
  node: string | null
  asset: LibraryAsset | null
}

export const templateOf = (ed: Pick<EditorController, 'engine'>, main: string): SocialTemplate | null =>
  templateIn(readSocial(pluginDataOf(ed, main), 'template'))

export function localTemplates(ed: EditorController): TemplateEntry[] {
  if (ed.engine.destroyed) return []
  return componentsOf(ed)
    .assets()
    .flatMap(({ id, name, key: known }) => {
      const data = templateOf(ed, id)
      if (!data) return []
      const key = known ?? ed.engine.ensureAssetKeys([id])[0]?.key
      if (!key) return []
      return [{ key, name: data.name || name, data, library: null, libraryName: null, node: id, asset: null }]
    })
}

const libraryTemplates = (
  { enabled, manifests, names }: Pick<LibraryState, 'enabled' | 'manifests' | 'names'>,
  copies: readonly LibraryCopy[] = [],
): TemplateEntry[] =>
  enabled.flatMap((library) =>
    (manifests.get(library)?.assets ?? []).flatMap((asset): TemplateEntry[] => {
      const data = asset.dependencyOnly ? null : templateIn(asset.social?.template)
      if (!data) return []
      const node = copies.find((copy) => copy.library === library && copy.key === asset.key)?.id ?? null
      const { key } = asset
      const name = data.name || asset.name
      return [{ key, name, data, library, libraryName: names.get(library) ?? null, node, asset }]
    }),
  )

/** This file's own first; one that it holds and a library offers, too, is its own. */
export function allTemplates(ed: EditorController): TemplateEntry[] {
  const own = localTemplates(ed)
  const libraries = librariesOf(ed)
  const state = libraries.get()
  if (!state.on) return own
  const keys = new Set(own.map(({ key }) => key))
  return [...own, ...libraryTemplates(state, libraries.copies()).filter(({ key }) => !keys.has(key))]
}

/** `brandLibraries`: besides the file's own, only those of these libraries. */
export const filterTemplates = (
  entries: readonly TemplateEntry[],
  { brandLibraries, ...filter }: TemplateFilter & { brandLibraries?: ReadonlySet<string> | null },
): TemplateEntry[] =>
  entries.filter(
    ({ data, library }) =>
      templateMatches(data, filter) && (!brandLibraries || library === null || brandLibraries.has(library)),
  )

export const templateByKey = (ed: EditorController, key: string): TemplateEntry | null =>
  allTemplates(ed).find((entry) => entry.key === key) ?? null

export interface HeldTemplate extends TemplateEntry {
  node: string
}

/** With its component in this file, brought in first where it isn't. */
export async function ensureTemplate(ed: EditorController, key: string): Promise<HeldTemplate> {
  const entry = templateByKey(ed, key)
  if (!entry) throw new Error(`No template ${key}`)
  const node = entry.node ?? (entry.library && (await ensureCopy(ed, entry.library, entry.key)))
  if (!node) throw new Error(`The template "${entry.name}" couldn't be brought into this file`)
  return { ...entry, node }
}

/** What a template takes, whether it is in this file or still in its library. */
export function slotsOfTemplate(
  { engine }: Pick<EditorController, 'engine'>,
  { node, asset }: TemplateEntry,
): SlotData[] {
  if (node) return templateSlotsIn(engine.readNodes([node], { fields: ['pluginData'], subtree: true }))
  const { slots } = asset?.social ?? {}
  return Array.isArray(slots) ? slots.flatMap((slot) => slotIn(slot) ?? []) : []
}

/** One for each component of a set, from the back; a lone component is its only one. */
export function templateVariants(
  { engine }: Pick<EditorController, 'engine'>,
  main: string,
  template: SocialTemplate,
): TemplateVariant[] {
  const node = engine.readNode(main, { fields: ['isStateGroup'], childIds: true })
  if (!node) return []
  if (!node.isStateGroup) return [{ id: main, value: Object.keys(template.formats)[0] ?? '' }]
  return engine
    .readNodes(node.childIds ?? [], { fields: ['name'] })
    .map(({ guid, name = '' }) => ({ id: guid, value: formatValue(name) }))
}
