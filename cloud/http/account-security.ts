/*
 * Serves the two-factor settings and access tokens of the user who makes the request. The
 * two-factor handlers pass the caller and the code to the account functions, while the token
 * handlers work on `api_tokens` directly. Each token query is bound to the caller's ID, and rows
 * leave through one conversion that picks the public fields.
 */
import type { TokenInfo } from '../../src/shared/cloud/records.ts'
import {
  generateRecoveryCodes,
  recoveryCodesLeft,
  redeemTwoFactorCode,
  startTwoFactorSetup,
  turnOnTwoFactor,
} from '../accounts/two-factor.ts'
import { notFound } from '../refusal.ts'
import { hashSecret, randomCharacters } from '../secrets.ts'
import type { RouteGroup } from './checked-routes.ts'

const DAY_MS = 24 * 60 * 60 * 1000

interface TokenRow {
  id: string
  description: string
  scopes: string
  created_at: number
  expires_at: number | null
  last_used_at: number | null
}

/** Registers the routes for an account's two-factor login and its access tokens for external programs. */
export const registerAccountSecurity: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /me/two-factor', async ({ caller }) => {
    // `null` means that two-factor login is off. Zero means that it is on with no codes left, so
    // both report 0 codes and only `enabled` tells them apart.
    const left = await recoveryCodesLeft(service, caller.user.id)
    return { enabled: left !== null, recoveryCodesLeft: left ?? 0 }
  })
  serve('POST /me/two-factor/setup', ({ caller }) => startTwoFactorSetup(service, caller.user))
  serve('POST /me/two-factor/enable', async ({ caller, body }) => ({
    recoveryCodes: await turnOnTwoFactor(service, caller.user.id, body.code),
  }))
  serve('POST /me/two-factor/recovery-codes', async ({ caller, body }) => {
    // The codes are generated first because redeeming takes their hashes. If it throws, the new
    // codes are never returned.
    const { codes, hashes } = await generateRecoveryCodes()
    await redeemTwoFactorCode(service, caller.user.id, body.code, { hashes })
    return { recoveryCodes: codes }
  })
  serve('DELETE /me/two-factor', async ({ caller, body }) => {
    await redeemTwoFactorCode(service, caller.user.id, body.code, 'end')
    return {}
  })

  serve('GET /me/tokens', async ({ caller }) => {
    const rows = await db.all<TokenRow>(
      `SELECT id, description, scopes, created_at, expires_at, last_used_at FROM api_tokens
       WHERE user_id = $1 ORDER BY created_at DESC`,
      [caller.user.id],
    )
    return { tokens: rows.map(toTokenInfo) }
  })
  serve('POST /me/tokens', async ({ caller, body }) => {
    // This response is the only place with the readable token, because the row stores just its
    // hash.
    const token = randomCharacters(43)
    const now = service.now()
    const [row] = await db.all<TokenRow>(
      `INSERT INTO api_tokens (hash, id, user_id, description, scopes, created_at, expires_at)
       VALUES ($1, $2, $3, $4, $5, $6, $7) RETURNING *`,
      [
        hashSecret(token),
        randomCharacters(16),
        caller.user.id,
        body.description,
        JSON.stringify(body.scopes),
        now,
        now + body.expiresInDays * DAY_MS,
      ],
    )
    return { token, info: toTokenInfo(row) }
  })
  serve('DELETE /me/tokens/:id', async ({ caller, params }) => {
    // Another user's token ID matches no row, so it gets the same answer as an unknown ID.
    const gone = await db.all('DELETE FROM api_tokens WHERE id = $1 AND user_id = $2 RETURNING id', [
      params.id,
      caller.user.id,
    ])
    if (gone.length === 0) throw notFound()
    return {}
  })
}

/**
 * `RETURNING *` also yields the hash, so copy fields by name here and don't spread the row.
 */
const toTokenInfo = (row: TokenRow): TokenInfo => ({
  id: row.id,
  description: row.description,
  scopes: JSON.parse(row.scopes),
  createdAt: row.created_at,
  expiresAt: row.expires_at,
  lastUsedAt: row.last_used_at,
})
