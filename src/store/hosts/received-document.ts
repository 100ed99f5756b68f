import { NodeTable } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import { decodeMessage, type Message } from '../../shared/schema/index.ts'
import { StoreError } from '../../shared/store/index.ts'

const ERROR_TEXTS = {
  cloud: ["The file couldn't be read: {reason}", 'The file has no document'],
  shared: ["The shared file couldn't be read: {reason}", 'The shared file has no document'],
} as const

/** Decodes a document that was received from the service. Throws if it is damaged or empty. */
export function parseReceivedDocument(
  source: keyof typeof ERROR_TEXTS,
  bytes: Uint8Array,
  decodedMessage?: Message,
): { message: Message; table: NodeTable } {
  const [unreadable, empty] = ERROR_TEXTS[source]
  let message: Message
  let table: NodeTable
  try {
    message = decodedMessage ?? decodeMessage(bytes)
    table = NodeTable.fromMessage(message)
  } catch (error) {
    throw new StoreError('corrupt', t(unreadable, { reason: (error as Error).message }))
  }
  if (!table.get('0:0')) throw new StoreError('corrupt', t(empty))
  return { message, table }
}
