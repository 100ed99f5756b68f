import type { Install } from '../../../shared/agents/providers.ts'
import { isObject } from '../../../shared/json.ts'
import { type Ask, askServer, keyHeader } from './ask.ts'

/** A server that speaks as OpenAI's does. */
export interface ModelServer {
  id: string
  label: string
  baseUrl: string
}

/** Test runs side by side would find each other's. */
const ollamaPort = (process.env.QUORIX_TEST === '1' && process.env.QUORIX_TEST_OLLAMA) || 11434

/** Where the usual ones listen. */
export const LOCAL_SERVERS: readonly (ModelServer & { install: Install })[] = [
  {
    id: 'ollama',
    label: 'Ollama',
    baseUrl: `http://127.0.0.1:${ollamaPort}/v1`,
    install: { page: 'https://ollama.com/download' },
  },
  {
    id: 'lmstudio',
    label: 'LM Studio',
    baseUrl: 'http://127.0.0.1:1234/v1',
    install: { page: 'https://lmstudio.ai/download' },
  },
]

const LISTING_MS = 1500

export const trimBase = (baseUrl: string): string => baseUrl.trim().replace(/\/+$/, '')

interface Listing {
  apiKey?: string | null
  timeoutMs?: number
  ask?: Ask
}

export async function listModels(
  baseUrl: string,
  { apiKey, timeoutMs = LISTING_MS, ask = askServer }: Listing = {},
): Promise<string[]> {
  const base = trimBase(baseUrl)
  const headers = keyHeader(apiKey)
  const get = async (address: string): Promise<Record<string, unknown>> => {
    const response = await ask(address, { headers, signal: AbortSignal.timeout(timeoutMs) })
    if (!response.ok) throw new Error(String(response.status))
    const answer: unknown = await response.json()
    return isObject(answer) ? answer : {}
  }
  const texts = (list: unknown, member: 'id' | 'name') =>
    (Array.isArray(list) ? list : [])
      .map((entry) => (isObject(entry) ? entry[member] : null))
      .filter((name): name is string => typeof name === 'string' && name !== '')
  const listed = await get(`${base}/models`).catch((error) => {
    if (!base.endsWith('/v1')) throw error
    return null
  })
  if (Array.isArray(listed?.data)) return texts(listed.data, 'id')
  // its own way of saying it
  return texts((await get(`${base.replace(/\/v1$/, '')}/api/tags`)).models, 'name')
}
