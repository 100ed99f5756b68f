export type StoreErrorCode =
  | 'invalid'
  | 'not-found'
  | 'offline'
  | 'forbidden'
  | 'corrupt'
  | 'too-large'
  | 'io'
  | 'disk-full'
  | 'conflict'
  | 'trashed'
  | 'stale'
  | 'unavailable'
  | 'read-only'
  | 'already-open'
  | 'unsupported-format'
  | 'shutting-down'
  | 'draft-cannot-publish'

/** The error that all methods of the store throw. Its message is shown to the user. */
export class StoreError extends Error {
  override readonly name = 'StoreError'

  constructor(
    readonly code: StoreErrorCode,
    message: string,
    readonly detail?: unknown,
  ) {
    super(message)
  }
}

/** Whether an error came from the store. Also recognises errors that were sent from another process. */
export function isStoreError(error: unknown): error is StoreError {
  return (
    error instanceof StoreError ||
    (typeof error === 'object' && error !== null && (error as { name?: unknown }).name === 'StoreError')
  )
}

/** An error in the form in which it is sent to another process. */
export interface SerializedError {
  code: StoreErrorCode
  message: string
  detail?: unknown
}

export function serializeError(error: unknown): SerializedError {
  if (isStoreError(error)) {
    const { code, message, detail } = error
    return detail === undefined ? { code, message } : { code, message, detail }
  }
  const code = (error as { code?: unknown } | null | undefined)?.code
  if (code === 'ENOSPC' || code === 'EDQUOT') return { code: 'disk-full', message: 'The disk is full' }
  const message = (error as { message?: unknown } | null | undefined)?.message
  return { code: 'io', message: typeof message === 'string' ? message : String(error) }
}

export function deserializeError(error: SerializedError): StoreError {
  return new StoreError(error.code, error.message, error.detail)
}
