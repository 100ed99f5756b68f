import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type { KeyStore } from './types.ts'

/** Name of the entry in the user's key store. The system shows it when it asks the user for access. */
const SERVICE = 'QuorixV2 Safe Storage'
/** Account name of the entry in the user's key store. */
const ACCOUNT = 'QuorixV2'

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** The entry in the user's key store that contains the encryption key. */
export interface KeyEntry {
  /** Returns null if there is no key yet. Rejects while the key store is locked or unavailable. */
  getSecret(): Promise<ArrayLike<number> | null>
  setSecret(secret: Uint8Array): Promise<void>
}

function openSystemEntry(): KeyEntry {
  // This native module can't be bundled, and is missing on some systems. It is therefore loaded at run time.
  const load = createRequire(import.meta.url)
  const { AsyncEntry } = load('@napi-rs/keyring') as {
    AsyncEntry: new (service: string, account: string, options: object) => KeyEntry
  }
  // Don't use the Linux kernel's keyring. It forgets the key when the session ends, and everything encrypted with it
  // would be lost.
  return new AsyncEntry(SERVICE, ACCOUNT, { linux: { store: 'secret-service' } })
}

/** Creates an object that encrypts texts. The key is in the system's key store, which only this user can access. */
export function openKeyStore(openEntry: () => KeyEntry = openSystemEntry): KeyStore {
  let opened: Promise<Buffer> | null = null
  const key = () => {
    // Calls at the same time share one promise, so that only one key is created.
    opened ??= readOrCreateKey(openEntry).catch((error) => {
      opened = null
      throw error
    })
    return opened
  }
  return {
    available: () =>
      key().then(
        () => true,
        () => false,
      ),
    async encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv(CIPHER, await key(), nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed])
    },
    async decrypt(bytes) {
      const at = NONCE_BYTES + TAG_BYTES
      const options = { authTagLength: TAG_BYTES }
      const decipher = createDecipheriv(CIPHER, await key(), bytes.subarray(0, NONCE_BYTES), options)
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, at))
      return Buffer.concat([decipher.update(bytes.subarray(at)), decipher.final()]).toString('utf8')
    },
  }
}

async function readOrCreateKey(openEntry: () => KeyEntry): Promise<Buffer> {
  const entry = openEntry()
  const kept = await entry.getSecret()
  if (kept?.length === KEY_BYTES) return Buffer.from(kept)
  // A key of another length was stored by another program and must not be replaced.
  if (kept) throw new Error('the key store holds another key under this name')
  const made = randomBytes(KEY_BYTES)
  await entry.setSecret(made)
  return made
}

/**
 * Creates a key store in memory. Its key is lost when the application ends, unless a key is given as a hexadecimal
 * text.
 */
export function createInMemoryKeyStore(hexKey = ''): KeyStore {
  let kept: Uint8Array | null = hexKey ? Buffer.from(hexKey, 'hex') : null
  return openKeyStore(() => ({
    getSecret: async () => kept,
    async setSecret(secret) {
      kept = secret
    },
  }))
}
