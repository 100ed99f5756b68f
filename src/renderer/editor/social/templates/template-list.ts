import {
  collectTemplateSlots,
  formatPropertyValue,
  matchesTemplateFilter,
  parseSlot,
  parseTemplate,
  readSocialRecord,
  type SlotData,
  type SocialTemplate,
  type TemplateFilter,
  type TemplateVariant,
} from '../../../../shared/social/index.ts'
import type { LibraryAsset } from '../../../../shared/store/index.ts'
import { componentIndexOf } from '../../components/component-index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { importAsset } from '../../libraries/import-assets.ts'
import type { LibraryAssetCopy } from '../../libraries/library-copies.ts'
import { type LibraryState, librariesOf } from '../../libraries/library-index.ts'
import { pluginDataOf } from '../post-data.ts'

/** A template for posts, from this file or from a library. */
export interface TemplateEntry {
  /** Identifies the template's component in this file and in libraries. */
  key: string
  name: string
  data: SocialTemplate
  /** Key of the library that the template is from, or null if it belongs to this file. */
  library: string | null
  libraryName: string | null
  /**
   * Id of the template's component or set of variants in this file. Null if the template is still only in its library.
   */
  node: string | null
  asset: LibraryAsset | null
}

export const readTemplateData = (ed: Pick<EditorController, 'engine'>, main: string): SocialTemplate | null =>
  parseTemplate(readSocialRecord(pluginDataOf(ed, main), 'template'))

export function localTemplates(ed: EditorController): TemplateEntry[] {
  if (ed.engine.destroyed) return []
  return componentIndexOf(ed)
    .assets()
    .flatMap(({ id, name, key: known }) => {
      const data = readTemplateData(ed, id)
      if (!data) return []
      const key = known ?? ed.engine.ensureAssetKeys([id])[0]?.key
      if (!key) return []
      return [{ key, name: data.name || name, data, library: null, libraryName: null, node: id, asset: null }]
    })
}

const libraryTemplates = (
  { enabled, manifests, names }: Pick<LibraryState, 'enabled' | 'manifests' | 'names'>,
  copies: readonly LibraryAssetCopy[] = [],
): TemplateEntry[] =>
  enabled.flatMap((library) =>
    (manifests.get(library)?.assets ?? []).flatMap((asset): TemplateEntry[] => {
      const data = asset.dependencyOnly ? null : parseTemplate(asset.social?.template)
      if (!data) return []
      const node = copies.find((copy) => copy.library === library && copy.key === asset.key)?.id ?? null
      const { key } = asset
      const name = data.name || asset.name
      return [{ key, name, data, library, libraryName: names.get(library) ?? null, node, asset }]
    }),
  )

/**
 * Returns all templates: those of this file first, then those of its libraries. A template that is in both is listed
 * once, as this file's.
 */
export function allTemplates(ed: EditorController): TemplateEntry[] {
  const own = localTemplates(ed)
  const libraries = librariesOf(ed)
  const state = libraries.get()
  if (!state.on) return own
  const keys = new Set(own.map(({ key }) => key))
  return [...own, ...libraryTemplates(state, libraries.copies()).filter(({ key }) => !keys.has(key))]
}

/** Filters templates. If `brandLibraries` is set, only templates of this file and of those libraries remain. */
export const filterTemplates = (
  entries: readonly TemplateEntry[],
  { brandLibraries, ...filter }: TemplateFilter & { brandLibraries?: ReadonlySet<string> | null },
): TemplateEntry[] =>
  entries.filter(
    ({ data, library }) =>
      matchesTemplateFilter(data, filter) &&
      (!brandLibraries || library === null || brandLibraries.has(library)),
  )

export const templateByKey = (ed: EditorController, key: string): TemplateEntry | null =>
  allTemplates(ed).find((entry) => entry.key === key) ?? null

export interface TemplateInFile extends TemplateEntry {
  node: string
}

/** Returns a template whose component is in this file. If necessary, it is copied from its library first. */
export async function ensureTemplateInFile(ed: EditorController, key: string): Promise<TemplateInFile> {
  const entry = templateByKey(ed, key)
  if (!entry) throw new Error(`No template ${key}`)
  const node = entry.node ?? (entry.library && (await importAsset(ed, entry.library, entry.key)))
  if (!node) throw new Error(`The template "${entry.name}" couldn't be brought into this file`)
  return { ...entry, node }
}

/**
 * Returns the slots of a template: the texts and images that differ from post to post. Also works while the template is
 * only in its library.
 */
export function slotsOfTemplate(
  { engine }: Pick<EditorController, 'engine'>,
  { node, asset }: TemplateEntry,
): SlotData[] {
  if (node) return collectTemplateSlots(engine.readNodes([node], { fields: ['pluginData'], subtree: true }))
  const { slots } = asset?.social ?? {}
  return Array.isArray(slots) ? slots.flatMap((slot) => parseSlot(slot) ?? []) : []
}

/** Returns the variants of a template, from back to front. A template that is a single component has one variant. */
export function templateVariants(
  { engine }: Pick<EditorController, 'engine'>,
  componentId: string,
  template: SocialTemplate,
): TemplateVariant[] {
  const node = engine.readNode(componentId, { fields: ['isStateGroup'], childIds: true })
  if (!node) return []
  if (!node.isStateGroup) return [{ id: componentId, value: Object.keys(template.formats)[0] ?? '' }]
  return engine
    .readNodes(node.childIds ?? [], { fields: ['name'] })
    .map(({ guid, name = '' }) => ({ id: guid, value: formatPropertyValue(name) }))
}
