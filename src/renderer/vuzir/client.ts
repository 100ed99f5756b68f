import type {
  VuzirImages,
  VuzirOutcome,
  VuzirProgress,
  VuzirStatus,
  VuzirUser,
} from '../../shared/vuzir/calls.ts'
import {
  fetchVuzirImages,
  loadVuzirUser,
  looksLikeVuzirToken,
  VUZIR_API,
  type VuzirService,
} from '../../shared/vuzir/rest.ts'
import { bridgeFor } from '../files/desktop.ts'

export interface VuzirClient {
  kind: 'desktop' | 'web'
  status(): Promise<VuzirStatus>
  /** Rejects if the token can't be stored securely. */
  connect(token: string): Promise<VuzirOutcome<VuzirStatus>>
  disconnect(): Promise<VuzirStatus>
  images(
    fileKey: string,
    hashes: readonly string[],
    onProgress?: VuzirProgress,
  ): Promise<VuzirOutcome<VuzirImages>>
}

/** Notifies the page's components when the user connects or disconnects. */
const changes = new EventTarget()
export function onVuzirChange(listener: () => void): () => void {
  changes.addEventListener('change', listener)
  return () => changes.removeEventListener('change', listener)
}

function notifyChange<T>(answer: T): T {
  changes.dispatchEvent(new Event('change'))
  return answer
}

let jobs = 0

/**
 * Returns the client for the user's Vuzir account. In the desktop application, the main process stores the token and
 * sends the requests. In a browser, the page does both, and the token is lost when its tab is closed.
 */
export function getVuzirClient(): VuzirClient {
  const editor = bridgeFor.editor()?.vuzir
  const calls = editor ?? bridgeFor.home()?.vuzir
  if (!calls) return createWebVuzirClient(sessionStorage)
  return {
    kind: 'desktop',
    status: () => calls.status(),
    connect: (token) => calls.connect({ token }).then(notifyChange),
    disconnect: () => calls.disconnect().then(notifyChange),
    async images(fileKey, hashes, onProgress) {
      if (!editor) return { ok: false, error: 'failed' }
      const job = ++jobs
      const off = editor.onProgress((at) => at.job === job && onProgress?.(at.done, at.total))
      return editor.images({ job, fileKey, hashes: [...hashes] }).finally(off)
    },
  }
}

const WEB_TOKEN_KEY = 'vuzir-connection'
const DISCONNECTED = { connected: false, user: null }

interface StoredConnection {
  token: string
  user: VuzirUser | null
}

export function createWebVuzirClient(
  storage: Storage,
  service: VuzirService = { api: VUZIR_API, fetch: (...request) => fetch(...request) },
): VuzirClient {
  // The connection, in case the browser doesn't allow session storage. It then lasts only as long as this client.
  let own: StoredConnection | null = null
  const read = (): StoredConnection | null => {
    try {
      const kept = JSON.parse(storage.getItem(WEB_TOKEN_KEY) ?? 'null') as StoredConnection | null
      return kept && looksLikeVuzirToken(String(kept.token)) ? kept : own
    } catch {
      return own
    }
  }
  return {
    kind: 'web',
    async status() {
      const kept = read()
      return kept ? { connected: true, user: kept.user ?? null } : DISCONNECTED
    },
    async connect(given) {
      const token = given.trim()
      const me = await loadVuzirUser(service, token)
      if (!me.ok) return me
      own = { token, user: me.value }
      try {
        storage.setItem(WEB_TOKEN_KEY, JSON.stringify(own))
      } catch {}
      return notifyChange({ ok: true, value: { connected: true, user: me.value } })
    },
    async disconnect() {
      own = null
      try {
        storage.removeItem(WEB_TOKEN_KEY)
      } catch {}
      return notifyChange(DISCONNECTED)
    },
    async images(fileKey, hashes, onProgress) {
      const kept = read()
      if (!kept) return { ok: false, error: 'no-token' }
      return fetchVuzirImages(service, kept.token, fileKey, hashes, { onProgress })
    },
  }
}
