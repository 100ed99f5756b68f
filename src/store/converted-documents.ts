import { StoreError } from '../shared/store/index.ts'
import type { PlainDocument } from '../shared/store/plain-documents.ts'

/** How long an editor may take to open a large file and convert its document, in ms. */
const CONVERSION_TIMEOUT_MS = 60_000

/**
 * Holds the documents that editors converted for `.fig` copies, with outlines instead of features that other programs
 * can't read. The store can't convert them itself, as it has no drawing engine.
 */
export class ConvertedDocuments {
  readonly #documents = new Map<string, PlainDocument>()
  readonly #waiting = new Map<string, (() => void)[]>()

  constructor(private readonly longest = CONVERSION_TIMEOUT_MS) {}

  convertedDocumentOf(fileKey: string): PlainDocument | undefined {
    return this.#documents.get(fileKey)
  }

  setConvertedDocument(fileKey: string, convertedDocument: PlainDocument | null): void {
    if (!convertedDocument) return void this.#documents.delete(fileKey)
    if (convertedDocument.document !== null && !(convertedDocument.document instanceof Uint8Array))
      throw new StoreError('invalid', 'givePlainDocument needs bytes')
    this.#documents.set(fileKey, convertedDocument)
    for (const go of this.#waiting.get(fileKey) ?? []) go()
  }

  /**
   * Waits until an editor has delivered the converted document, but at most `longest` ms. After that, the copy is
   * created from the unconverted document, which is better than no copy.
   */
  async waitForConversion(fileKey: string): Promise<void> {
    if (this.#documents.has(fileKey)) return
    await new Promise<void>((done) => {
      const go = () => {
        clearTimeout(timer)
        const others = this.#waiting.get(fileKey)?.filter((each) => each !== go) ?? []
        if (others.length > 0) this.#waiting.set(fileKey, others)
        else this.#waiting.delete(fileKey)
        done()
      }
      const timer = setTimeout(go, this.longest)
      this.#waiting.set(fileKey, [...(this.#waiting.get(fileKey) ?? []), go])
    })
  }
}
