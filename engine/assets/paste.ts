import {
  type GUID,
  guidKey,
  keysBetween,
  type Message,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { takenFrom } from '../doc/message.ts'
import type { DocNode } from '../doc/node.ts'
import { mapGuids } from '../doc/walk.ts'
import type { Write } from '../steps/write.ts'
import { internalCanvas } from '../variables/lists.ts'
import { shelfOf } from '../variables/shelf.ts'
import { ownAssets } from './list.ts'
import { isRedirected, nodeIds, pairedByKey, pairedByName } from './pairs.ts'
import { sha1 } from './sha1.ts'

/**
 * Brings the assets that pasted layers need along. Those that the document holds already are used; others come in
 * hidden, under ids of their own. `guids` says what the pasted layers' ids are here, which assets show too, and learns
 * those of the assets and all layers in them.
 */
export function pasteAssets(
  write: Write,
  assets: readonly NodeChange[],
  message: Message,
  same: boolean,
  guids: Map<string, GUID>,
): void {
  const doc = write.doc
  const fresh: NodeChange[][] = []
  let held: Map<string | undefined, DocNode> | undefined
  for (const layers of trees(assets)) {
    const root = layers[0]!
    if (isOwn(doc, root, message, same)) continue
    held ??= new Map(
      // brushes and the layers of patterns are no assets, but come once too
      [...(internalCanvas(doc)?.nodes ?? []), ...shelfOf(doc).copies, ...ownAssets(doc)].map((node) => [
        node.rec.key,
        node,
      ]),
    )
    const own = held.get(keyOf(root, message)) ?? likeBrush(doc, root)
    // a redirected copy's keys are those of neither file
    const pair = own && isRedirected(own) ? pairedByName : pairedByKey
    if (own) for (const [id, guid] of nodeIds(pair(layers, own))) guids.set(id, guid)
    else {
      for (const { guid } of layers) guids.set(guidKey(guid!), doc.newGuid())
      fresh.push(layers)
    }
  }
  const internal = internalCanvas(doc)
  if (!fresh.length || !internal) return
  const positions = keysBetween(internal.nodes.at(-1)?.rec.parentIndex?.position ?? '', null, fresh.length)
  const taken = takenFrom(doc, message)
  doc.batch(() => {
    for (const [i, layers] of fresh.entries())
      for (const layer of layers) {
        // instances go on finding what they changed
        const rec = { ...mapGuids(taken(layer), guids), layerKey: layer.layerKey ?? layer.guid }
        if (layer === layers[0])
          Object.assign(rec, marksOf(layer, message, same), {
            parentIndex: { guid: internal.guid, position: positions[i]! },
          })
        doc.put(rec)
      }
  })
}

/** The brush that this document has already: those that ship with the program are in many files. */
function likeBrush(doc: Doc, { type, name, brushType, size }: NodeChange): DocNode | undefined {
  if (type !== 'BRUSH' || !size) return undefined
  return internalCanvas(doc)?.nodes.find(
    ({ rec }) =>
      rec.type === type &&
      rec.name === name &&
      rec.brushType === brushType &&
      Math.hypot(rec.size!.x - size.x, rec.size!.y - size.y) < 0.01,
  )
}

/** Each asset's layers, its root first. */
function trees(assets: readonly NodeChange[]): Set<NodeChange[]> {
  const treeOf = new Map<string, NodeChange[]>()
  for (const asset of assets) {
    const tree = (asset.parentIndex && treeOf.get(guidKey(asset.parentIndex.guid))) ?? []
    tree.push(asset)
    treeOf.set(guidKey(asset.guid!), tree)
  }
  return new Set(treeOf.values())
}

/** Whether a pasted asset is this document's own: pasting into the file it was copied from brings nothing new. */
function isOwn(doc: Doc, asset: NodeChange, { pasteFileKey }: Message, same: boolean): boolean {
  const node = doc.node(asset.guid)
  if (!node || node.rec.type !== asset.type) return false
  // every file counts its ids from one, and calls its first component alike
  if (pasteFileKey && !asset.key) return same
  return same || (node.rec.name === asset.name && node.rec.key === asset.key)
}

/** An asset without a key gets one from its origin, so that it comes once however often it is pasted. */
const keyOf = ({ key, guid, name }: NodeChange, { pasteFileKey }: Message): string =>
  key || sha1(`${pasteFileKey}|${guidKey(guid!)}|${name}`)

/** What another file has published stays that library's: it comes as a copy that updates reach. */
function marksOf(root: NodeChange, message: Message, same: boolean): Partial<NodeChange> {
  const { publishedVersion, sourceLibraryKey } = root
  if (same || sourceLibraryKey) return { layerKey: root.layerKey }
  const library = publishedVersion && message.pasteFileKey
  return {
    key: keyOf(root, message),
    publishedVersion: undefined,
    ...(library && { sourceLibraryKey: library, version: publishedVersion }),
  }
}
