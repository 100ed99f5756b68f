import { list, number, text } from '../calls/arguments.ts'
import { defineCallGroup, typed } from '../calls/call-group.ts'

export interface VuzirUser {
  handle: string
  email: string
}
export interface VuzirStatus {
  connected: boolean
  /** The owner of the token. Null if the service gave no information about them. */
  user: VuzirUser | null
}

export type VuzirErrorCode =
  'offline' | 'rate-limited' | 'expired' | 'invalid-token' | 'no-access' | 'not-found' | 'failed' | 'no-token'

export interface VuzirFailure {
  ok: false
  error: VuzirErrorCode
  /** How many seconds to wait before the next request, if the service says so. */
  retryAfter?: number
}
export type VuzirOutcome<Value> = { ok: true; value: Value } | VuzirFailure

export interface VuzirImages {
  images: { hash: string; bytes: Uint8Array }[]
  missing: string[]
}

export type VuzirProgress = (done: number, total: number) => void

const status = { result: typed<VuzirStatus>() }

/** Requests to the service from which the user has copied layers. It provides the images of these layers. */
export const vuzirCalls = defineCallGroup('vuzir', ['editor', 'home'], {
  status,
  /** Saves the access token. Fails if it can't be stored securely on this device. */
  connect: { args: { token: text() }, result: typed<VuzirOutcome<VuzirStatus>>() },
  disconnect: status,
  images: {
    from: ['editor'],
    /** `job` identifies the request in progress events. */
    args: { job: number(), fileKey: text(), hashes: list(text()) },
    result: typed<VuzirOutcome<VuzirImages>>(),
  },
  onProgress: { from: ['editor'], event: typed<{ job: number; done: number; total: number }>() },
})
