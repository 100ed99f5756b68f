import { readBodyWithLimit } from '../../../read-body.ts'

/** An error whose message is a complete sentence for the user or the agent. It never contains the access token. */
export class GithubError extends Error {
  /** The error text that GitHub has sent. Users can read it, and agents get it marked as untrusted. */
  readonly githubText: string

  constructor(message: string, said = '') {
    super(message)
    this.githubText = said
  }
}

export interface GithubUrls {
  /** URL of GitHub's REST API. */
  api: string
  /** URL of GitHub's website, where users sign in. */
  web: string
}
export const GITHUB_URLS: GithubUrls = { api: 'https://api.github.com', web: 'https://github.com' }

export interface ApiOptions {
  token: string | null
  signal: AbortSignal
  accept?: string
}

const MIB = 1024 * 1024
/** Maximum size of a JSON response. The list of files in a repository with 100,000 files takes about 15 MB. */
const MOST_JSON = 24 * MIB
const MOST_SAID = 200

/**
 * Creates the error for a request that failed. Also used if the response doesn't come from GitHub, but for example from
 * the log-in page of a public Wi-Fi network.
 */
const createNetworkError = () => new GithubError('GitHub: the request failed. Is this computer online?')
export const rethrowAsNetworkError = (request: Promise<Response>): Promise<Response> =>
  request.catch(() => {
    throw createNetworkError()
  })

export async function githubGet(
  { api }: GithubUrls,
  path: string,
  { token, signal, accept = 'application/vnd.github+json' }: ApiOptions,
): Promise<Response> {
  const headers = {
    accept,
    'x-github-api-version': '2022-11-28',
    'user-agent': 'Mirelo',
    ...(token && { authorization: `Bearer ${token}` }),
  }
  const response = await rethrowAsNetworkError(fetch(`${api}${path}`, { headers, signal }))
  if (!response.ok) throw await toGithubError(response, Boolean(token))
  return response
}

export async function githubJson<T>(places: GithubUrls, path: string, options: ApiOptions): Promise<T> {
  return readJsonBody(await githubGet(places, path, options)) as Promise<T>
}

export async function readJsonBody(response: Response, maxBytes = MOST_JSON): Promise<unknown> {
  const bytes = await readBodyWithLimit(
    response,
    maxBytes,
    () => new GithubError("GitHub's answer is too large."),
  )
  try {
    return JSON.parse(Buffer.from(bytes).toString('utf8'))
  } catch {
    throw createNetworkError()
  }
}

async function toGithubError(response: Response, isConnected: boolean): Promise<GithubError> {
  const { status, headers } = response
  if ((status === 403 || status === 429) && headers.get('x-ratelimit-remaining') === '0') {
    await response.body?.cancel()
    const reset = Number(headers.get('x-ratelimit-reset'))
    const when =
      reset > 0 && reset < 1e11 ? `after ${new Date(reset * 1000).toISOString().slice(11, 16)} UTC` : 'later'
    const note = isConnected
      ? ''
      : ' (60 reads an hour without a connection — connect GitHub in Agent settings › Access for more)'
    return new GithubError(`GitHub's rate limit is used up${note}; try again ${when}.`)
  }
  const said = (await readJsonBody(response, MIB).catch(() => null)) as { message?: unknown } | null
  if (status === 401)
    return new GithubError(
      "GitHub didn't take the connection (the token is wrong, expired or revoked): connect again in Agent settings › Access › GitHub.",
    )
  if (status === 404)
    return new GithubError(
      "Not found on GitHub (or the connection can't see it: a private repository needs a token with access to it).",
    )
  return new GithubError(
    `GitHub answered ${status}.`,
    typeof said?.message === 'string' ? said.message.slice(0, MOST_SAID) : '',
  )
}
