import { AI_ACTION_LIST, type AiAction } from '../../../shared/ai/actions.ts'
import type { AiRunRequest } from '../../../shared/ai/runs.ts'
import { sanitizeRoute } from '../../../shared/ai/settings.ts'
import { isObject } from '../../../shared/json.ts'
import { textUpTo, throwRefusal } from '../../calls.ts'

const MOST_IMAGES = 8
const MOST_IMAGE_B64 = 12 * 1024 * 1024
const MOST_SCHEMA = 200_000
const MOST_TOKENS = 200_000
const LEAST_MS = 1000

const CHANNEL = 'ai:run'

/** Checks a page's request. Throws if a required field is missing or invalid; other invalid fields are left out. */
export function parseAiRunRequest(given: unknown): AiRunRequest {
  const raw = isObject(given) ? given : {}
  const runId = textUpTo(raw.runId, 100) ?? throwRefusal(CHANNEL, 'a runId')
  const action = AI_ACTION_LIST.includes(raw.action as AiAction)
    ? (raw.action as AiAction)
    : throwRefusal(CHANNEL, 'unknown action')
  const [system, prompt] = [textUpTo(raw.system, 100_000), textUpTo(raw.prompt, 400_000)]
  if (!system || !prompt) return throwRefusal(CHANNEL, 'a system prompt and a prompt')
  const route = sanitizeRoute(raw.route)
  const images = cleanImages(raw.images)
  const schema = isObject(raw.schema) ? JSON.stringify(raw.schema) : null
  if (schema && schema.length > MOST_SCHEMA) return throwRefusal(CHANNEL, 'the schema is too large')
  const [tokens, ms] = [toPositiveInteger(raw.maxOutputTokens), toPositiveInteger(raw.timeoutMs)]
  return {
    runId,
    action,
    system,
    prompt,
    ...(route && { route }),
    ...(images.length > 0 && { images }),
    ...(schema && { schema: JSON.parse(schema) }),
    ...(tokens && { maxOutputTokens: Math.min(MOST_TOKENS, tokens) }),
    ...(ms && { timeoutMs: Math.max(LEAST_MS, ms) }),
  }
}

const toPositiveInteger = (value: unknown): number =>
  Number.isFinite(value) && Number(value) > 0 ? Math.max(1, Math.round(Number(value))) : 0

const cleanImages = (value: unknown): { name: string; data: string }[] =>
  (Array.isArray(value) ? value.slice(0, MOST_IMAGES) : []).flatMap((image) => {
    const { name, data } = isObject(image) ? image : {}
    const picture = textUpTo(data, MOST_IMAGE_B64)
    return picture ? [{ name: textUpTo(name, 200) ?? 'image.png', data: picture }] : []
  })
