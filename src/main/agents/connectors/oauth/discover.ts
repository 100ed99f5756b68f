import { t } from '../../../../shared/i18n/index.ts'
import { fetchMetadata, type JsonObject, textOrUndefined } from './requests.ts'
import {
  isResourceOfServer,
  parseBearerChallenge,
  requireSecureEndpoint,
  toResourceUrl,
  wellKnownUrls,
} from './urls.ts'

/** The URLs for signing in to a connector's server, and the permissions (`scope`) to request. */
export interface AuthorizationServer {
  resource: string
  authorizationEndpoint: string
  tokenEndpoint: string
  registrationEndpoint?: string
  scope?: string
}

const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []

async function fetchFirstMetadata(
  urls: readonly string[],
  serverUrl: string,
  fetcher: typeof fetch,
  isValid = (_: JsonObject) => true,
) {
  for (const address of new Set(urls)) {
    const found = await fetchMetadata(address, serverUrl, fetcher)
    if (found && isValid(found)) return found
  }
  return null
}

export async function discoverAuthorizationServer(
  serverUrl: string,
  challenge?: string,
  fetcher = fetch,
): Promise<AuthorizationServer> {
  const safe = (address: string) => requireSecureEndpoint(address, serverUrl)
  const asked = parseBearerChallenge(challenge)
  const resources = [
    ...(asked.resource_metadata ? [asked.resource_metadata] : []),
    ...wellKnownUrls(serverUrl, 'oauth-protected-resource'),
  ].map(safe)
  const metadata = (await fetchFirstMetadata(resources, serverUrl, fetcher)) ?? {}
  const resource = textOrUndefined(metadata.resource) ?? toResourceUrl(serverUrl)
  // refuse a sign-in for any other service: the user would give the connector access to that service
  if (!isResourceOfServer(resource, serverUrl))
    throw new Error(t("The connector's sign-in is for another service ({url}).", { url: resource }))
  const scope = asked.scope ?? textsIn(metadata.scopes_supported).join(' ')
  const common = { resource, ...(scope && { scope }) }

  const [named] = textsIn(metadata.authorization_servers)
  const issuer = safe(named ?? new URL(serverUrl).origin)
  const server = await fetchFirstMetadata(metadataUrls(issuer), serverUrl, fetcher, (found) =>
    isDescriptionOf(found, issuer),
  )
  if (!server) {
    if (named) throw new Error(t("The connector's sign-in server doesn't describe itself."))
    const at = (path: string) => safe(new URL(path, serverUrl).href)
    const [authorizationEndpoint, tokenEndpoint] = [at('/authorize'), at('/token')]
    return { ...common, authorizationEndpoint, tokenEndpoint, registrationEndpoint: at('/register') }
  }
  const methods = server.code_challenge_methods_supported
  if (Array.isArray(methods) && !methods.includes('S256'))
    throw new Error(t("The connector's sign-in doesn't support PKCE (S256)."))
  const registration = textOrUndefined(server.registration_endpoint)
  return {
    ...common,
    authorizationEndpoint: safe(textOrUndefined(server.authorization_endpoint) ?? ''),
    tokenEndpoint: safe(textOrUndefined(server.token_endpoint) ?? ''),
    ...(registration !== undefined && { registrationEndpoint: safe(registration) }),
  }
}

function metadataUrls(issuer: string): string[] {
  const { origin, pathname } = new URL(issuer)
  const path = pathname.replace(/\/+$/, '')
  return [
    ...wellKnownUrls(issuer, 'oauth-authorization-server'),
    ...wellKnownUrls(issuer, 'openid-configuration'),
    ...(path ? [`${origin}${path}/.well-known/openid-configuration`] : []),
  ]
}

/**
 * Whether metadata describes the sign-in server that it was requested from. Metadata of another server could send the
 * user or the authorization code there.
 */
const isDescriptionOf = ({ issuer }: JsonObject, asked: string) =>
  issuer === undefined || textOrUndefined(issuer)?.replace(/\/+$/, '') === asked.replace(/\/+$/, '')
