import {
  AiError,
  type AiErrorCode,
  classifyProviderError,
  createCancelledError,
} from '../../../shared/ai/errors.ts'
import type { OneShotAnswer } from '../cli/one-shot.ts'
import { trimBase } from './models.ts'
import {
  authorizationHeader,
  describeFailedResponse,
  requestServer,
  type SendRequest,
  withoutKey,
} from './request.ts'
import { readSingleResponse } from './stream.ts'

/** Ways to request JSON that matches a schema, the strictest first. Not every server supports all of them. */
const FORMATS = ['json_schema', 'json_object', 'none'] as const
type Format = (typeof FORMATS)[number]

/** The format that each server has accepted last, by the server's URL. */
const acceptedFormats = new Map<string, Format>()
/** Models that don't accept images, by the server's URL and the model's name. */
const textOnlyModels = new Set<string>()

const REFUSING: readonly number[] = [400, 422, 500]

export interface ServerQuestion {
  baseUrl: string
  apiKey?: string
  model: string
  system: string
  prompt: string
  schema?: object
  /** PNG files as base64. */
  images?: { data: string }[]
  maxOutputTokens?: number
  ask?: SendRequest
  signal: AbortSignal
  onDelta(text: string): void
}

function responseFormatOptions(format: Format, schema?: object): object {
  if (format === 'none') return {}
  if (format === 'json_object') return { response_format: { type: 'json_object' } }
  const json_schema = { name: 'answer', schema, strict: false }
  return { response_format: { type: 'json_schema', json_schema } }
}

function createRequestBody(question: ServerQuestion, format: Format, includeImages: boolean): string {
  const { model, system, prompt, schema, images = [], maxOutputTokens } = question
  const pictures = images.map(({ data }) => ({
    type: 'image_url',
    image_url: { url: `data:image/png;base64,${data}` },
  }))
  const content = includeImages ? [{ type: 'text', text: prompt }, ...pictures] : prompt
  return JSON.stringify({
    model,
    messages: [
      { role: 'system', content: system },
      { role: 'user', content },
    ],
    stream: true,
    stream_options: { include_usage: true },
    ...(maxOutputTokens && { max_tokens: maxOutputTokens }),
    ...responseFormatOptions(format, schema),
  })
}

/**
 * Asks a model server a single question. If the server refuses the schema or the images, the question is sent again
 * without them.
 */
export async function runServerOneShot(question: ServerQuestion): Promise<OneShotAnswer> {
  const { apiKey, model, schema, signal, ask = requestServer } = question
  const base = trimBase(question.baseUrl)
  const known = `${base}\n${model}`
  const stopped = () => (signal.reason instanceof AiError ? signal.reason : createCancelledError())
  const failed = (error: unknown, where = '') => {
    if (signal.aborted) return stopped()
    if (error instanceof AiError) return new AiError(error.code, withoutKey(error.message, apiKey))
    return new AiError('network', withoutKey(`${where}${(error as Error).message}`, apiKey))
  }
  let at = schema ? FORMATS.indexOf(acceptedFormats.get(base) ?? 'json_schema') : FORMATS.length - 1
  let withPictures = Boolean(question.images?.length) && !textOnlyModels.has(known)
  for (;;) {
    const format = FORMATS[at]!
    const response = await ask(`${base}/chat/completions`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...authorizationHeader(apiKey) },
      body: createRequestBody(question, format, withPictures),
      signal,
    }).catch((error) => {
      throw failed(error, `${base}: `)
    })
    if (response.ok && response.body) {
      if (schema) acceptedFormats.set(base, format)
      return readSingleResponse(response.body, question.onDelta).catch((error) => {
        throw failed(error)
      })
    }
    const failure = await describeFailedResponse(response, apiKey)
    if (signal.aborted) throw stopped()
    const mayChange = REFUSING.includes(response.status)
    if (mayChange && withPictures && /image|vision|multi-?modal|content part/i.test(failure)) {
      textOnlyModels.add(known)
      withPictures = false
    } else if (mayChange && format !== 'none' && /format|schema|json_object/i.test(failure)) at++
    else {
      const fallback: AiErrorCode = response.status >= 500 ? 'network' : 'refused'
      throw classifyProviderError(failure, fallback)
    }
  }
}
