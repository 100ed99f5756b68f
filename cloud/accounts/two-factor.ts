import { Secret, TOTP } from 'otpauth'
import { COUNTS, TRIES } from '../../src/shared/cloud/limits.ts'
import { enforceAttemptLimit, resetAttempts } from '../counters.ts'
import { firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { hashPassword, hashSecret, verifyPassword } from '../secrets.ts'
import type { Service } from '../service.ts'

/** The decrypted content of the column `users.two_factor`. */
interface TwoFactor {
  secret: string
  /** The time step of the last code that was used. Each code can be used only once. */
  step: number
  /** Hashes of the recovery codes that haven't been used */
  recovery: string[]
}

/** How long users may take to scan the key and enter its first code, in ms. */
const SETUP_MS = 30 * 60 * 1000

async function encryptedStateOf({ db }: Service, userId: string): Promise<string | null> {
  const sql = 'SELECT two_factor FROM users WHERE id = $1'
  return (await firstRow(db.all<{ two_factor: string | null }>(sql, [userId])))?.two_factor ?? null
}

/** Returns how many recovery codes are left, or null if two-factor login is off. */
export async function recoveryCodesLeft(service: Service, userId: string): Promise<number | null> {
  const sealed = await encryptedStateOf(service, userId)
  return sealed === null ? null : (JSON.parse(service.vault.open(sealed)) as TwoFactor).recovery.length
}

/**
 * Creates a new key for the user's authenticator app. Two-factor login stays off until the user has sent a code from
 * the app to `turnOnTwoFactor`.
 */
export async function startTwoFactorSetup(service: Service, user: { id: string; email: string }) {
  if (await encryptedStateOf(service, user.id)) throw alreadyOnError()
  const secret = new Secret()
  await service.db.all(
    `INSERT INTO codes (hash, kind, user_id, data, expires_at) VALUES ($1, 'two-factor', $2, $3, $4)
     ON CONFLICT (hash) DO UPDATE SET data = excluded.data, expires_at = excluded.expires_at`,
    [
      hashSecret(`two-factor of ${user.id}`),
      user.id,
      JSON.stringify(service.vault.encrypt(secret.base32)),
      service.now() + SETUP_MS,
    ],
  )
  const otpauthUrl = new TOTP({ issuer: 'Mirelo', label: user.email, secret }).toString()
  return { otpauthUrl, secret: secret.base32 }
}

/**
 * Turns on two-factor login and returns the recovery codes. They can't be shown again, because only their hashes are
 * stored.
 */
export async function turnOnTwoFactor(service: Service, userId: string, code: string): Promise<string[]> {
  await countCodeAttempt(service, userId)
  const { db, vault } = service
  const key = hashSecret(`two-factor of ${userId}`)
  const waiting = await firstRow(
    db.all<{ data: string }>('SELECT data FROM codes WHERE hash = $1 AND expires_at > $2', [
      key,
      service.now(),
    ]),
  )
  if (!waiting) throw new Refusal('setup_expired', 'This setup expired. Start again.')
  const secret = vault.open(JSON.parse(waiting.data))
  const step = findTotpTimeStep(service, secret, code)
  if (step === null) throw wrongCodeError()
  const recovery = await generateRecoveryCodes()
  await db.tx(async (t) => {
    const sealed = vault.encrypt(
      JSON.stringify({ secret, step, recovery: recovery.hashes } satisfies TwoFactor),
    )
    // If the request is sent twice, the second one must not replace the recovery codes that the first one has returned.
    const on = await t.all(
      'UPDATE users SET two_factor = $2 WHERE id = $1 AND two_factor IS NULL RETURNING id',
      [userId, sealed],
    )
    if (on.length === 0) throw alreadyOnError()
    await t.all('DELETE FROM codes WHERE hash = $1', [key])
  })
  await resetAttempts(service, `user:${userId}`, 'two-factor')
  return recovery.codes
}

/**
 * Checks a code of the authenticator app or a recovery code, each of which can be used only once. `twoFactorChange`
 * says whether two-factor login stays on, is turned off, or gets new recovery codes.
 */
export async function redeemTwoFactorCode(
  service: Service,
  userId: string,
  code: string,
  twoFactorChange: 'keep' | 'end' | { hashes: string[] } = 'keep',
): Promise<void> {
  await countCodeAttempt(service, userId)
  const sealed = await encryptedStateOf(service, userId)
  const next = sealed && (await stateAfterUsingCode(service, JSON.parse(service.vault.open(sealed)), code))
  if (!next) throw wrongCodeError()
  if (typeof twoFactorChange === 'object') next.recovery = twoFactorChange.hashes
  // If the same code is sent twice at the same time, the second request finds a changed value and is refused.
  const used = await service.db.all(
    'UPDATE users SET two_factor = $3 WHERE id = $1 AND two_factor = $2 RETURNING id',
    [userId, sealed, twoFactorChange === 'end' ? null : service.vault.encrypt(JSON.stringify(next))],
  )
  if (used.length === 0) throw wrongCodeError()
  await resetAttempts(service, `user:${userId}`, 'two-factor')
}

/** Returns the new state after a code was used, or null if the code is wrong. */
async function stateAfterUsingCode(
  service: Service,
  state: TwoFactor,
  code: string,
): Promise<TwoFactor | null> {
  const step = findTotpTimeStep(service, state.secret, code, state.step)
  if (step !== null) return { ...state, step }
  const plain = normalizeCode(code)
  if (plain.length !== RECOVERY_LENGTH) return null
  for (const hash of state.recovery)
    if (await verifyPassword(plain, hash))
      return { ...state, recovery: state.recovery.filter((h) => h !== hash) }
  return null
}

/**
 * Returns the time step to which a code belongs, or null if it is wrong or not later than `lastStep`. The steps before
 * and after the current one are accepted as well, because clocks may differ by half a minute.
 */
function findTotpTimeStep(service: Service, secret: string, code: string, lastStep = 0): number | null {
  const token = code.replace(/\s/g, '')
  const timestamp = service.now()
  const totp = new TOTP({ secret: Secret.fromBase32(secret) })
  const distance = totp.validate({ token, timestamp, window: 1, afterCounter: lastStep })
  return distance === null ? null : TOTP.counter({ timestamp }) + distance
}

const RECOVERY_LENGTH = 8
const normalizeCode = (code: string) => code.toUpperCase().replace(/[^A-Z2-7]/g, '')

/** Creates recovery codes such as "ABCD-2345". They contain no characters that look alike. */
export async function generateRecoveryCodes(): Promise<{ codes: string[]; hashes: string[] }> {
  const plain = Array.from({ length: COUNTS.recoveryCodes }, () => new Secret({ size: 5 }).base32)
  return {
    codes: plain.map((code) => `${code.slice(0, 4)}-${code.slice(4)}`),
    hashes: await Promise.all(plain.map(hashPassword)),
  }
}

const countCodeAttempt = (service: Service, userId: string) =>
  enforceAttemptLimit(service, `user:${userId}`, 'two-factor', TRIES.twoFactor.each, TRIES.twoFactor.window)

const alreadyOnError = () => new Refusal('already', 'Two-factor authentication is on already')

const wrongCodeError = () =>
  new Refusal('two_factor_invalid', 'That code didn’t work. Try again.', { field: 'code' })
