import { createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'

/**
 * HTTP header with which a client asks a server to prove that it belongs to this application. The client sends its
 * token only after that.
 */
export const PROOF_HEADER = 'quorix-proof'

export const createToken = (): string => randomBytes(24).toString('base64url')

/**
 * Computes the server's proof that it knows the token. `challenge` is a random text from the client. The proof doesn't
 * reveal the token, and can't be used to obtain the token of a connected program.
 */
export const createServerProof = (token: string, port: number, challenge: string): string =>
  createHmac('sha256', token).update(`listens on ${port}: ${challenge}`).digest('base64url')

/**
 * Whether our own server is listening on a port. Another program can't compute the right proof, because it doesn't know
 * the token.
 */
export async function isOurServer(port: number, token: string, timeoutMs: number): Promise<boolean> {
  const asked = randomUUID()
  const signal = AbortSignal.timeout(timeoutMs)
  const answer = await fetch(`http://127.0.0.1:${port}/mcp`, {
    headers: { [PROOF_HEADER]: asked },
    redirect: 'error',
    signal,
  }).catch(() => null)
  answer?.body?.cancel().catch(() => {})
  return answer?.headers.get(PROOF_HEADER) === createServerProof(token, port, asked)
}

/**
 * Compares two secrets. For texts of equal length this always takes the same time, so that an attacker can't guess a
 * secret piece by piece.
 */
export function isSameSecret(given: string, secret: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(secret)]
  return one.length === other.length && timingSafeEqual(one, other)
}
