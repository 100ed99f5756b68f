import { shortenUrlForDisplay } from '../../../shared/agents/reach/addresses.ts'
import { type Address, fetchFromAddress, fetchThroughProxy } from '../../guarded-request.ts'
import { readBodyWithLimit } from '../../read-body.ts'
import { checkDestination, type DestinationParts } from './check-destination.ts'
import { isBinary } from './folders/file-types.ts'
import type { OutsideCallContext } from './outside-access.ts'

/** An error whose message is a complete sentence for the agent. */
export class TextFetchError extends Error {}

export interface WebParts extends DestinationParts {
  /** Sends the requests. Only tests replace it. */
  fetcher?: typeof fetchFromAddress
}
export type WebContext = Pick<OutsideCallContext, 'settings' | 'signal'>

export interface WebText {
  text: string
  /** The source of the text, as shown to users and agents. */
  from: string
  type: string
}

const MOST_REDIRECTS = 5
const KIB = 1024
const MOST_SKILL = 256 * KIB
const ACCEPT = 'text/plain, text/markdown, application/vnd.github+json, */*;q=0.5'

async function resolveCheckedAddress(
  url: URL,
  sourceLabel: string,
  { settings }: WebContext,
  services: WebParts,
): Promise<Address | null> {
  const found = await checkDestination(url, settings.web.allowedHosts, services)
  if ('reason' in found) throw new TextFetchError(`${sourceLabel}: ${found.reason}`)
  return found.byProxy ? null : found.address
}

/** Fetches a text from the web. With `part`, only its first `most` bytes are requested and read. */
export async function fetchText(
  initialUrl: string,
  context: WebContext,
  services: WebParts,
  { most = MOST_SKILL, part = false }: { most?: number; part?: boolean } = {},
): Promise<WebText> {
  let url = new URL(initialUrl)
  for (let hop = 0; hop <= MOST_REDIRECTS; hop++) {
    // after a redirect, show only the new host: the website chooses the rest of the URL and could write instructions
    // into it
    const from = shortenUrlForDisplay(initialUrl) + (hop > 0 ? ` (from ${url.host})` : '')
    const place = await resolveCheckedAddress(url, from, context, services)
    const request = {
      headers: { 'user-agent': 'Mirelo', accept: ACCEPT, ...(part && { range: `bytes=0-${most - 1}` }) },
      signal: context.signal,
    }
    const response = place
      ? await (services.fetcher ?? fetchFromAddress)(url, request, place)
      : await fetchThroughProxy(url, request)
    const location = response.headers.get('location')
    if (response.status >= 300 && response.status < 400 && location) {
      await response.body?.cancel()
      if (!URL.canParse(location, url.href)) break
      url = new URL(location, url)
      continue
    }
    return { ...(await readText(response, from, most, part)), from }
  }
  throw new TextFetchError('Too many redirects.')
}

async function readText(response: Response, sourceLabel: string, maxBytes: number, isPartial: boolean) {
  if (!response.ok) {
    await response.body?.cancel()
    const hint = response.status === 404 ? " (not found: is it the SKILL.md's address?)" : ''
    throw new TextFetchError(`${sourceLabel} answered ${response.status}${hint}.`)
  }
  const length = Number(response.headers.get('content-length'))
  const size = length > maxBytes ? `${Math.round(length / KIB)} KB: ` : ''
  const bytes = isPartial
    ? await readFirstBytes(response, maxBytes)
    : await readBodyWithLimit(
        response,
        maxBytes,
        () => new TextFetchError(`${sourceLabel} is ${size}too large for a skill.`),
      )
  if (isBinary(bytes)) throw new TextFetchError(`${sourceLabel} is a binary file, not a SKILL.md.`)
  return { text: Buffer.from(bytes).toString('utf8'), type: response.headers.get('content-type') ?? '' }
}

/** Reads the first bytes of a response. Some servers send the whole file, although only a part was requested. */
async function readFirstBytes(response: Response, maxBytes: number): Promise<Uint8Array> {
  const chunks: Uint8Array[] = []
  let length = 0
  const reader = response.body?.getReader()
  while (reader && length < maxBytes) {
    const { done, value } = await reader.read()
    if (done) break
    chunks.push(value)
    length += value.length
  }
  await reader?.cancel().catch(() => {})
  return Buffer.concat(chunks).subarray(0, maxBytes)
}
