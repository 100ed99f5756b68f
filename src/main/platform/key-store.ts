import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type { KeyStore } from './types.ts'

/** The entry in the user's key store, as the system names it when it asks for access. */
const SERVICE = 'QuorixV2 Safe Storage'
const ACCOUNT = 'QuorixV2'

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Where the one key lies that everything is encrypted with. */
export interface KeyEntry {
  /** Null when there is none yet; rejected while the store is locked or can't be reached. */
  getSecret(): Promise<ArrayLike<number> | null>
  setSecret(secret: Uint8Array): Promise<void>
}

function systemEntry(): KeyEntry {
  // native code, which no bundle can hold and some systems lack
  const load = createRequire(import.meta.url)
  const { AsyncEntry } = load('@napi-rs/keyring') as {
    AsyncEntry: new (service: string, account: string, options: object) => KeyEntry
  }
  // the kernel's own keyring forgets with the session: what it sealed would be lost
  return new AsyncEntry(SERVICE, ACCOUNT, { linux: { store: 'secret-service' } })
}

/** Texts are encrypted here; the system keeps the key, and gives it only to this user's login. */
export function openKeyStore(open: () => KeyEntry = systemEntry): KeyStore {
  let opened: Promise<Buffer> | null = null
  const key = () => {
    // two that ask at once must not make a key each
    opened ??= readKey(open).catch((error) => {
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

async function readKey(open: () => KeyEntry): Promise<Buffer> {
  const entry = open()
  const kept = await entry.getSecret()
  if (kept?.length === KEY_BYTES) return Buffer.from(kept)
  // whatever a key of another length belongs to, it isn't ours to replace
  if (kept) throw new Error('the key store holds another key under this name')
  const made = randomBytes(KEY_BYTES)
  await entry.setSecret(made)
  return made
}

/** One that forgets its key when the program ends, unless it was given one. */
export function passingKeyStore(given = ''): KeyStore {
  let kept: Uint8Array | null = given ? Buffer.from(given, 'hex') : null
  return openKeyStore(() => ({
    getSecret: async () => kept,
    async setSecret(secret) {
      kept = secret
    },
  }))
}
