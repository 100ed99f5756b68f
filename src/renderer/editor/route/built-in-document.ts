import { builtInSample } from '../samples/index.ts'
import type { DocumentSource } from '../source/document-source.ts'
import { createMemorySource } from '../source/memory-source.ts'

/**
 * Returns a built-in document, which is edited only in this page and not saved. Unknown names return the sample file.
 */
export function builtInDocumentSource(name: string | null): DocumentSource {
  const { document, ...options } = builtInSample(name)
  return createMemorySource(document, { location: 'Drafts', ...options })
}
