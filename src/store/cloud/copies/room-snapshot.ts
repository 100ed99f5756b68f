import { PRELUDE_OWN } from '../../../shared/container/index.ts'
import { restoreDocumentRoot } from '../../../shared/document/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { decodeMessage, encodeMessage, type Message } from '../../../shared/schema/index.ts'
import { type DownloadState, StoreError } from '../../../shared/store/index.ts'
import type { CloudClient } from '../client.ts'
import type { TimeSource } from '../link-host.ts'
import { sha1Hex } from '../schemas.ts'

/** Minimum time between two reports of the download's progress, in ms. */
const REPORT_EVERY = 100

/** A shared file's document as the service stores it, up to the change number `seq`. */
export interface RoomSnapshot {
  seq: number
  /** The encoded document, converted to this client's schema. */
  message: Uint8Array
  document: Message
  /** The document as it was downloaded. */
  bytes: Uint8Array
}

/**
 * Downloads the newest snapshot of a shared file, or the newest one before the change number `beforeSeq`. If a snapshot
 * is damaged, uses an older one.
 */
export async function downloadSnapshot(
  client: CloudClient,
  roomKey: string,
  unpack: (bytes: Uint8Array) => Promise<Uint8Array>,
  time: TimeSource,
  onProgress: (opening: DownloadState) => void = () => {},
  beforeSeq?: number,
): Promise<RoomSnapshot> {
  let toldAt = Number.NEGATIVE_INFINITY
  const onReceived = (received: number, total: number | null) => {
    if (time.now() - toldAt < REPORT_EVERY && received !== total) return
    toldAt = time.now()
    onProgress({ received, total })
  }
  const read = async (before?: number) => {
    const asked = {
      params: { key: roomKey },
      ...(before !== undefined && { query: { before: String(before) } }),
    }
    const { bytes, headers } = await client.bytes('GET /files/:key/snapshot', asked, onReceived)
    onProgress({ received: bytes.length, total: bytes.length, reading: true })
    const sha1 = headers.get('x-sha1')
    const isWhole = !sha1 || (await sha1Hex(bytes)) === sha1
    return { bytes, isWhole, seq: Number(headers.get('x-seq')) || 0 }
  }
  const newest = await read(beforeSeq)
  let bare: RoomSnapshot | undefined
  for (let { bytes, isWhole, seq } = newest; ; ) {
    try {
      if (!isWhole) throw new Error('other bytes than were stored')
      const message = await unpackMessage(bytes, unpack)
      const document = decodeMessage(message)
      if (document.nodeChanges?.some(({ type }) => type === 'DOCUMENT'))
        return { seq, message, document, bytes }
      const mended = restoreDocumentRoot(document)
      if (mended !== document) bare ??= { seq, message: encodeMessage(mended), document: mended, bytes }
      throw new Error('no document')
    } catch (error) {
      // Use an older snapshot if this one is damaged. The service also keeps all changes since then, so nothing is
      // lost.
      const older = seq > 0 ? await read(seq).catch(() => null) : null
      if (older && older.seq < seq) {
        ;({ bytes, isWhole, seq } = older)
        continue
      }
      if (bare) return bare
      throw new StoreError('corrupt', t('This file arrived damaged. Try again.'), { cause: String(error) })
    }
  }
}

/**
 * Returns the message in a document from the service. Normally the document contains its schema, like a file on disk. A
 * message without one was encoded by this version of the application.
 */
export const unpackMessage = async (
  bytes: Uint8Array,
  unpack: (bytes: Uint8Array) => Promise<Uint8Array>,
): Promise<Uint8Array> => (isPacked(bytes) ? unpack(bytes) : bytes)

const isPacked = (bytes: Uint8Array): boolean =>
  new TextDecoder().decode(bytes.subarray(0, PRELUDE_OWN.length)) === PRELUDE_OWN
