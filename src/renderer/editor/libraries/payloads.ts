import type { NodeRecord } from '../../../../engine/index.ts'
import { defaultVariant } from '../../../shared/components/variants.ts'
import { decodeMessage, type Message, nodeToEngine } from '../../../shared/schema/index.ts'
import { idText } from '../../../shared/variables/values.ts'
import { sliced } from '../session/idle.ts'

/** The node of a library's asset by the asset's key, with its ids in the library's file. */
export type LibraryPayloads = ReadonlyMap<string, NodeRecord>

/** An asset's own node in the message that carries it. */
const payloadRoot = (message: Message, key: string): NodeRecord | null => {
  const root = message.nodeChanges?.find((change) => change.key === key)
  return root?.guid && root.type ? (nodeToEngine(root) as NodeRecord) : null
}

/** Large libraries are read in slices, beside whatever the hands are doing. */
export async function readPayloads(
  payloads: readonly { key: string; message: Uint8Array }[],
): Promise<LibraryPayloads> {
  const roots = new Map<string, NodeRecord>()
  const turn = sliced()
  for (const { key, message } of payloads) {
    const root = payloadRoot(decodeMessage(message), key)
    if (root) roots.set(key, root)
    await turn()
  }
  return roots
}

/** The longer side of a component as it was published; a set's picture shows its first variant. */
export function publishedSpan({ nodeChanges = [] }: Message, key: string): number | null {
  const root = nodeChanges.find((change) => change.key === key)
  if (!root) return null
  const id = idText(root.guid)
  const inside = nodeChanges.filter(
    ({ type, parentIndex }) => type === 'SYMBOL' && idText(parentIndex?.guid) === id,
  )
  const { size } = defaultVariant(inside) ?? root
  return size ? Math.max(size.x ?? 0, size.y ?? 0) : null
}
