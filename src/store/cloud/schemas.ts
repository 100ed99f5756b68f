import { decodeOlderMessage } from '../../shared/document/index.ts'
import { encodeMessage, SCHEMA_BINARY } from '../../shared/schema/index.ts'
import { isStoreError, StoreError } from '../../shared/store/index.ts'
import type { CloudClient } from './client.ts'

/**
 * Exchanges schemas with other clients through the service. Each client encodes changes in the schema of its
 * application version. The other clients download that schema to convert the changes.
 */
export class Schemas {
  #own: Promise<string> | null = null
  readonly #readers = new Map<string, Promise<(message: Uint8Array) => Uint8Array>>()

  constructor(private readonly client: CloudClient) {}

  /**
   * Uploads this client's schema and returns its SHA-1. Changes may only be sent afterwards, since other clients need
   * the schema to read them.
   */
  uploadOwn(): Promise<string> {
    this.#own ??= this.#store().catch((error) => {
      this.#own = null
      throw error
    })
    return this.#own
  }

  async #store(): Promise<string> {
    const sha1 = await sha1Hex(SCHEMA_BINARY)
    await this.client.call('PUT /schemas/:sha1', { params: { sha1 }, bytes: SCHEMA_BINARY })
    return sha1
  }

  /** Called when the service lacks this client's schema. The next call of `uploadOwn` uploads it again. */
  forgetUpload(): void {
    this.#own = null
  }

  /** Returns a function that converts messages from the schema with this SHA-1 to the client's own. */
  converterFrom(schemaSha1: string): Promise<(message: Uint8Array) => Uint8Array> {
    let reader = this.#readers.get(schemaSha1)
    if (!reader) {
      reader = this.#read(schemaSha1)
      this.#readers.set(schemaSha1, reader)
      reader.catch(() => this.#readers.delete(schemaSha1))
    }
    return reader
  }

  async #read(sha1: string) {
    if (sha1 === (await sha1Hex(SCHEMA_BINARY))) return (message: Uint8Array) => message
    const bytes = await this.client.bytes('GET /schemas/:sha1', { params: { sha1 } }).then(
      (answer) => answer.bytes,
      (error) => {
        if (isStoreError(error) && error.code === 'not-found') return null
        throw error
      },
    )
    if (!bytes)
      return () => {
        throw new StoreError('corrupt', `nobody has the schema ${sha1}`)
      }
    return (message: Uint8Array) => encodeMessage(decodeOlderMessage(bytes, message).message)
  }
}

export async function sha1Hex(bytes: Uint8Array): Promise<string> {
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-1', new Uint8Array(bytes)))
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
