/**
 * Encrypts secrets that are stored in files, with a key from the system's key store. Secrets are never written
 * unencrypted.
 */
import { t } from '../shared/i18n/index.ts'
import type { KeyStore } from './platform/types.ts'

export interface SecretOptions {
  keys: KeyStore
  warn?: (text: string) => void
  /** How long the key store may take before a warning is logged, in ms. */
  slowMs?: number
}

const ENCRYPTED_PREFIX = 'enc:'
/** Prefix of unencrypted secrets. Earlier versions wrote them, and they can still be read. */
const UNENCRYPTED_PREFIX = 'raw:'
const SLOW_MS = 5000

/**
 * Waits for the key store, and logs a warning if that takes long: the system may be asking the user for access in a
 * window that is easily overlooked.
 */
async function withSlowKeychainWarning<Value>(
  action: string,
  accessKeychain: () => Promise<Value>,
  { warn = console.warn, slowMs = SLOW_MS }: Omit<SecretOptions, 'keys'> = {},
): Promise<Value> {
  const text = `[keychain] still waiting for the keychain to ${action} — macOS may be asking to allow access to “QuorixV2 Safe Storage”`
  const timer = setTimeout(() => warn(text), slowMs)
  timer.unref()
  try {
    return await accessKeychain()
  } finally {
    clearTimeout(timer)
  }
}

/**
 * Encrypts a secret for storage in a file. Throws if no key store is available. The secret must not be stored at all
 * then.
 */
export async function encryptSecret(secret: string, options: SecretOptions): Promise<string> {
  const { keys } = options
  const what = 'seal a secret'
  if (!(await withSlowKeychainWarning(what, () => keys.available(), options).catch(() => false))) {
    throw new Error(t('This can’t be saved: your system’s key store isn’t available to encrypt it.'))
  }
  const bytes = await withSlowKeychainWarning(what, () => keys.encrypt(secret), options)
  return ENCRYPTED_PREFIX + Buffer.from(bytes).toString('base64')
}

/**
 * Decrypts a secret from a file. Returns null if the value isn't an encrypted secret, or if this user can't decrypt it
 * on this device.
 */
export async function decryptSecret(storedValue: unknown, options: SecretOptions): Promise<string | null> {
  if (typeof storedValue !== 'string') return null
  if (storedValue.startsWith(UNENCRYPTED_PREFIX)) return storedValue.slice(UNENCRYPTED_PREFIX.length)
  if (!storedValue.startsWith(ENCRYPTED_PREFIX)) return null
  const bytes = Buffer.from(storedValue.slice(ENCRYPTED_PREFIX.length), 'base64')
  return withSlowKeychainWarning('read a secret', () => options.keys.decrypt(bytes), options).catch(
    () => null,
  )
}
