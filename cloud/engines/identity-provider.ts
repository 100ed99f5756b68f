import * as oidc from 'openid-client'

/** A user's identity, as confirmed by an external identity provider. */
export interface ProviderIdentity {
  /** The user's ID at the provider. It stays the same when the email address changes. */
  subject: string
  email: string
  /** Whether the provider has verified the email address */
  confirmed: boolean
  name: string
}

/**
 * Random values with which the service checks that a response of the identity provider belongs to a request that the
 * service has sent. They are stored until the response arrives.
 */
export interface SignInRequest {
  state: string
  nonce: string
  verifier: string
  /** The URL to which the provider sends the user back */
  back: string
}

export interface IdentityProvider {
  /** The provider's name, as shown to users */
  name: string
  /** Returns the URL of the page on which the user signs in at the provider */
  address(question: SignInRequest): Promise<string>
  /**
   * Reads the user's identity from the URL with which the provider has sent the user back. Throws if the URL doesn't
   * belong to this request.
   */
  person(question: SignInRequest, answer: URL): Promise<ProviderIdentity>
}

/**
 * Creates a client for an OpenID Connect provider. `providerUrl` has the form https://client:secret@issuer. The
 * provider's configuration is loaded when it is first needed.
 */
export function createIdentityProvider(providerUrl: string): IdentityProvider {
  const issuer = new URL(providerUrl)
  const [client, secret] = [decodeURIComponent(issuer.username), decodeURIComponent(issuer.password)]
  issuer.username = ''
  issuer.password = ''
  // The settings allow unencrypted http only for a provider on this device.
  const execute = issuer.protocol === 'http:' ? [oidc.allowInsecureRequests] : []

  let known: Promise<oidc.Configuration> | null = null
  const config = () => {
    known ??= oidc.discovery(issuer, client, secret, undefined, { execute }).catch((error) => {
      known = null
      throw error
    })
    return known
  }

  return {
    name: issuer.hostname === 'accounts.google.com' ? 'Google' : issuer.hostname,
    async address({ state, nonce, verifier, back }) {
      const url = oidc.buildAuthorizationUrl(await config(), {
        redirect_uri: back,
        scope: 'openid email profile',
        code_challenge: await oidc.calculatePKCECodeChallenge(verifier),
        code_challenge_method: 'S256',
        state,
        nonce,
        // let users with several accounts at the provider choose one
        prompt: 'select_account',
      })
      return url.href
    },
    async person({ state, nonce, verifier }, answer) {
      const tokens = await oidc.authorizationCodeGrant(await config(), answer, {
        pkceCodeVerifier: verifier,
        expectedState: state,
        expectedNonce: nonce,
        idTokenExpected: true,
      })
      const { sub } = tokens.claims() as oidc.IDToken
      const told = tokens.claims()?.email
        ? tokens.claims()
        : await oidc.fetchUserInfo(await config(), tokens.access_token, sub)
      const email = String(told?.email ?? '')
      return {
        subject: sub,
        email,
        confirmed: email !== '' && told?.email_verified === true,
        name: String(told?.name ?? '') || email.split('@')[0],
      }
    },
  }
}
