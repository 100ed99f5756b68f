import type { Engine } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { collectTemplateSlots, parseTemplate, readSocialRecord } from '../../../../shared/social/index.ts'
import {
  type AssetDescription,
  isStoreError,
  type LibraryAsset,
  type LibraryVersion,
  type PublishPreview,
} from '../../../../shared/store/index.ts'
import { VARIABLE_LIMITS } from '../../../../shared/variables/values.ts'
import type { EditorController } from '../../controller/controller.ts'
import { nextTask } from '../../session/scheduling.ts'
import { isComponentKind, listOwnAssets, type OwnAsset } from '../library-copies.ts'
import { type MoveInfo, pastedFrom, writeWithoutUndo } from '../published-marks.ts'

/** The number of assets to encode before the page gets time for other work. */
const ASSETS_PER_CHUNK = 40

export interface DraftItem extends AssetDescription {
  payload: Uint8Array
  /** `dependency` means that the asset is only included because another one needs it. */
  status: 'created' | 'modified' | 'unchanged' | 'dependency'
}

/**
 * The differences between the file's assets and its last published version. Created when the user begins to publish,
 * and not updated afterwards.
 */
export interface PublishDraft {
  items: DraftItem[]
  preview: PublishPreview
  removed: LibraryAsset[]
  /** Components that were pasted from another library. */
  moves: { item: DraftItem; from: MoveInfo; fromName: string }[]
  /** Assets of this library that have moved to another library. */
  movedOut: { key: string; name: string; kind: string; asset: LibraryAsset | null; toName: string }[]
  previous: LibraryVersion | null
  /** The number of the latest version, or 0 if the file was never published. */
  base: number
  /** Assets that the user has hidden from publishing. */
  hidden: OwnAsset[]
}

export const librariesUnavailable = () => new Error(t("Libraries aren't available here"))

type EncodedAsset = Omit<DraftItem, 'payload' | 'status' | 'guid'> & { id: string; bytes: Uint8Array }

/**
 * Encodes assets, followed by all other assets that they need. Pauses in between, so that the page stays responsive.
 */
async function encodeAssetsWithDependencies(
  { engine }: Pick<EditorController, 'engine'>,
  assetKeys: readonly string[],
): Promise<EncodedAsset[]> {
  const asked = new Set(assetKeys)
  const listed: EncodedAsset[] = []
  const needed = new Map<string, EncodedAsset>()
  for (let at = 0; at < assetKeys.length; at += ASSETS_PER_CHUNK) {
    if (at > 0) await nextTask()
    if (engine.destroyed) throw librariesUnavailable()
    const { assets } = engine.encodeAssetsKiwi(assetKeys.slice(at, at + ASSETS_PER_CHUNK))
    for (const asset of assets as unknown as EncodedAsset[]) {
      if (!asset.dependencyOnly) listed.push(asset)
      else if (!asked.has(asset.key) && !needed.has(asset.key)) needed.set(asset.key, asset)
    }
  }
  return [...listed, ...needed.values()]
}

/**
 * Returns the data of a template for social media posts, or nothing for other layers. It is published with the asset,
 * so that other files recognise the template in the library.
 */
function socialTemplateOf({ engine }: EditorController, id: string): Pick<AssetDescription, 'social'> {
  const data = engine.readNode(id, { fields: ['pluginData'] })?.pluginData
  const template = readSocialRecord(data, 'template')
  if (!parseTemplate(template)) return {}
  const layers = engine.readNodes([id], { fields: ['pluginData'], subtree: true })
  return { social: { template, slots: collectTemplateSlots(layers) } }
}

async function createDraftItems(ed: EditorController): Promise<{ items: DraftItem[]; hidden: OwnAsset[] }> {
  const { engine } = ed
  // Assigning keys changes the document, so wait until the user has finished the current edit.
  if (!(await ed.whenFree())) throw librariesUnavailable()
  engine.ensureAssetKeys()
  storePreferredInstanceKeys(engine)
  const own = listOwnAssets(engine).filter(({ softDeleted }) => !softDeleted)
  const top = own.filter(({ componentSetId }) => !componentSetId)
  const variants = new Map<string, { key: string; name: string }[]>()
  for (const { componentSetId: set, key, name } of own)
    if (set) variants.set(set, [...(variants.get(set) ?? []), { key, name }])
  const listed = top.filter(({ hiddenFromPublishing, key }) => !hiddenFromPublishing && key)
  const encoded = await encodeAssetsWithDependencies(
    ed,
    listed.map(({ key }) => key),
  )
  const items = encoded.map(({ id: guid, bytes: payload, ...asset }): DraftItem => {
    const { pageName, frameName } = asset.containingFrame ?? {}
    return {
      key: asset.key,
      versionHash: asset.versionHash,
      kind: asset.kind,
      name: asset.name,
      description: asset.description,
      guid,
      ...(asset.styleType && { styleType: asset.styleType }),
      ...(asset.resolvedType && { resolvedType: asset.resolvedType }),
      dependencies: [...asset.dependencies],
      ...(asset.dependencyOnly && { dependencyOnly: true }),
      ...(pageName !== undefined && { containingFrame: { pageName, ...(frameName && { frameName }) } }),
      ...(asset.collectionKey && { collectionKey: asset.collectionKey }),
      ...(asset.componentSetKey && { componentSetKey: asset.componentSetKey }),
      ...(asset.kind === 'COMPONENT_SET' && {
        variants: variants.get(guid) ?? [],
      }),
      ...(isComponentKind(asset.kind) && !asset.componentSetKey && socialTemplateOf(ed, guid)),
      payload,
      status: 'unchanged',
    }
  })
  return { items, hidden: top.filter(({ hiddenFromPublishing }) => hiddenFromPublishing) }
}

