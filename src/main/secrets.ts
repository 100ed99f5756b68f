/** Secrets in our files: encrypted by the system's key store, never written in clear. */
import { t } from '../shared/i18n/index.ts'
import type { KeyStore } from './platform/types.ts'

export interface SealOptions {
  keys: KeyStore
  warn?: (text: string) => void
  /** A call that takes longer is told of. */
  slowMs?: number
}

const SEALED = 'enc:'
/** Older files may hold it; it is read and never written. */
const CLEAR = 'raw:'
const SLOW_MS = 5000

/** The system may keep the call waiting while it asks the user, in a window that is easily overlooked. */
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

/** The text to keep in a file. Fails where there is no key store: then the secret must not be kept at all. */
export async function sealAsync(secret: string, options: SealOptions): Promise<string> {
  const { keys } = options
  const what = 'seal a secret'
  if (!(await patiently(what, () => keys.available(), options).catch(() => false))) {
    throw new Error(t('This can’t be saved: your system’s key store isn’t available to encrypt it.'))
  }
  const bytes = await patiently(what, () => keys.encrypt(secret), options)
  return SEALED + Buffer.from(bytes).toString('base64')
}

/** Null for whatever holds no secret or can't be opened by this user on this machine. */
export async function unsealAsync(value: unknown, options: SealOptions): Promise<string | null> {
  if (typeof value !== 'string') return null
  if (value.startsWith(CLEAR)) return value.slice(CLEAR.length)
  if (!value.startsWith(SEALED)) return null
  const bytes = Buffer.from(value.slice(SEALED.length), 'base64')
  return patiently('read a secret', () => options.keys.decrypt(bytes), options).catch(() => null)
}
