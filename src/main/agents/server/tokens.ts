import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'

export const newToken = (): string => randomBytes(24).toString('base64url')

/**
 * Shows whoever knows the token that the server listens on a port, without telling it to others who ask. No program's
 * token comes out of it.
 */
export const proofOf = (token: string, port: number, asked: string): string =>
  createHmac('sha256', token).update(`listens on ${port}: ${asked}`).digest('base64url')

/** Takes the same time for every text of the secret's length, which is no secret. */
export function sameSecret(given: string, secret: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(secret)]
  return one.length === other.length && timingSafeEqual(one, other)
}
