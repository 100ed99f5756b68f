import { createHash, randomBytes } from 'node:crypto'
import { t } from '../../../../shared/i18n/index.ts'
import { type AuthorizationServer, discoverAuthorizationServer } from './discover.ts'
import { listenForRedirect } from './redirect-listener.ts'
import { postForJson, textOrUndefined } from './requests.ts'

/** How long the user may take to sign in in the browser, in ms. */
const SIGN_IN_MS = 5 * 60_000

export interface AccessTokens {
  accessToken: string
  refreshToken?: string
  /** Time at which the access token expires, in ms since 1970. */
  expiresAt?: number
}

/** The stored result of a sign-in: the tokens, and the data needed to renew them. */
export interface StoredTokens extends AccessTokens {
  tokenEndpoint: string
  clientId: string
  clientSecret?: string
  resource: string
}

interface RegisteredClient {
  clientId: string
  clientSecret?: string
}

export interface SignInOptions {
  serverUrl: string
  /** The header in which the server's last refusal says how to sign in, if there was one. */
  wwwAuthenticate?: string
  openBrowser(url: string): void
  fetch?: typeof fetch
  timeoutMs?: number
}

/** Signs the user in to a connector's server in their own browser, and returns the access tokens. */
export async function signInToServer(options: SignInOptions): Promise<StoredTokens> {
  const { serverUrl, wwwAuthenticate, openBrowser, fetch: ask, timeoutMs = SIGN_IN_MS } = options
  const server = await discoverAuthorizationServer(serverUrl, wwwAuthenticate, ask)
  const state = randomBytes(16).toString('base64url')
  const back = await listenForRedirect(state, timeoutMs)
  try {
    const { redirectUri } = back
    const client = await registerClient(server, redirectUri, ask)
    const verifier = randomBytes(32).toString('base64url')
    const { resource, scope, tokenEndpoint } = server
    const address = new URL(server.authorizationEndpoint)
    const query = {
      response_type: 'code',
      client_id: client.clientId,
      redirect_uri: redirectUri,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      state,
      resource,
      ...(scope && { scope }),
    }
    for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value)
    openBrowser(address.href)
    const code = await back.code
    const form = {
      grant_type: 'authorization_code',
      code,
      redirect_uri: redirectUri,
      code_verifier: verifier,
    }
    const tokens = await requestTokens(
      tokenEndpoint,
      { ...form, ...clientCredentials(client), resource },
      ask,
    )
    return { ...tokens, tokenEndpoint, ...client, resource }
  } finally {
    back.close()
  }
}

const clientCredentials = ({ clientId, clientSecret }: RegisteredClient) => ({
  client_id: clientId,
  ...(clientSecret !== undefined && { client_secret: clientSecret }),
})

export async function registerClient(
  { registrationEndpoint, scope }: AuthorizationServer,
  redirectUri: string,
  fetcher?: typeof fetch,
): Promise<RegisteredClient> {
  if (!registrationEndpoint)
    throw new Error(t("The connector's server doesn't let apps register: it can't be signed in from Mirelo."))
  const { ok, status, members } = await postForJson(
    registrationEndpoint,
    {
      client_name: 'Mirelo',
      redirect_uris: [redirectUri],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      ...(scope && { scope }),
    },
    fetcher,
  )
  const clientId = textOrUndefined(members.client_id)
  const why = textOrUndefined(members.error_description) ?? textOrUndefined(members.error) ?? status
  if (!ok || clientId === undefined)
    throw new Error(t("The connector's server didn't register Mirelo ({why}).", { why }))
  const clientSecret = textOrUndefined(members.client_secret)
  return { clientId, ...(clientSecret !== undefined && { clientSecret }) }
}

async function requestTokens(
  endpoint: string,
  form: Record<string, string>,
  fetcher?: typeof fetch,
): Promise<AccessTokens> {
  const { ok, status, members } = await postForJson(endpoint, new URLSearchParams(form), fetcher)
  const accessToken = textOrUndefined(members.access_token)
  if (!ok || accessToken === undefined)
    throw new Error(
      t("The connector's sign-in was refused ({why}).", { why: textOrUndefined(members.error) ?? status }),
    )
  const refreshToken = textOrUndefined(members.refresh_token)
  const seconds = members.expires_in
  return {
    accessToken,
    ...(refreshToken !== undefined && { refreshToken }),
    ...(typeof seconds === 'number' && seconds > 0 && { expiresAt: Date.now() + seconds * 1000 }),
  }
}

/** Renews an access token. Returns null if the server gave no refresh token for this sign-in. */
export async function refreshTokens(
  storedTokens: StoredTokens,
  fetcher?: typeof fetch,
): Promise<StoredTokens | null> {
  const { refreshToken, tokenEndpoint, resource } = storedTokens
  if (refreshToken === undefined) return null
  // drop the old expiry: if the response has no new one, each request would renew the token
  const { expiresAt: _, ...kept } = storedTokens
  const form = {
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    ...clientCredentials(storedTokens),
    resource,
  }
  return { ...kept, ...(await requestTokens(tokenEndpoint, form, fetcher)) }
}
