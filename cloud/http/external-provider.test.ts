import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

/** The identity that the simulated identity provider returns for every user who logs in */
let person: Record<string, unknown> = {}
let asked = new URLSearchParams()
// A simulated identity provider. It also checks that the service follows the protocol.
let provider: Server
const said: string[] = []
let cloud: TestCloud

const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
const base64 = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

beforeAll(async () => {
  provider = createServer(async (request, response) => {
    const { port } = provider.address() as { port: number }
    const issuer = `http://127.0.0.1:${port}`
    const answer = (value: unknown, status = 200) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    if (request.url === '/.well-known/openid-configuration')
      return answer({
        issuer,
        authorization_endpoint: `${issuer}/login`,
        token_endpoint: `${issuer}/token`,
        jwks_uri: `${issuer}/keys`,
      })
    if (request.url === '/keys')
      return answer({
        keys: [{ ...publicKey.export({ format: 'jwk' }), kid: 'k', alg: 'RS256', use: 'sig' }],
      })
    let text = ''
    for await (const part of request) text += part
    const sent = new URLSearchParams(text)
    const challenge = createHash('sha256')
      .update(sent.get('code_verifier') ?? '')
      .digest('base64url')
    if (challenge !== asked.get('code_challenge') || sent.get('client_secret') !== 'its secret')
      return answer({ error: 'invalid_grant' }, 400)
    const now = Math.floor(Date.now() / 1000)
    const claims = {
      iss: issuer,
      aud: 'mirelo',
      iat: now,
      exp: now + 60,
      nonce: asked.get('nonce'),
      ...person,
    }
    const body = `${base64({ alg: 'RS256', kid: 'k' })}.${base64(claims)}`
    const signature = sign('sha256', Buffer.from(body), privateKey).toString('base64url')
    return answer({ access_token: 'a', token_type: 'bearer', id_token: `${body}.${signature}` })
  })
  await new Promise<void>((done) => provider.listen(0, '127.0.0.1', done))
  const { port } = provider.address() as { port: number }
  cloud = await startTestCloud({
    oidc: `http://mirelo:its%20secret@127.0.0.1:${port}`,
    printLine: (line) => said.push(line),
  })
})
afterAll(async () => {
  await cloud.stop()
  provider.close()
})

const query = { port: '4321', state: 'its state', challenge: 'c'.repeat(43), method: 'google' as const }

async function signInThroughProvider(as: Record<string, unknown>) {
  person = as
  const gone = await cloud.call(null, 'GET /auth/login', { query })
  asked = new URL(gone.headers.get('location') ?? '').searchParams
  const back = { state: asked.get('state') ?? '', code: 'any' }
  const came = await cloud.call(null, 'GET /auth/oidc', { query: back })
  const location = came.headers.get('location')
  return { status: came.status, back, to: location ? new URL(location).searchParams : null }
}
const emailOf = async (subject: string) =>
  (await cloud.service.db.all('SELECT email, name FROM users WHERE subject = $1', [subject]))[0]

it('creates an account for a user of the provider, and finds it again after their address has changed', async () => {
  const ada = { sub: '1', email: 'ada@example.com', email_verified: true, name: 'Ada' }
  const first = await signInThroughProvider(ada)
  expect([first.to?.get('state'), Boolean(first.to?.get('code'))]).toEqual(['its state', true])
  expect((await cloud.call(null, 'GET /auth/oidc', { query: first.back })).status).toBe(400)
  expect((await signInThroughProvider({ ...ada, email: 'new@example.com' })).to?.get('code')).toBeTruthy()
  expect(await emailOf('1')).toEqual({ email: 'ada@example.com', name: 'Ada' })
})

it('links an account with the same address only if both sides have confirmed the address', async () => {
  const owner = { sub: '2', email: 'Owner@example.com' }
  expect((await signInThroughProvider(owner)).to?.get('error')).toBe('email_unconfirmed')
  expect((await signInThroughProvider({ ...owner, email_verified: true })).to?.get('code')).toBeTruthy()
  expect(await emailOf('2')).toMatchObject({ email: 'owner@example.com' })
  // At the identity provider, the address now belongs to another person.
  const next = { ...owner, sub: '3', email_verified: true }
  expect((await signInThroughProvider(next)).to?.get('error')).toBe('email_unconfirmed')
})

it('rejects a response that belongs to another request', async () => {
  const { status, back } = await signInThroughProvider({ sub: '4', nonce: 'another' })
  expect([status, said.length]).toEqual([503, 1])
  expect(said[0]).not.toContain(back.state)
  expect(await emailOf('4')).toBeUndefined()
})