/**
 * Makes sure that the preferred instances of component properties are stored by asset key. Those chosen before their
 * component had a key are stored by id, which other files don't know.
 */
export function storePreferredInstanceKeys(engine: Engine) {
  const own = listOwnAssets(engine)
  const keys = new Map(own.map(({ id, key }) => [id, key]))
  const mains = own.flatMap(({ id, kind, componentSetId }) =>
    isComponentKind(kind) && !componentSetId ? [id] : [],
  )
  const changed = engine.readNodes(mains, { fields: ['componentPropDefs'] }).flatMap((node) => {
    let isNew = false
    const componentPropDefs = node.componentPropDefs?.map((def) => {
      const values = def.preferredValues?.instanceSwapValues
      if (!values?.some(({ key }) => keys.get(key ?? ''))) return def
      isNew = true
      const instanceSwapValues = values.map((each) => ({
        ...each,
        key: keys.get(each.key ?? '') || each.key,
      }))
      return { ...def, preferredValues: { ...def.preferredValues, instanceSwapValues } }
    })
    return isNew ? [{ guid: node.guid, componentPropDefs }] : []
  })
  if (changed.length > 0) writeWithoutUndo(engine, changed)
}

export const withoutPayload = ({ payload: _, status: __, ...asset }: DraftItem): AssetDescription => asset

const nullIfMissing = (error: unknown): null => {
  if (isStoreError(error) && error.code === 'not-found') return null
  throw error
}

export async function createPublishDraft(ed: EditorController): Promise<PublishDraft> {
  const access = ed.source.libraries
  if (!access) throw librariesUnavailable()
  const { items, hidden } = await createDraftItems(ed)
  const record = await access.record(access.libraryKey)
  const live = record && record.status !== 'deleted' && record.latestVersion > 0
  // If the previous version is lost, continue without it, so that the file can still be published.
  const previous = live ? await access.version(access.libraryKey).catch(nullIfMissing) : null
  const preview = await access.previewPublish(items.map(withoutPayload))
  if (ed.engine.destroyed) throw librariesUnavailable()
  const created = new Set(preview.created.map(({ key }) => key))
  const modified = new Set(preview.modified.map(({ key }) => key))
  for (const item of items) {
    if (item.dependencyOnly) item.status = 'dependency'
    else if (created.has(item.key)) item.status = 'created'
    else if (modified.has(item.key)) item.status = 'modified'
  }
  const nameOf = async (library: string) =>
    (await access.fileName(library).catch(() => null)) ?? t('another file')
  const mains = new Map(
    items.flatMap((item) => (isComponentKind(item.kind) && !item.dependencyOnly ? [[item.guid, item]] : [])),
  )
  const nodes = ed.engine.readNodes([...mains.keys()], { fields: ['libraryMoveInfo'] })
  const before = new Map(previous?.assets.map((asset) => [asset.key, asset]))
  return {
    items,
    hidden,
    preview,
    previous,
    base: previous?.version ?? (live ? record.latestVersion : 0),
    removed: preview.removed,
    moves: await Promise.all(
      nodes.flatMap((node) => {
        const from = pastedFrom(node)
        const item = mains.get(node.guid)
        return from && item ? [nameOf(from.pasteFileKey).then((fromName) => ({ item, from, fromName }))] : []
      }),
    ),
    movedOut: await Promise.all(
      preview.moved.map(async ({ fromKey: key, toLibraryFileKey }) => {
        const asset = before.get(key) ?? null
        const { name = t('Component'), kind = 'COMPONENT' } = asset ?? {}
        return { key, name, kind, asset, toName: await nameOf(toLibraryFileKey) }
      }),
    ),
  }
}

export type LimitError = 'TOO_MANY_MODES_ERROR' | 'TOO_MANY_VARIABLES_ERROR'

/** Returns the collections that are too large to be published, by asset key. */
export function findCollectionLimitErrors(
  { engine }: EditorController,
  draft: PublishDraft,
): Map<string, LimitError> {
  const errors = new Map<string, LimitError>()
  const collections = draft.items.filter(
    ({ kind, status }) => kind === 'VARIABLE_COLLECTION' && status !== 'dependency',
  )
  if (collections.length === 0 || engine.destroyed) return errors
  const modes = new Map(engine.variableCollections().map((each) => [each.id, each.modes.length]))
  const variables = new Map<string, number>()
  for (const { collectionId = '', kind, softDeleted } of listOwnAssets(engine))
    if (kind === 'VARIABLE' && !softDeleted)
      variables.set(collectionId, (variables.get(collectionId) ?? 0) + 1)
  for (const { key, guid } of collections) {
    if ((modes.get(guid) ?? 0) > VARIABLE_LIMITS.modes) errors.set(key, 'TOO_MANY_MODES_ERROR')
    else if ((variables.get(guid) ?? 0) > VARIABLE_LIMITS.variables)
      errors.set(key, 'TOO_MANY_VARIABLES_ERROR')
  }
  return errors
}
