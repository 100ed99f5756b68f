import type { EngineMessage } from '../../../shared/schema/index.ts'
import { SAMPLE_DOCUMENT } from '../samples/sample.ts'
import { TEXT_DOCUMENT } from '../samples/text.ts'
import type { DocumentSource } from '../source/contract.ts'
import { memoryDocumentSource } from '../source/memory-source.ts'

/** The documents that come with the application, by the name in the address. */
const DOCUMENTS: Readonly<Record<string, { fileName: string; document: EngineMessage }>> = {
  sample: { fileName: 'Sample', document: SAMPLE_DOCUMENT },
  text: { fileName: 'Text', document: TEXT_DOCUMENT },
}

/** A built-in document, edited in the page alone. An unknown name gives the sample. */
export function memorySource(name: string | null): DocumentSource {
  const known = name && Object.hasOwn(DOCUMENTS, name) ? DOCUMENTS[name] : DOCUMENTS.sample
  const { document, fileName } = known as { fileName: string; document: EngineMessage }
  return memoryDocumentSource(document, { fileName, versions: true })
}
