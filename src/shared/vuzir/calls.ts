import { list, number, text } from '../calls/args.ts'
import { group, type } from '../calls/group.ts'

export interface VuzirUser {
  handle: string
  email: string
}
export interface VuzirStatus {
  connected: boolean
  /** Null when Vuzir told nothing of the token's owner. */
  user: VuzirUser | null
}

export type VuzirErrorCode =
  'offline' | 'rate-limited' | 'expired' | 'invalid-token' | 'no-access' | 'not-found' | 'failed' | 'no-token'

export interface VuzirFailure {
  ok: false
  error: VuzirErrorCode
  /** Seconds, when Vuzir says how long to wait. */
  retryAfter?: number
}
export type VuzirOutcome<Value> = { ok: true; value: Value } | VuzirFailure

export interface VuzirImages {
  images: { hash: string; bytes: Uint8Array }[]
  missing: string[]
}

export type VuzirProgress = (done: number, total: number) => void

const status = { answers: type<VuzirStatus>() }

/** The connection that brings the pictures of layers copied there. */
export const vuzirCalls = group('vuzir', ['editor', 'home'], {
  status,
  /** Rejected where the token can't be kept safely. */
  connect: { takes: { token: text() }, answers: type<VuzirOutcome<VuzirStatus>>() },
  disconnect: status,
  images: {
    from: ['editor'],
    /** `job` tells its progress from that of others. */
    takes: { job: number(), fileKey: text(), hashes: list(text()) },
    answers: type<VuzirOutcome<VuzirImages>>(),
  },
  onProgress: { from: ['editor'], tells: type<{ job: number; done: number; total: number }>() },
})
