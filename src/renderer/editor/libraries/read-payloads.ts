import type { NodeRecord } from '../../../../engine/index.ts'
import { defaultVariantByPosition } from '../../../shared/components/variants.ts'
import { decodeMessage, type Message, nodeToEngineForm } from '../../../shared/schema/index.ts'
import { idText } from '../../../shared/variables/values.ts'
import { createYielder } from '../session/scheduling.ts'

/**
 * The main node of each asset in a library, by asset key. All ids in these nodes are those of the library's own file.
 */
export type LibraryAssetNodes = ReadonlyMap<string, NodeRecord>

/** Returns an asset's own node from the message that contains its content. */
const assetNodeIn = (message: Message, key: string): NodeRecord | null => {
  const root = message.nodeChanges?.find((change) => change.key === key)
  return root?.guid && root.type ? (nodeToEngineForm(root) as NodeRecord) : null
}

/** Decodes the contents of library assets. This is done in short slices, so that the page stays responsive. */
export async function decodeAssetNodes(
  payloads: readonly { key: string; message: Uint8Array }[],
): Promise<LibraryAssetNodes> {
  const roots = new Map<string, NodeRecord>()
  const turn = createYielder()
  for (const { key, message } of payloads) {
    const root = assetNodeIn(decodeMessage(message), key)
    if (root) roots.set(key, root)
    await turn()
  }
  return roots
}

/**
 * Returns the longer side of a published component. For a component set, this is the longer side of the default
 * variant, which the thumbnail shows too.
 */
export function longerSideOfAsset({ nodeChanges = [] }: Message, assetKey: string): number | null {
  const root = nodeChanges.find((change) => change.key === assetKey)
  if (!root) return null
  const id = idText(root.guid)
  const inside = nodeChanges.filter(
    ({ type, parentIndex }) => type === 'SYMBOL' && idText(parentIndex?.guid) === id,
  )
  const { size } = defaultVariantByPosition(inside) ?? root
  return size ? Math.max(size.x ?? 0, size.y ?? 0) : null
}
