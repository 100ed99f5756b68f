import { AiError, classifyProviderError } from '../../../shared/ai/errors.ts'
import { type AspectRatio, numericRatioOf, type Size } from '../../../shared/ai/images.ts'
import { readErrorMessage, readJson, type ServiceOptions, sendRequest, withoutTrailingSlash } from './http.ts'
import { createImageAnswer, type ImageAnswer, type ImageJob, referenceFileName } from './job.ts'

const BASE_URL = 'https://api.openai.com/v1'
export const OPENAI_IMAGE_MODEL = 'gpt-image-1'

/** Returns the size that the service supports and that is closest to the requested proportions. */
export function closestOpenAiSize(size?: Size, aspectRatio?: AspectRatio): string {
  const { width, height } = aspectRatio
    ? { width: numericRatioOf(aspectRatio), height: 1 }
    : (size ?? { width: 0, height: 0 })
  if (!(width > 0 && height > 0)) return 'auto'
  const ratio = width / height
  return ratio > 1.2 ? '1536x1024' : ratio < 1 / 1.2 ? '1024x1536' : '1024x1024'
}

const ORDER =
  'The first picture is the one to edit; the references follow it in order (Image 1 is the second picture).'

function createRequest(job: ImageJob): {
  path: string
  headers?: Record<string, string>
  body: string | FormData
} {
  const { prompt, image, mask, reference, references = [], model = OPENAI_IMAGE_MODEL } = job
  const size = closestOpenAiSize(job.size, job.aspectRatio)
  if (!image && !reference && references.length === 0)
    return {
      path: '/images/generations',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ model, prompt, n: 1, size }),
    }
  const form = new FormData()
  const file = (field: string, data: Uint8Array, name: string, type = 'image/png') =>
    form.append(field, new Blob([data as Uint8Array<ArrayBuffer>], { type }), name)
  form.append('model', model)
  form.append('prompt', image && references.length > 0 ? `${prompt}\n${ORDER}` : prompt)
  form.append('n', '1')
  form.append('size', size)
  if (image) file('image[]', image, 'image.png')
  for (const [i, { data, mime }] of references.entries())
    file('image[]', data, referenceFileName(i, mime), mime)
  if (reference) file('image[]', reference, 'reference.png')
  if (mask) file('mask', mask, 'mask.png')
  return { path: '/images/edits', body: form }
}

async function toAiError(response: Response, apiKey: string): Promise<AiError> {
  const message = await readErrorMessage(response, 'OpenAI', apiKey)
  if (response.status === 401)
    return new AiError('signed-out', 'The OpenAI key was refused. Check it in Settings › AI.')
  if (response.status === 429) return new AiError('rate-limited', message)
  if (response.status === 400 && /safety|moderation|content policy/i.test(message))
    return new AiError('refused', message)
  return classifyProviderError(message)
}

export async function createImageWithOpenAi(job: ImageJob, options: ServiceOptions): Promise<ImageAnswer> {
  const { key, baseUrl = BASE_URL } = options
  const { path, headers, body } = createRequest(job)
  const request = {
    method: 'POST',
    headers: { ...headers, Authorization: `Bearer ${key}` },
    body,
    signal: job.signal,
  }
  const response = await sendRequest(`${withoutTrailingSlash(baseUrl)}${path}`, request, options)
  if (!response.ok) throw await toAiError(response, key)
  const { data } = await readJson<{ data?: { b64_json?: string }[] }>(response, job.signal)
  const picture = data?.[0]?.b64_json
  const answer = picture
    ? createImageAnswer(Buffer.from(picture, 'base64'), job.model ?? OPENAI_IMAGE_MODEL)
    : null
  if (!answer) throw new AiError('bad-output', 'OpenAI sent no picture.')
  return answer
}
