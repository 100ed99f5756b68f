import type { Install } from '../../../shared/agents/providers.ts'
import { firstTextModel, selectModel } from '../../../shared/ai/default-provider.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { authorizationHeader, requestServer, type SendRequest } from './request.ts'

/** A model server whose API is compatible with that of OpenAI. */
export interface ModelServer {
  id: string
  label: string
  baseUrl: string
}

/** Tests use a different port, so that test runs don't find each other's server. */
const ollamaPort = (process.env.QUORIX_TEST === '1' && process.env.QUORIX_TEST_OLLAMA) || 11434

/** Model servers on this device, at the addresses that they use by default. */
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
/** Time limit for callers that can't go on without the list of models, in ms. */
const REQUIRED_LISTING_MS = 3000

export const trimBase = (baseUrl: string): string => baseUrl.trim().replace(/\/+$/, '')

interface Listing {
  apiKey?: string | null
  timeoutMs?: number
  ask?: SendRequest
}

/** Thrown if the server can be reached but refuses the user's API key. */
export class KeyRefused extends Error {}

/** Lists the models of a server. Models that can respond to messages come first. */
export async function listModels(
  baseUrl: string,
  { apiKey, timeoutMs = LISTING_MS, ask = requestServer }: Listing = {},
): Promise<string[]> {
  const base = trimBase(baseUrl)
  const headers = authorizationHeader(apiKey)
  const get = async (address: string): Promise<Record<string, unknown>> => {
    const response = await ask(address, { headers, signal: AbortSignal.timeout(timeoutMs) })
    if (response.status === 401 || response.status === 403) throw new KeyRefused(t('Key refused'))
    if (response.status === 404)
      throw new Error(t('No list of models there. Most servers want an address that ends in /v1.'))
    if (!response.ok) throw new Error(String(response.status))
    const answer: unknown = await response.json()
    return isObject(answer) ? answer : {}
  }
  const texts = (list: unknown, member: 'id' | 'name') => {
    const names = (Array.isArray(list) ? list : [])
      .map((entry) => (isObject(entry) ? entry[member] : null))
      .filter((name): name is string => typeof name === 'string' && name !== '')
    const answers = (name: string) => firstTextModel([name]) !== undefined
    return [...names.filter(answers), ...names.filter((name) => !answers(name))]
  }
  const listed = await get(`${base}/models`).catch((error) => {
    if (!base.endsWith('/v1') || error instanceof KeyRefused) throw error
    return null
  })
  if (Array.isArray(listed?.data)) return texts(listed.data, 'id')
  // some servers list their models only here, in a different format
  return texts((await get(`${base.replace(/\/v1$/, '')}/api/tags`)).models, 'name')
}

/** Returns the first of the wanted models that the server still has, or else its default model. */
export async function chooseModel(
  { baseUrl, apiKey }: Pick<ModelServer, 'baseUrl'> & { apiKey?: string },
  preferredModels: readonly (string | undefined)[],
): Promise<string | undefined> {
  const models = await listModels(baseUrl, { apiKey, timeoutMs: REQUIRED_LISTING_MS }).catch(() => [])
  // some servers don't list their models: use the first wanted one without checking it
  if (models.length === 0) return preferredModels.find(Boolean)
  return selectModel({ kind: 'openai-compatible', models }, preferredModels)
}
