import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { Refusal } from '../refusal.ts'
import { randomCharacters, type Vault } from '../secrets.ts'
import { type Db, firstRow } from './db.ts'

/**
 * The keys with which organisations' files are encrypted. They are stored in the database, encrypted with the master
 * key.
 */
export interface DataKeyStore {
  keyNamed(name: string): Promise<Buffer>
  /**
   * Encrypts data with the key called `name`. `place` says where the data will be stored, and `open` can decrypt it
   * only with the same `place`.
   */
  encrypt(name: string, place: string, bytes: Uint8Array): Promise<Uint8Array>
  open(name: string, place: string, bytes: Uint8Array): Promise<Uint8Array>
}

const NONCE_BYTES = 12
const TAG_BYTES = 16
/** Number of bytes that encryption adds. */
export const ENCRYPTION_BYTES = NONCE_BYTES + TAG_BYTES

export function createDataKeyStore(db: Db, vault: Vault): DataKeyStore {
  const known = new Map<string, Buffer>()
  async function named(name: string) {
    const held = known.get(name)
    if (held) return held
    const row = await firstRow(
      db.all<{ sealed: string }>('SELECT sealed FROM data_keys WHERE name = $1', [name]),
    )
    try {
      const key = Buffer.from(vault.open(row!.sealed), 'hex')
      known.set(name, key)
      return key
    } catch {
      throw new Refusal('key_unavailable', 'This organization’s key can’t be reached. Try again later.')
    }
  }

  return {
    keyNamed: named,
    async encrypt(name, place, bytes) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', await named(name), nonce).setAAD(Buffer.from(place))
      const sealed = Buffer.concat([cipher.update(bytes), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed])
    },
    async open(name, place, bytes) {
      const decipher = createDecipheriv('aes-256-gcm', await named(name), bytes.subarray(0, NONCE_BYTES))
      decipher.setAAD(Buffer.from(place)).setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
      return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()])
    },
  }
}

/**
 * Whether all keys were encrypted with the current master key. A service with another one couldn't read them, and would
 * create new keys that the right master key can't decrypt.
 */
export const isRightMasterKey = async (db: Db, vault: Vault): Promise<boolean> =>
  (await db.all('SELECT name FROM data_keys WHERE sealed NOT LIKE $1 LIMIT 1', [`${vault.keyName}.%`]))
    .length === 0

/** Creates a key for an organisation and returns its name. */
export async function createDataKey(t: Db, vault: Vault, orgId: string): Promise<string> {
  const name = randomCharacters(8)
  await t.all('INSERT INTO data_keys (name, org_id, sealed) VALUES ($1, $2, $3)', [
    name,
    orgId,
    vault.encrypt(randomBytes(32).toString('hex')),
  ])
  return name
}
