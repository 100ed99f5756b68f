import type { NodeRecord } from '../../../../engine/index.ts'
import { decodeMessage, type Message, nodeToEngine } from '../../../shared/schema/index.ts'
import { sliced } from '../session/idle.ts'

/** The node of a library's asset by the asset's key, with its ids in the library's file. */
export type LibraryPayloads = ReadonlyMap<string, NodeRecord>

/** An asset's own node in the message that carries it. */
export const payloadRoot = (message: Message, key: string): NodeRecord | null => {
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
