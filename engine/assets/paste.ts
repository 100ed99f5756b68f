import { BlobPool, rebaseBlobIndices } from '../../src/shared/document/index.ts'
import {
  type GUID,
  guidKey,
  keysBetween,
  type Message,
  MODEL,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import type { Doc as DocRecords } from '../doc/doc.ts'
import { mapGuids } from '../doc/walk.ts'
import type { Doc, Write } from '../kernel.ts'
import { internalCanvas } from '../variables/lists.ts'

/** Whether a pasted asset is this document's own: pasting into the file it was copied from brings nothing new. */
function isOwn(doc: DocRecords, asset: NodeChange, same: boolean): boolean {
  const node = doc.node(asset.guid)
  if (!node || node.rec.type !== asset.type) return false
  return same || (node.rec.name === asset.name && node.rec.key === asset.key)
}

/**
 * Brings the assets that pasted layers need along. Those that the document holds already are used; others come in
 * hidden, under ids of their own. Answers what each asset's id, and that of each layer in it, is here.
 */
export function pasteAssets(
  write: Write,
  assets: readonly NodeChange[],
  message: Message,
  same: boolean,
): ReadonlyMap<string, GUID> {
  const doc = write.doc as DocRecords
  const guids = new Map<string, GUID>()
  const byKey = new Map(assets.map((asset) => [guidKey(asset.guid!), asset]))
  const rootOf = (asset: NodeChange): NodeChange => {
    const parent = asset.parentIndex && byKey.get(guidKey(asset.parentIndex.guid))
    return parent ? rootOf(parent) : asset
  }
  const fresh: NodeChange[] = []
  const known = new Map<NodeChange, boolean>()
  // looks through the whole document, and most pastes bring no published asset
  let held: Map<string, string> | undefined
  for (const asset of assets) {
    const root = rootOf(asset)
    let own = known.get(root)
    if (own === undefined) {
      own = isOwn(doc, root, same)
      if (!own && root.key) held ??= heldByKey(doc)
      const copy = !own && root.key ? held?.get(`${root.sourceLibraryKey ?? ''}|${root.key}`) : undefined
      if (copy) {
        matchLayers(assets, root, copy, doc, guids)
        own = true
      }
      known.set(root, own)
    }
    if (own) continue
    guids.set(guidKey(asset.guid!), doc.newGuid())
    fresh.push(asset)
  }
  if (!fresh.length) return guids
  const internal = internalCanvas(doc as Doc)
  const place = internal?.nodes.at(-1)?.rec.parentIndex?.position ?? ''
  const keys = keysBetween(place, null, fresh.length)
  const pool = BlobPool.of((message.blobs ?? []).map(({ bytes }) => bytes ?? new Uint8Array()))
  doc.batch(() => {
    for (const [i, asset] of fresh.entries()) {
      const rec: Record<string, unknown> = {
        ...mapGuids(
          rebaseBlobIndices(MODEL, asset, (index) => doc.addBlob(pool.get(index) ?? new Uint8Array())),
          guids,
        ),
      }
      for (const field of ['phase', 'clearedFields', 'derivedTextData', 'derivedSymbolData'])
        delete rec[field]
      if (rootOf(asset) === asset) {
        rec.parentIndex = { guid: internal!.guid, position: keys[i]! }
        // a published component that lies here now may be published from here
        if (asset.key && asset.publishedVersion && !asset.sourceLibraryKey)
          rec.libraryMoveInfo = { oldKey: asset.key, pasteFileKey: message.pasteFileKey ?? '' }
      }
      doc.put(rec as NodeChange)
    }
  })
  return guids
}

function heldByKey(doc: DocRecords): Map<string, string> {
  const held = new Map<string, string>()
  for (const node of doc.all())
    if (node.rec.key) held.set(`${node.rec.sourceLibraryKey ?? ''}|${node.rec.key}`, node.key)
  return held
}

/** The layers of a pasted asset by their place in the copy that the document holds. */
function matchLayers(
  assets: readonly NodeChange[],
  root: NodeChange,
  copy: string,
  doc: DocRecords,
  guids: Map<string, GUID>,
) {
  const childrenOf = (parent: NodeChange) =>
    assets
      .filter((each) => each.parentIndex && guidKey(each.parentIndex.guid) === guidKey(parent.guid!))
      .sort((a, b) => (a.parentIndex!.position < b.parentIndex!.position ? -1 : 1))
  const visit = (theirs: NodeChange, id: string) => {
    const own = doc.node(id)
    if (!own) return
    guids.set(guidKey(theirs.guid!), own.guid)
    for (const [i, child] of childrenOf(theirs).entries()) {
      const mine = own.nodes[i]
      if (mine) visit(child, mine.key)
    }
  }
  visit(root, copy)
}
