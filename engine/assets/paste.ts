import {
  type GUID,
  guidKey,
  keysBetween,
  type Message,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { linksHere } from '../calls/pasted-links.ts'
import { takenFrom } from '../doc/message.ts'
import { mapGuids } from '../doc/walk.ts'
import type { Write } from '../steps/write.ts'
import { internalCanvas } from '../variables/lists.ts'
import { Arrivals, type Arriving } from './arrivals.ts'
import { assetKey, idFromLibrary } from './keys.ts'
import { nodeIds } from './pairs.ts'
import { adopt, isStandIn } from './stand-ins.ts'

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
  const { doc } = write
  const arrivals = new Arrivals(doc, assets, message, same)
  const fresh: Arriving[] = []
  const newId = ({ root }: Arriving) => guidKey(guids.get(guidKey(root.guid!))!)
  for (const asset of arrivals.all) {
    const known = arrivals.find(asset)
    if (!known) {
      const { root, key, library } = asset
      for (const { guid } of asset.layers) {
        const id = guidKey(guid!)
        const isOfLibrary = library && root.version
        guids.set(id, isOfLibrary ? idFromLibrary(doc, `${key} ${root.version}`, library, id) : doc.newGuid())
      }
      fresh.push(asset)
    } else if (known.pairs) for (const [id, guid] of nodeIds(known.pairs)) guids.set(id, guid)
  }
  const marks = new Map(
    fresh.map((asset) => [asset, marksOf(asset, same, arrivals.named(asset).length > 0 && newId(asset))]),
  )
  for (const asset of arrivals.all)
    if (asset.library)
      for (const node of arrivals.named(asset))
        if (isStandIn(node)) adopt(write, node, asset.library, asset.key)
  const internal = internalCanvas(doc)
  if (!fresh.length || !internal) return
  const positions = keysBetween(internal.nodes.at(-1)?.rec.parentIndex?.position ?? '', null, fresh.length)
  const taken = takenFrom(doc, message)
  const linked = linksHere(doc, message.pasteFileKey, (id) => guids.has(id))
  doc.batch(() => {
    for (const [i, asset] of fresh.entries())
      for (const layer of asset.layers) {
        // instances go on finding what they changed
        const rec = mapGuids(linked(taken(layer)), guids, { own: true })
        rec.layerKey = layer.layerKey ?? layer.guid
        const mark = marks.get(asset)!
        if (layer === asset.root)
          Object.assign(rec, mark, { parentIndex: { guid: internal.guid, position: positions[i]! } })
        // the variants of a second state are no second ones of that key
        else if (mark.componentKey) rec.key = undefined
        doc.put(rec)
      }
  })
}

/**
 * What another file has published stays that library's: it comes as a copy that updates reach. `other` is the id of what
 * comes beside something that has its key already.
 */
function marksOf(
  { root, key, library }: Arriving,
  same: boolean,
  other: string | false,
): Partial<NodeChange> {
  const { sourceLibraryKey, publishedVersion, layerKey } = root
  if (library && sourceLibraryKey) return { layerKey }
  if (library)
    return { key, sourceLibraryKey: library, version: publishedVersion, publishedVersion: undefined }
  const own = { sourceLibraryKey: undefined, publishedVersion: undefined }
  if (other) return { ...own, key: assetKey(key, other), componentKey: key }
  return { ...own, key, ...(same && { publishedVersion }) }
}
