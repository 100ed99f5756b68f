import { Secret, TOTP } from 'otpauth'
import { COUNTS, TRIES } from '../../src/shared/cloud/limits.ts'
import { countTry, forgetTries } from '../counting.ts'
import { one } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { fingerprint, hashPassword, passwordFits } from '../secrets.ts'
import type { Service } from '../service.ts'

/** What `users.two_factor` seals. */
interface TwoFactor {
  secret: string
  /** The last time step whose code was used: each code counts once. */
  step: number
  /** Hashes of the recovery codes left. */
  recovery: string[]
}

/** ms to scan the key and type its first code. */
const SETUP = 30 * 60 * 1000

async function sealedOf({ db }: Service, userId: string): Promise<string | null> {
  const sql = 'SELECT two_factor FROM users WHERE id = $1'
  return (await one(db.all<{ two_factor: string | null }>(sql, [userId])))?.two_factor ?? null
}

/** Null while it is off. */
export async function recoveryCodesLeft(service: Service, userId: string): Promise<number | null> {
  const sealed = await sealedOf(service, userId)
  return sealed === null ? null : (JSON.parse(service.vault.open(sealed)) as TwoFactor).recovery.length
}

/** A new key for the authenticator app. It counts once `enable` got a code from it. */
export async function setUp(service: Service, user: { id: string; email: string }) {
  if (await sealedOf(service, user.id)) throw isOn()
  const secret = new Secret()
  await service.db.all(
    `INSERT INTO codes (hash, kind, user_id, data, expires_at) VALUES ($1, 'two-factor', $2, $3, $4)
     ON CONFLICT (hash) DO UPDATE SET data = excluded.data, expires_at = excluded.expires_at`,
    [
      fingerprint(`two-factor of ${user.id}`),
      user.id,
      JSON.stringify(service.vault.seal(secret.base32)),
      service.now() + SETUP,
    ],
  )
  const otpauthUrl = new TOTP({ issuer: 'Mirelo', label: user.email, secret }).toString()
  return { otpauthUrl, secret: secret.base32 }
}

/** Turns it on, and gives the recovery codes: nobody can read them again. */
export async function enable(service: Service, userId: string, code: string): Promise<string[]> {
  await countCode(service, userId)
  const { db, vault } = service
  const key = fingerprint(`two-factor of ${userId}`)
  const waiting = await one(
    db.all<{ data: string }>('SELECT data FROM codes WHERE hash = $1 AND expires_at > $2', [
      key,
      service.now(),
    ]),
  )
  if (!waiting) throw new Refusal('setup_expired', 'This setup expired. Start again.')
  const secret = vault.open(JSON.parse(waiting.data))
  const step = stepOf(service, secret, code)
  if (step === null) throw wrongCode()
  const recovery = await newRecoveryCodes()
  await db.tx(async (t) => {
    const sealed = vault.seal(JSON.stringify({ secret, step, recovery: recovery.hashes } satisfies TwoFactor))
    // sent twice, the second would make the recovery codes of the first worthless
    const on = await t.all(
      'UPDATE users SET two_factor = $2 WHERE id = $1 AND two_factor IS NULL RETURNING id',
      [userId, sealed],
    )
    if (on.length === 0) throw isOn()
    await t.all('DELETE FROM codes WHERE hash = $1', [key])
  })
  await forgetTries(service, `user:${userId}`, 'two-factor')
  return recovery.codes
}

/**
 * Takes a code of the app or a recovery code; each counts once. `then` says what becomes of the second factor:
 * it stays as it is, ends, or gets new recovery codes.
 */
export async function spendCode(
  service: Service,
  userId: string,
  code: string,
  then: 'keep' | 'end' | { hashes: string[] } = 'keep',
): Promise<void> {
  await countCode(service, userId)
  const sealed = await sealedOf(service, userId)
  const next = sealed && (await after(service, JSON.parse(service.vault.open(sealed)), code))
  if (!next) throw wrongCode()
  if (typeof then === 'object') next.recovery = then.hashes
  // whoever sent the same code at the same time finds another state, and is refused
  const used = await service.db.all(
    'UPDATE users SET two_factor = $3 WHERE id = $1 AND two_factor = $2 RETURNING id',
    [userId, sealed, then === 'end' ? null : service.vault.seal(JSON.stringify(next))],
  )
  if (used.length === 0) throw wrongCode()
  await forgetTries(service, `user:${userId}`, 'two-factor')
}

/** The state once a code was used; null where it doesn't fit. */
async function after(service: Service, now: TwoFactor, code: string): Promise<TwoFactor | null> {
  const step = stepOf(service, now.secret, code, now.step)
  if (step !== null) return { ...now, step }
  const plain = plainCode(code)
  if (plain.length !== RECOVERY_LENGTH) return null
  for (const hash of now.recovery)
    if (await passwordFits(plain, hash)) return { ...now, recovery: now.recovery.filter((h) => h !== hash) }
  return null
}

/** The time step a code belongs to, later than `last`; clocks may be half a minute apart. */
function stepOf(service: Service, secret: string, code: string, last = 0): number | null {
  const token = code.replace(/\s/g, '')
  const timestamp = service.now()
  const totp = new TOTP({ secret: Secret.fromBase32(secret) })
  const distance = totp.validate({ token, timestamp, window: 1, afterCounter: last })
  return distance === null ? null : TOTP.counter({ timestamp }) + distance
}

const RECOVERY_LENGTH = 8
const plainCode = (code: string) => code.toUpperCase().replace(/[^A-Z2-7]/g, '')

/** "ABCD-2345": letters and digits that nobody takes for another. */
export async function newRecoveryCodes(): Promise<{ codes: string[]; hashes: string[] }> {
  const plain = Array.from({ length: COUNTS.recoveryCodes }, () => new Secret({ size: 5 }).base32)
  return {
    codes: plain.map((code) => `${code.slice(0, 4)}-${code.slice(4)}`),
    hashes: await Promise.all(plain.map(hashPassword)),
  }
}

const countCode = (service: Service, userId: string) =>
  countTry(service, `user:${userId}`, 'two-factor', TRIES.twoFactor.each, TRIES.twoFactor.window)

const isOn = () => new Refusal('already', 'Two-factor authentication is on already')

const wrongCode = () =>
  new Refusal('two_factor_invalid', 'That code didn’t work. Try again.', { field: 'code' })
