import {
  ASPECT_RATIOS,
  type AspectRatio,
  IMAGE_ACTIONS,
  type ImageAction,
  type ImageRequest,
  MAX_IMAGE_B64,
  MAX_REFERENCES,
  type Size,
} from '../../../shared/ai/images.ts'
import { detectImageType } from '../../../shared/media/detect-file-type.ts'

type Given = Record<string, unknown>
const asRecord = (value: unknown): Given =>
  typeof value === 'object' && value !== null ? (value as Given) : {}

function throwRefusal(reason: string): never {
  throw new Error(`ai:image: ${reason}`)
}

/**
 * Whether a value looks like base64. Checks only its beginning, because images are large. A wrong character further on
 * is reported when the image is read.
 */
const isBase64 = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_IMAGE_B64 && /^[A-Za-z0-9+/=]*$/.test(value.slice(0, 200))

function parseImageField(rawRequest: Given, fieldName: 'image' | 'mask' | 'reference'): string | undefined {
  const value = rawRequest[fieldName]
  if (value == null || value === '') return undefined
  return isBase64(value) ? value : throwRefusal(`${fieldName} is not a PNG of at most 20 MB`)
}

function parseSize(value: unknown): Size | undefined {
  const { width, height } = asRecord(value)
  const fits = (side: unknown): side is number =>
    Number.isFinite(side) && Number(side) >= 1 && Number(side) <= 16_384
  return fits(width) && fits(height) ? { width: Math.round(width), height: Math.round(height) } : undefined
}

function parseReferences(value: unknown): ImageRequest['references'] {
  if (value == null) return undefined
  if (!Array.isArray(value) || value.length > MAX_REFERENCES)
    return throwRefusal(`at most ${MAX_REFERENCES} references`)
  return value.map((entry, i) => {
    const { data, role } = asRecord(entry)
    const head = isBase64(data) && data ? detectImageType(Buffer.from(data.slice(0, 64), 'base64')) : null
    if (!head || head === 'image/gif')
      return throwRefusal(`reference ${i + 1} is not a PNG, JPEG or WebP of at most 20 MB`)
    if (typeof role !== 'string' || role.length > 200)
      return throwRefusal(`reference ${i + 1} needs a role of at most 200 characters`)
    return { data: data as string, role }
  })
}

function parseAspectRatio(value: unknown): AspectRatio | undefined {
  if (value == null) return undefined
  return (
    ASPECT_RATIOS.find((ratio) => ratio === value) ??
    throwRefusal(`aspectRatio is one of ${ASPECT_RATIOS.join(', ')}`)
  )
}

/** Checks a page's request for an image and limits its fields. Throws if the request can't be fulfilled. */
export function parseImageRequest(value: unknown): ImageRequest {
  const given = asRecord(value)
  const { runId, action } = given
  if (typeof runId !== 'string' || !/^[\w:.-]{1,100}$/.test(runId)) return throwRefusal('a runId')
  if (!IMAGE_ACTIONS.includes(action as ImageAction)) return throwRefusal('unknown action')
  const [image, mask, reference] = (['image', 'mask', 'reference'] as const).map((name) =>
    parseImageField(given, name),
  )
  const route = asRecord(given.route)
  const prompt = typeof given.prompt === 'string' ? given.prompt.slice(0, 8000) : undefined
  const request: ImageRequest = {
    runId,
    action: action as ImageAction,
    ...(typeof route.providerId === 'string' && {
      route: {
        providerId: route.providerId.slice(0, 100),
        ...(typeof route.model === 'string' && { model: route.model.slice(0, 300) }),
      },
    }),
    prompt,
    image,
    mask,
    reference,
    size: parseSize(given.size),
    references: parseReferences(given.references),
    aspectRatio: parseAspectRatio(given.aspectRatio),
  }
  if (action !== 'make-image' && !image) return throwRefusal('this action needs the picture')
  if (action === 'make-image' && !prompt?.trim()) return throwRefusal('Make an image needs a prompt')
  return request
}
