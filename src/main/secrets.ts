/**
 * Encrypts secrets that are stored in files, with a key from the system's key store. Secrets are never written
 * unencrypted.
 */
import { t } from '../shared/i18n/index.ts'
import type { KeyStore } from './platform/types.ts'

export interface SealOptions {
  keys: KeyStore
  warn?: (text: string) => void
  /** How long the key store may take before a warning is logged, in ms. */
  slowMs?: number
}

const SEALED = 'enc:'
/** Prefix of unencrypted secrets in files of earlier versions. They are read, but no longer written. */
const CLEAR = 'raw:'
const SLOW_MS = 5000

/**
 * Waits for the key store, and logs a warning if that takes long: the system may be asking the user for access in a
 * window that is easily overlooked.
 */
async function patiently<Value>(
  what: string,
  work: () => Promise<Value>,
  { warn = console.warn, slowMs = SLOW_MS }: Omit<SealOptions, 'keys'> = {},
): Promise<Value> {
  const text = `[keychain] still waiting for the keychain to ${what} — macOS may be asking to allow access to “QuorixV2 Safe Storage”`
  const timer = setTimeout(() => warn(text), slowMs)
  timer.unref()
  try {
    return await work()
  } finally {
    clearTimeout(timer)
  }
}

/**
 * Encrypts a secret for storage in a file. Throws if no key store is available, and then the secret must not be stored
 * at all.
 */
export async function sealAsync(secret: string, options: SealOptions): Promise<string> {
  const { keys } = options
  const what = 'seal a secret'
  if (!(await patiently(what, () => keys.available(), options).catch(() => false))) {
    throw new Error(t('This can’t be saved: your system’s key store isn’t available to encrypt it.'))
  }
  const bytes = await patiently(what, () => keys.encrypt(secret), options)
  return SEALED + Buffer.from(bytes).toString('base64')
}

/**
 * Decrypts a secret from a file. Returns null if the value isn't an encrypted secret, or if this user can't decrypt it
 * on this device.
 */
export async function unsealAsync(value: unknown, options: SealOptions): Promise<string | null> {
  if (typeof value !== 'string') return null
  if (value.startsWith(CLEAR)) return value.slice(CLEAR.length)
  if (!value.startsWith(SEALED)) return null
  const bytes = Buffer.from(value.slice(SEALED.length), 'base64')
  return patiently('read a secret', () => options.keys.decrypt(bytes), options).catch(() => null)
}
