import { isObject } from '../../../../shared/json.ts'
import { MCP_CLIENT_PROTOCOL } from '../mcp-client.ts'
import { requireSecureEndpoint } from './urls.ts'

const REQUEST_MS = 15_000
const MOST_REDIRECTS = 3
const MOST_BYTES = 2 ** 20

export type JsonObject = Record<string, unknown>
export const textOrUndefined = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined

/**
 * Requests a server's metadata, which describes how to sign in. Returns null if there is none. Follows redirects only
 * to secure URLs.
 */
export async function fetchMetadata(
  metadataUrl: string,
  serverUrl: string,
  fetcher = fetch,
): Promise<JsonObject | null> {
  const headers = { Accept: 'application/json', 'MCP-Protocol-Version': MCP_CLIENT_PROTOCOL }
  try {
    let url = metadataUrl
    for (let turn = 0; turn <= MOST_REDIRECTS; turn++) {
      const response = await fetcher(requireSecureEndpoint(url, serverUrl), {
        headers,
        redirect: 'manual',
        signal: AbortSignal.timeout(REQUEST_MS),
      })
      const to = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
      if (to === null) return response.ok ? await readJsonObject(response) : null
      url = new URL(to, url).href
    }
  } catch {
    // ignore the error: the caller tries the next URL
  }
  return null
}

/** Posts a form or JSON to a sign-in server, and returns its JSON response. Redirects aren't followed. */
export async function postForJson(
  endpointUrl: string,
  body: URLSearchParams | object,
  fetcher = fetch,
): Promise<{ ok: boolean; status: number; members: JsonObject }> {
  const isForm = body instanceof URLSearchParams
  const response = await fetcher(endpointUrl, {
    method: 'POST',
    headers: {
      'Content-Type': isForm ? 'application/x-www-form-urlencoded' : 'application/json',
      Accept: 'application/json',
    },
    body: isForm ? body.toString() : JSON.stringify(body),
    redirect: 'manual',
    signal: AbortSignal.timeout(REQUEST_MS),
  })
  return { ok: response.ok, status: response.status, members: (await readJsonObject(response)) ?? {} }
}

async function readJsonObject(response: Response): Promise<JsonObject | null> {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of response.body ?? []) {
    size += part.length
    if (size > MOST_BYTES) return null
    parts.push(part)
  }
  try {
    const value: unknown = JSON.parse(Buffer.concat(parts).toString('utf8'))
    return isObject(value) ? value : null
  } catch {
    return null
  }
}
