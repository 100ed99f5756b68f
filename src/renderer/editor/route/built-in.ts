import { newDocumentMessage } from '../../../shared/document/index.ts'
import { messageToEngine } from '../../../shared/schema/index.ts'
import type { DocumentSource } from '../source/contract.ts'
import { memoryDocumentSource } from '../source/memory-source.ts'

/** A document that comes with the application and is edited in the page alone. */
export function memorySource(_name: string | null): DocumentSource {
  return memoryDocumentSource(messageToEngine(newDocumentMessage()), { versions: true })
}
