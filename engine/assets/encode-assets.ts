import { visitNestedValues } from '../../src/shared/document/index.ts'
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import {
  encodeMessage,
  INTERNAL_CANVAS_GUID,
  type Message,
  MODEL,
  messageToEngineForm,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import type { CallTable } from '../calls/run-call.ts'
import { createMessageFromNodes } from '../doc/message.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { contentHashOf, listPaintSources, listSubtreeNodes } from './content-hash.ts'
import { findReferencedAsset, listReferencedAssets } from './dependencies.ts'
import { describeAsset, ensureAssetsHaveKeys, listLocalAssets } from './own-assets.ts'

/** Fields about the asset's state in this file, which mean nothing in another document. */
const LOCAL_STATE_FIELDS = [
  'publishedVersion',
  'version',
  'libraryMoveInfo',
  'editInfo',
  'sectionStatusInfo',
] as const

/**
 * Encodes an asset as a message that contains:
 * - the root, followed by its descendants, all with their ids in this file
 * - the brushes and pattern layers that they use
 * - a placeholder for each other asset that they refer to, with its key but without its content
 */
function createAssetMessage(root: DocNode): Message {
  const own = listSubtreeNodes(root)
  const sources = listPaintSources(root.doc, own)
  const layers = [...own, ...sources.flatMap(listSubtreeNodes)]
  const message = createMessageFromNodes(root.doc, layers, { sessionID: 0 })
  const inside = new Set(layers.map(({ key }) => key))
  const [first, ...rest] = message.nodeChanges!
  const nodeChanges: NodeChange[] = [
    {
      ...first!,
      parentIndex: { guid: INTERNAL_CANVAS_GUID, position: '!' },
      ...(first!.transform && { transform: { ...first!.transform, m02: 0, m12: 0 } }),
    },
    ...rest,
  ]
  for (const change of nodeChanges) for (const field of LOCAL_STATE_FIELDS) delete change[field]
  for (const source of sources) {
    const change = nodeChanges[layers.indexOf(source)]!
    change.parentIndex = { guid: INTERNAL_CANVAS_GUID, position: '!' }
    change.version = contentHashOf(source)
  }
  // a component that is only used as a pattern becomes a plain frame
  for (const change of nodeChanges.slice(own.length)) if (change.type === 'SYMBOL') change.type = 'FRAME'
  const stubs = new Map<string, NodeChange>()
  for (const layer of layers)
    for (const ref of assetRegistryOf(root.doc).refs(layer))
      addPlaceholderFor(root.doc.node(ref), inside, stubs)
  return { ...message, nodeChanges: [...nodeChanges, ...stubs.values()] }
}

function addPlaceholderFor(
  node: DocNode | null,
  includedIds: ReadonlySet<string>,
  placeholders: Map<string, NodeChange>,
) {
  if (!node || includedIds.has(node.key) || placeholders.has(node.key)) return
  const asset = findReferencedAsset(node.doc, node.key)
  if (!asset?.rec.key) return
  const { guid, type, name, key, sourceLibraryKey, layerKey } = node.rec
  placeholders.set(node.key, {
    guid,
    phase: 'CREATED',
    type,
    name,
    key,
    ...(sourceLibraryKey && { sourceLibraryKey }),
    ...(layerKey && { layerKey }),
    // variants are found through their component set, so add a placeholder for the set too
    ...(asset !== node && { parentIndex: { guid: asset.guid, position: '!' } }),
  })
  if (asset !== node) addPlaceholderFor(asset, includedIds, placeholders)
}

/** Encodes the assets with these keys, followed by all other assets that they refer to. */
function createAssetMessages(engine: EngineInstance, keys: readonly string[]) {
  engine.updateDerivedState()
  const byKey = new Map(listLocalAssets(engine.doc).map((node) => [node.rec.key ?? '', node]))
  const asked = keys.flatMap((key) => byKey.get(key) ?? [])
  const roots = [...new Set(asked.map((node) => findReferencedAsset(engine.doc, node.key) ?? node))]
  const all = [...new Set([...roots, ...listReferencedAssets(engine.doc, roots.flatMap(listSubtreeNodes))])]
  // give every asset a key, as other files refer to assets by their keys
  ensureAssetsHaveKeys(
    engine,
    all.map(({ key }) => key),
  )
  const images = new Set<string>()
  const assets = all.map((root) => {
    const message = createAssetMessage(root)
    for (const change of message.nodeChanges!)
      visitNestedValues(MODEL, 'NodeChange', change, IMAGE_TYPES, (_def, { hash }) => {
        if (hash instanceof Uint8Array)
          images.add(Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join(''))
      })
    const collection = root.rec.variableSetID?.guid && engine.doc.node(root.rec.variableSetID.guid)
    const info = {
      ...describeAsset(root),
      versionHash: contentHashOf(root),
      dependencies: listReferencedAssets(engine.doc, listSubtreeNodes(root)).flatMap(
        ({ rec }) => rec.key ?? [],
      ),
      ...(!roots.includes(root) && { dependencyOnly: true }),
      ...(root.rec.sourceLibraryKey && { sourceLibraryKey: root.rec.sourceLibraryKey }),
      ...(collection && { collectionKey: collection.rec.key ?? '' }),
      ...(isComponentSet(root.parent) && { componentSetKey: root.parent!.rec.key ?? '' }),
    }
    return { info, message }
  })
  return { assets, images: [...images] }
}

const IMAGE_TYPES: ReadonlySet<string> = new Set(['Image'])

export const payloadCalls = {
  encodeAssets(engine, keys) {
    const { assets, images } = createAssetMessages(engine, keys)
    return {
      assets: assets.map(({ info, message }) => ({ ...info, message: messageToEngineForm(message) })),
      images,
    }
  },
  encodeAssetsKiwi(engine, keys) {
    const { assets, images } = createAssetMessages(engine, keys)
    return { assets: assets.map(({ info, message }) => ({ ...info, bytes: encodeMessage(message) })), images }
  },
} satisfies CallTable
