/*
 * Creates a picture with a single request to Gemini's `generateContent` method. The job becomes an
 * ordered list of text and base64 picture parts, sent together with the aspect ratio and, for some
 * models, a size. The answer is then checked in steps: HTTP status, blocked prompt, picture data.
 * The first picture in the first candidate is returned, and anything else ends in a thrown error.
 */
import { AiError, classifyProviderError } from '../../../shared/ai/errors.ts'
import { closestAspectRatio } from '../../../shared/ai/images.ts'
import { readErrorMessage, readJson, type ServiceOptions, sendRequest, withoutTrailingSlash } from './http.ts'
import { createImageAnswer, type ImageAnswer, type ImageJob } from './job.ts'

const BASE_URL = 'https://generativelanguage.googleapis.com/v1beta'
export const GEMINI_IMAGE_MODEL = 'gemini-2.5-flash-image'

/** Whether a model accepts a size for the image that it creates. */
const takesImageSize = (model: string) =>
  /^(gemini-3-pro-image|gemini-3\.1-flash-image|gemini-nano-banana)/.test(model)

type Part = { text: string } | { inlineData: { mimeType: string; data: string } }
/**
 * The default type suits `image`, `mask` and `reference`, which are PNG files. Entries of
 * `references` pass their own type.
 */
const toInlineData = (data: Uint8Array, mimeType = 'image/png'): Part => ({
  inlineData: { mimeType, data: Buffer.from(data).toString('base64') },
})

/**
 * The text refers to pictures by their position, so the wording and the order of the parts must be
 * changed together.
 */
function toRequestParts({ prompt, image, mask, reference, references = [] }: ImageJob): Part[] {
  if (references.length > 0) {
    const { length } = references
    const last = `The last picture, after the ${length === 1 ? 'reference' : `${length} references`}, is the picture to edit.`
    // Each reference follows its own caption, such as 'Image 1: packshot', or just 'Image 2' if
    // the role is empty. The picture to edit comes last, as the sentence in `last` says.
    return [
      { text: image ? `${prompt}\n${last}` : prompt },
      ...references.flatMap(({ data, mime, role }, i) => [
        { text: `Image ${i + 1}${role ? `: ${role}` : ''}` },
        toInlineData(data, mime),
      ]),
      ...(image ? [toInlineData(image)] : []),
    ]
  }
  // The reference follows the image and the mask: with both it is third, with only an image
  // second, and alone first. This counts on a mask coming with an image.
  const place = mask ? 'third' : image ? 'second' : 'first'
  const text = [
    prompt,
    mask && 'The second picture is a mask: change only where it is transparent.',
    reference && `The ${place} picture is a reference for the style and content.`,
  ]
  return [
    { text: text.filter(Boolean).join('\n') },
    ...[image, mask, reference].flatMap((picture) => (picture ? [toInlineData(picture)] : [])),
  ]
}

/**
 * Everything is optional because `readJson` only casts the parsed JSON and doesn't check its
 * shape.
 */
interface Answer {
  promptFeedback?: { blockReason?: string }
  candidates?: {
    content?: { parts?: { text?: string; inlineData?: { data?: string } }[] }
    finishReason?: string
  }[]
}

export async function createImageWithGemini(job: ImageJob, options: ServiceOptions): Promise<ImageAnswer> {
  const { key, baseUrl = BASE_URL } = options
  const { model = GEMINI_IMAGE_MODEL, signal } = job
  const ratio = job.aspectRatio ?? closestAspectRatio(job.size)
  const imageConfig = {
    ...(ratio && { aspectRatio: ratio }),
    ...(takesImageSize(model) && { imageSize: '2K' }),
  }
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'x-goog-api-key': key },
    body: JSON.stringify({
      contents: [{ role: 'user', parts: toRequestParts(job) }],
      generationConfig: {
        responseModalities: ['TEXT', 'IMAGE'],
        ...(Object.keys(imageConfig).length > 0 && { imageConfig }),
      },
    }),
    signal,
  }
  // Encoding keeps a model name with a slash or a question mark within one segment of the path.
  const address = `${withoutTrailingSlash(baseUrl)}/models/${encodeURIComponent(model)}:generateContent`
  const response = await sendRequest(address, request, options)
  if (!response.ok) {
    const message = await readErrorMessage(response, 'Gemini', key)
    if (response.status === 401 || response.status === 403)
      throw new AiError('signed-out', 'The Gemini key was refused. Check it in Settings › AI.')
    throw classifyProviderError(message)
  }
  const { promptFeedback, candidates } = await readJson<Answer>(response, signal)
  // A blocked prompt arrives with a successful status, so the check of `response.ok` doesn't catch
  // it.
  const blocked = promptFeedback?.blockReason
  if (blocked) throw new AiError('refused', `Gemini refused the request (${blocked}).`)
  const [first] = candidates ?? []
  const parts = first?.content?.parts ?? []
  // Text parts may come before the picture, so the first part with data is searched for.
  const data = parts.find((part) => part.inlineData?.data)?.inlineData?.data
  // Data that isn't a readable PNG, JPEG or WebP gives null and is treated like a missing picture.
  const answer = data ? createImageAnswer(Buffer.from(data, 'base64'), model) : null
  if (answer) return answer
  const said = parts
    .flatMap(({ text }) => text ?? [])
    .join(' ')
    .trim()
  // The finish reason decides the error code, while any text from the model only goes into the
  // message, cut to 300 characters.
  const refused = first?.finishReason === 'SAFETY' || first?.finishReason === 'PROHIBITED_CONTENT'
  throw new AiError(
    refused ? 'refused' : 'bad-output',
    said ? `Gemini sent no picture: ${said.slice(0, 300)}` : 'Gemini sent no picture.',
  )
}
