import { sampleNamed } from '../samples/index.ts'
import type { DocumentSource } from '../source/contract.ts'
import { memoryDocumentSource } from '../source/memory-source.ts'

/**
 * Returns a built-in document, which is edited only in this page and not saved. Unknown names return the sample file.
 */
export function memorySource(name: string | null): DocumentSource {
  const { document, ...options } = sampleNamed(name)
  return memoryDocumentSource(document, { location: 'Drafts', ...options })
}
