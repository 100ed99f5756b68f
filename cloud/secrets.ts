import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hash, verify } from '@node-rs/argon2'
import { randomLettersAndDigits } from '../src/shared/cloud/keys.ts'
import { isValidMasterKey, SettingError } from './settings.ts'

export const randomCharacters = (length: number): string =>
  randomLettersAndDigits(length, (bytes) => crypto.getRandomValues(bytes))

/**
 * Returns the hash of a token or code. Only this hash is stored, not the secret itself. A fast hash is safe here,
 * because these secrets are long and random.
 */
export const hashSecret = (secret: string): string => createHash('sha256').update(secret).digest('hex')

const HASH_OPTIONS = { memoryCost: 19 * 1024, timeCost: 2, parallelism: 1 }

/** Hashes a password. This is slow on purpose, because users may choose passwords that can be guessed. */
export const hashPassword = (password: string): Promise<string> => hash(password, HASH_OPTIONS)

let dummyHash: Promise<string> | undefined
/**
 * Checks a password. This takes equally long if no hash is stored, so that the response time doesn't reveal whether an
 * account exists.
 */
export async function verifyPassword(
  password: string,
  storedHash: string | null | undefined,
): Promise<boolean> {
  dummyHash ??= hashPassword(randomCharacters(20))
  const fits = await verify(storedHash ?? (await dummyHash), password)
  return fits && Boolean(storedHash)
}

/** Signs and encrypts data with the service's master key. */
export interface Vault {
  /** Identifies the master key without revealing anything about it */
  readonly keyName: string
  /**
   * Returns a signed text that contains the data and is valid until `expiresAt`. `check` accepts the text only for the
   * same `purpose`, so that it can't be used for anything else.
   */
  sign(purpose: string, data: unknown, expiresAt: number): string
  /**
   * Returns the data of a signed text. Returns null if the text was forged or changed, has expired, or has another
   * purpose.
   */
  check<T>(purpose: string, text: string, now: number): T | null
  /** Encrypts a secret that the service must be able to read again. For all other secrets, store a hash. */
  encrypt(text: string): string
  open(sealed: string): string
}

export async function openVault(folder: string, masterKey: string | null): Promise<Vault> {
  const key = Buffer.from(masterKey ?? (await readOrCreateKey(join(folder, 'key'))), 'hex')
  // Identifies the master key. It is stored with everything that the key encrypts, so that the key can be replaced one
  // day.
  const name = hashSecret(`name of ${key.toString('hex')}`).slice(0, 8)
  const mac = (purpose: string, body: string) =>
    createHmac('sha256', key).update(`${purpose}\n${body}`).digest('base64url')

  return {
    keyName: name,
    sign(purpose, data, expiresAt) {
      const body = Buffer.from(JSON.stringify([expiresAt, data])).toString('base64url')
      return `${body}.${mac(purpose, body)}`
    },
    check(purpose, text, now) {
      const [body, signature = ''] = text.split('.')
      const [given, right] = [Buffer.from(signature), Buffer.from(mac(purpose, body))]
      if (given.length !== right.length || !timingSafeEqual(given, right)) return null
      const [expiresAt, data] = JSON.parse(Buffer.from(body, 'base64url').toString())
      return expiresAt > now ? data : null
    },
    encrypt(text) {
      const nonce = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return `${name}.${Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64url')}`
    },
    open(text) {
      const [by, body] = text.split('.')
      if (by !== name) throw new Error('Sealed with another key')
      const bytes = Buffer.from(body, 'base64url')
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
      decipher.setAuthTag(bytes.subarray(12, 28))
      return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString()
    },
  }
}

async function readOrCreateKey(path: string): Promise<string> {
  try {
    const key = (await readFile(path, 'utf8')).trim()
    // Check the key's format. An empty key would work too, but then anybody could forge signatures.
    if (isValidMasterKey(key)) return key
    throw new SettingError(
      `${path} holds no key any more. Put back a copy of it: without it nobody with a second factor can log in. Where nobody has one, delete the file and start again.`,
    )
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const key = randomBytes(32).toString('hex')
    // Write to a temporary file first. Even on a full disk, the key file is then either complete or missing.
    await writeFile(`${path}.new`, key, { mode: 0o600, flush: true })
    await rename(`${path}.new`, path)
    return key
  }
}
