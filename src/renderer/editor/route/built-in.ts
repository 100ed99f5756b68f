import { sampleNamed } from '../samples/index.ts'
import type { DocumentSource } from '../source/contract.ts'
import { memoryDocumentSource } from '../source/memory-source.ts'

/** A document that comes with the application, edited in the page alone. An unknown name gives the sample. */
export function memorySource(name: string | null): DocumentSource {
  const { document, ...options } = sampleNamed(name)
  return memoryDocumentSource(document, { location: 'Drafts', ...options })
}
