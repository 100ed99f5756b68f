import { expect, test, vi } from 'vitest'
import type { EncryptedKeys } from '../../encrypted-keys.ts'
import { ConnectorTokens } from '../tokens.ts'
import { discoverAuthorizationServer } from './discover.ts'
import { listenForRedirect } from './redirect-listener.ts'
import { refreshTokens } from './sign-in.ts'
import { isResourceOfServer, parseBearerChallenge, requireSecureEndpoint } from './urls.ts'

const FAR = 'https://tickets.test/mcp'
const HERE = 'http://localhost:8080/mcp'

test.each([
  ['http://localhost:8080/token', undefined, true],
  ['http://[::1]:9000/authorize', undefined, true],
  ['https://a.test/token', FAR, true],
  ['http://a.test/token', FAR, false],
  ['https://ada:secret@a.test/token', FAR, false],
  // a server elsewhere can't refer to this device
  ['http://127.0.0.1:11434/api', FAR, false],
  ['https://127.0.0.2/', FAR, false],
  ['https://x.localhost/', FAR, false],
  ['http://127.0.0.1:11434/api', HERE, true],
])('%s, given by %s, is safe: %s', (address, from, isSafe) => {
  if (isSafe) expect(requireSecureEndpoint(address, from)).toBe(new URL(address).href)
  else expect(() => requireSecureEndpoint(address, from)).toThrow(/isn't on a secure address \((?!.*secret)/)
})

test.each([
  ['https://tickets.test', true],
  ['https://tickets.test/mcp', true],
  ['https://tickets.test/mc', false],
  ['https://tickets.test/mcp/more', false],
  ['https://bank.test', false],
  ['tickets', false],
])('a token for %s is valid for the connector: %s', (resource, may) =>
  expect(isResourceOfServer(resource, FAR)).toBe(may),
)

test('parses quoted and unquoted parameters of a challenge', () => {
  expect(parseBearerChallenge('Bearer realm="a, b", scope="x y",resource_metadata=https://a.test/m')).toEqual(
    {
      realm: 'a, b',
      scope: 'x y',
      resource_metadata: 'https://a.test/m',
    },
  )
})

/** Returns a simulated `fetch` that responds with the given JSON by URL, and with 404 for any other URL. */
const web = (pages: Record<string, object>) =>
  vi.fn(async (address: string | URL | Request) => {
    const page = pages[String(address)]
    return page ? Response.json(page) : new Response(null, { status: 404 })
  }) as unknown as typeof fetch
const RESOURCE = 'https://tickets.test/.well-known/oauth-protected-resource/mcp'
const server = (more: object = {}) => ({
  issuer: 'https://login.test',
  authorization_endpoint: 'https://login.test/a',
  token_endpoint: 'https://login.test/t',
  ...more,
})
const LOGIN = 'https://login.test/.well-known/oauth-authorization-server'

test('finds the sign-in server by its description, or uses the default paths', async () => {
  const pages = { [RESOURCE]: { authorization_servers: ['https://login.test'] }, [LOGIN]: server() }
  expect(await discoverAuthorizationServer(FAR, 'Bearer scope="read"', web(pages))).toEqual({
    authorizationEndpoint: 'https://login.test/a',
    tokenEndpoint: 'https://login.test/t',
    resource: FAR,
    scope: 'read',
  })
  expect(await discoverAuthorizationServer(FAR, undefined, web({}))).toEqual({
    resource: FAR,
    authorizationEndpoint: 'https://tickets.test/authorize',
    tokenEndpoint: 'https://tickets.test/token',
    registrationEndpoint: 'https://tickets.test/register',
  })
})

test.each([
  [{ resource: 'https://bank.test/' }, server(), 'is for another service (https://bank.test/)'],
  [{}, server({ issuer: 'https://other.test' }), "doesn't describe itself"],
  [{}, server({ code_challenge_methods_supported: ['plain'] }), "doesn't support PKCE"],
  [{}, server({ token_endpoint: 'http://127.0.0.1:1/t' }), "isn't on a secure address"],
])('refuses to sign in with the descriptions %o and %o', async (resource, login, text) => {
  const pages = { [RESOURCE]: { authorization_servers: ['https://login.test'], ...resource }, [LOGIN]: login }
  await expect(discoverAuthorizationServer(FAR, undefined, web(pages))).rejects.toThrow(text)
})

test('doesn’t request a description from an unsafe URL', async () => {
  const ask = web({})
  const challenge = 'Bearer resource_metadata="http://elsewhere.test/m"'
  await expect(discoverAuthorizationServer(FAR, challenge, ask)).rejects.toThrow('(http://elsewhere.test)')
  expect(ask).not.toHaveBeenCalled()
})

test('accepts only the browser that started the sign-in', async () => {
  const { redirectUri, code, close } = await listenForRedirect('ours', 5000)
  const come = async (query: string) => {
    const response = await fetch(`${redirectUri}?${query}`)
    return [response.status, await response.text()] as const
  }
  expect((await come('error=access_denied&state=other'))[1]).toContain('This sign-in isn&#39;t the one')
  expect((await come('code=1'))[0]).toBe(400)
  expect((await come('code=1&state=ours'))[0]).toBe(200)
  expect((await come('code=2&state=ours').catch(() => [404]))[0]).toBe(404)
  expect(await code).toBe('1')
  close()

  const denied = await listenForRedirect('ours', 5000)
  const answer = await fetch(`${denied.redirectUri}?error=no&error_description=<b>No</b>&state=ours`)
  expect(await answer.text()).toContain('&lt;b&gt;No&lt;/b&gt;')
  await expect(denied.code).rejects.toThrow('The sign-in was cancelled (no).')
  denied.close()
  await expect((await listenForRedirect('ours', 10)).code).rejects.toThrow('too long')
})

test('renewing a token keeps values that the response lacks, except for the expiry', async () => {
  const set = {
    accessToken: 'a',
    refreshToken: 'r',
    expiresAt: 1,
    tokenEndpoint: 'https://login.test/t',
    clientId: 'c',
    resource: FAR,
  }
  const { expiresAt: _, ...rest } = set
  const ask = web({ [set.tokenEndpoint]: { access_token: 'b' } })
  expect(await refreshTokens(set, ask)).toEqual({ ...rest, accessToken: 'b' })
  expect(await refreshTokens({ ...set, refreshToken: undefined }, ask)).toBeNull()
})

test('renews a token once for all callers', async () => {
  const kept: Record<string, string> = {}
  const keys = {
    get: async (name: string) => kept[name] ?? null,
    has: async (name: string) => name in kept,
    set: async (name: string, secret: string) => void (kept[name] = secret),
  }
  const tokens = new ConnectorTokens(keys as unknown as EncryptedKeys)
  const endpoint = 'https://login.test/t'
  await tokens.store('c', {
    accessToken: 'old',
    refreshToken: 'r',
    expiresAt: Date.now() + 30_000,
    tokenEndpoint: endpoint,
    clientId: 'c',
    resource: FAR,
  })
  const ask = web({ [endpoint]: { access_token: 'new', expires_in: 3600 } })
  vi.stubGlobal('fetch', ask)
  const [one, two] = [await tokens.createTokenSource('c'), await tokens.createTokenSource('c')]
  expect(await Promise.all([one!.token(), two!.token()])).toEqual(['new', 'new'])
  expect(await one!.refresh('old')).toBe('new')
  expect(ask).toHaveBeenCalledTimes(1)
  vi.unstubAllGlobals()
})
