import * as oidc from 'openid-client'

/** Who somebody is, as the provider says. */
export interface ProvenPerson {
  /** Their id there: it stays when their address changes. */
  subject: string
  email: string
  /** The provider knows that the address is theirs. */
  confirmed: boolean
  name: string
}

/** What ties the answer to the question; kept here meanwhile. */
export interface Question {
  state: string
  nonce: string
  verifier: string
  /** Where the provider comes back to. */
  back: string
}

export interface Provider {
  /** What people call it. */
  name: string
  /** The page where they prove who they are. */
  address(question: Question): Promise<string>
  /** Reads the address it came back to. Fails for every answer that isn't to this question. */
  person(question: Question, answer: URL): Promise<ProvenPerson>
}

/** An OpenID Connect provider: https://client:secret@issuer. It is asked about itself when first needed. */
export function openProvider(address: string): Provider {
  const issuer = new URL(address)
  const [client, secret] = [decodeURIComponent(issuer.username), decodeURIComponent(issuer.password)]
  issuer.username = ''
  issuer.password = ''
  // the settings let plain http through for this computer alone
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
        // people with several accounts there choose one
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
