import { createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'

/** Asks whether it is us, before anybody tells a token. */
export const PROOF_HEADER = 'quorix-proof'

export const newToken = (): string => randomBytes(24).toString('base64url')

/**
 * Shows whoever knows the token that the server listens on a port, without telling it to others who ask. No program's
 * token comes out of it.
 */
export const proofOf = (token: string, port: number, asked: string): string =>
  createHmac('sha256', token).update(`listens on ${port}: ${asked}`).digest('base64url')

/** Whether the server of that token listens there: one that has no such proof may be anybody's. */
export async function givesProof(port: number, token: string, patienceMs: number): Promise<boolean> {
  const asked = randomUUID()
  const signal = AbortSignal.timeout(patienceMs)
  const answer = await fetch(`http://127.0.0.1:${port}/mcp`, {
    headers: { [PROOF_HEADER]: asked },
    redirect: 'error',
    signal,
  }).catch(() => null)
  answer?.body?.cancel().catch(() => {})
  return answer?.headers.get(PROOF_HEADER) === proofOf(token, port, asked)
}

/** Takes the same time for every text of the secret's length, which is no secret. */
export function sameSecret(given: string, secret: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(secret)]
  return one.length === other.length && timingSafeEqual(one, other)
}
