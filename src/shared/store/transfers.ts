import { StoreError } from './errors.ts'

export type TransferState = 'queued' | 'uploading' | 'retrying' | 'done' | 'failed'

/** One row of what is on its way between this computer and the cloud. */
export interface UploadRecord {
  id: string
  fileKey: string
  name: string
  /** Empty until it is known. */
  destination: string
  bytesSent: number
  /** 0 until it is known. */
  bytesTotal: number
  /** "uploading" whenever bytes move, in either direction. */
  state: TransferState
  startedAt: number
  endedAt?: number
  retryable: boolean
  direction?: 'download'
  /** The number of the next try. */
  attempt?: number
  /** Why it failed, or what to know of one that is done. */
  error?: string
  /** The file arrived without so many images, which nobody can give. */
  missingImages?: number
  bytesPerSecond?: number
  secondsLeft?: number
}

export type UploadEvent = { upload: UploadRecord } | { removed: string }

const UPLOAD_CANCELED = 'upload_canceled'

/** `message` is for the person, in their language. */
export const canceledError = (message: string) =>
  new StoreError('invalid', message, { code: UPLOAD_CANCELED })

export const isCanceled = (error: unknown): boolean =>
  error instanceof StoreError && (error.detail as { code?: unknown } | undefined)?.code === UPLOAD_CANCELED
