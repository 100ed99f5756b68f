/** What pages ask of the connection to Vuzir. */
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

export interface VuzirCalls {
  status(): Promise<VuzirStatus>
  /** Rejected where the token can't be kept safely. */
  connect(token: string): Promise<VuzirOutcome<VuzirStatus>>
  disconnect(): Promise<VuzirStatus>
}
export interface EditorVuzirCalls extends VuzirCalls {
  images(
    fileKey: string,
    hashes: readonly string[],
    onProgress?: VuzirProgress,
  ): Promise<VuzirOutcome<VuzirImages>>
}
