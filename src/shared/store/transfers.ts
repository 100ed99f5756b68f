import { StoreError } from './errors.ts'

export type TransferState = 'queued' | 'uploading' | 'retrying' | 'done' | 'failed'

/** An upload or download, as shown in the list of transfers. */
export interface UploadRecord {
  id: string
  fileKey: string
  name: string
  /** The name of the place to which the file is uploaded. Empty until it is known. */
  destination: string
  bytesSent: number
  /** The total size in bytes. 0 until it is known. */
  bytesTotal: number
  /** Downloads also have the state "uploading" while data is being transferred. */
  state: TransferState
  startedAt: number
  endedAt?: number
  retryable: boolean
  direction?: 'download'
  /** The number of the next attempt. */
  attempt?: number
  /** Why the transfer failed, or a warning about a completed one. */
  error?: string
  /** The number of images that are missing in the transferred file, because they aren't available anywhere. */
  missingImages?: number
  bytesPerSecond?: number
  secondsLeft?: number
}

export type UploadEvent = { upload: UploadRecord } | { removed: string }

const UPLOAD_CANCELED = 'upload_canceled'

/** Returns the error for a cancelled transfer. `message` is shown to the user, so it must be translated. */
export const canceledError = (message: string) =>
  new StoreError('invalid', message, { code: UPLOAD_CANCELED })

export const isCanceled = (error: unknown): boolean =>
  error instanceof StoreError && (error.detail as { code?: unknown } | undefined)?.code === UPLOAD_CANCELED
