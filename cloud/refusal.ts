import { REFUSALS, type RefusalBody, type RefusalCode } from '../src/shared/cloud/errors.ts'
import { isStoreError, type StoreErrorCode } from '../src/shared/store/errors.ts'
import { DbError } from './engines/db.ts'

/** An error that the client receives as its response. Throw it anywhere while handling a request. */
export class Refusal extends Error {
  readonly code: RefusalCode
  readonly detail: Partial<RefusalBody>
  /** ID of the account whose limit was reached. It may be another account than the caller's. */
  account?: string
  constructor(code: RefusalCode, sentence: string, detail: Partial<RefusalBody> = {}) {
    super(sentence)
    this.code = code
    this.detail = detail
  }
  get status(): number {
    return REFUSALS[this.code]
  }
  get body(): RefusalBody {
    // The code "forbidden" is omitted, because the status 403 means the same.
    return { error: this.message, ...(this.code === 'forbidden' ? {} : { code: this.code }), ...this.detail }
  }
}

/**
 * Marks the error if the exceeded limit belongs to the file's owner and not to the caller. The application then says
 * that only the owner can make space.
 */
export function markForeignQuota(error: unknown, callerId: string | undefined): unknown {
  if (!(error instanceof Refusal) || !error.account || error.account === callerId) return error
  return new Refusal(error.code, error.message, { ...error.detail, ofOwner: true })
}

export const notFound = (detail?: Partial<RefusalBody>) =>
  new Refusal('not_found', 'There is nothing here, or not for you', detail)

export const forbidden = () => new Refusal('forbidden', "You don't have access")

/** The response codes for errors that the shared rules of organisations throw. */
const RULE_ERROR_CODES: Partial<Record<StoreErrorCode, RefusalCode>> = {
  invalid: 'invalid',
  conflict: 'already',
  forbidden: 'forbidden',
  'not-found': 'not_found',
}

/** Whether the server of the object store can't be reached, doesn't respond or reports an internal error. */
const isStoreUnavailable = ({ name, code, $metadata }: Error & StoreErrorDetails) =>
  name === 'TimeoutError' ||
  /^E(CONNREFUSED|HOST|NET|NOTFOUND)/.test(code ?? '') ||
  ($metadata?.httpStatusCode ?? 0) >= 500

interface StoreErrorDetails {
  code?: string
  $metadata?: { httpStatusCode?: number }
}

/** Converts an error to the client's response. Returns null for an internal error of the service. */
export function toRefusal(error: Error & { code?: string; statusCode?: number }): Refusal | null {
  if (error instanceof Refusal) return error
  const ofRules = isStoreError(error) && RULE_ERROR_CODES[error.code]
  if (ofRules) {
    const { code = '', ...detail } = (error.detail ?? {}) as { code?: string }
    return new Refusal(code in REFUSALS ? (code as RefusalCode) : ofRules, error.message, detail)
  }
  const full = (error instanceof DbError && error.kind === 'full') || error.code === 'ENOSPC'
  if (full)
    return new Refusal('capacity_reached', 'The server has no room left. Your changes stay on your computer.')
  const away = error instanceof DbError ? ['met', 'away'].includes(error.kind) : isStoreUnavailable(error)
  if (away) return new Refusal('busy', 'The server is busy. Try again in a moment.')
  // The call stack overflows only with very deeply nested data from a client.
  if (error instanceof RangeError && /call stack/.test(error.message))
    return new Refusal('invalid', 'That is nested too deep')
  if (error.statusCode === 413) return new Refusal('too_large', 'That is too large')
  if (error.statusCode && error.statusCode < 500) return new Refusal('invalid', error.message)
  return null
}
