import type { AspectRatio, ImageAction, ImageRequest, Size } from '../../../shared/ai/images.ts'
import { detectImageType } from '../../../shared/media/detect-file-type.ts'
import { readImageInfo } from '../../../shared/media/image-info.ts'

export interface JobReference {
  data: Uint8Array
  mime: string
  /** What the image is used for. May be empty. */
  role: string
}

/** A request for a provider of images. `image`, `mask` and `reference` are PNG files. */
export interface ImageJob {
  action: ImageAction
  prompt: string
  image?: Uint8Array
  /** Shows which part of `image` may be changed: the mask is transparent there. */
  mask?: Uint8Array
  reference?: Uint8Array
  references?: JobReference[]
  size?: Size
  aspectRatio?: AspectRatio
  model?: string
  /** Aborts when the image is no longer wanted. The abort reason is always an `AiError`. */
  signal: AbortSignal
}

export interface ImageAnswer extends Size {
  data: Uint8Array
  mime: string
  model?: string
}

const READABLE: readonly string[] = ['image/png', 'image/jpeg', 'image/webp']

/** Creates a result from the data of an image. Null if it isn't an image that pages can show. */
export function createImageAnswer(data: Uint8Array, model?: string): ImageAnswer | null {
  const info = readImageInfo(data)
  return info && READABLE.includes(info.mime) ? { data, ...info, ...(model && { model }) } : null
}

const EXTENSIONS: Readonly<Record<string, string>> = { 'image/jpeg': 'jpg', 'image/webp': 'webp' }

/** Returns the file name under which a provider receives a reference image. `index` is its index, from 0. */
export const referenceFileName = (index: number, mime: string): string =>
  `image-${index + 1}.${EXTENSIONS[mime] ?? 'png'}`

export const megapixels = ({ width, height }: Size): number => (width * height) / 1e6

const EXPAND =
  'Fill the empty, transparent area around the picture so it continues the scene naturally: the same style, lighting and perspective. Keep every existing pixel exactly as it is.'
const ERASE =
  'Remove what is inside the masked area and fill it in so it matches its surroundings, as if it had never been there. Change nothing else.'

function createPrompt(action: ImageAction, userPrompt = ''): string {
  const own = userPrompt.trim()
  const after = (text: string) => (own ? `${text} ${own}` : text)
  if (action === 'expand-image') return after(EXPAND)
  if (action === 'erase-object') return after(ERASE)
  return action === 'edit-image' ? own || 'Improve this picture.' : own
}

const decodeBase64 = (text: string | undefined) => (text ? Buffer.from(text, 'base64') : undefined)

export function createImageJob(
  request: ImageRequest,
  model: string | undefined,
  signal: AbortSignal,
): ImageJob {
  const { action, prompt, size, aspectRatio } = request
  return {
    action,
    prompt: createPrompt(action, prompt),
    image: decodeBase64(request.image),
    mask: decodeBase64(request.mask),
    reference: decodeBase64(request.reference),
    references: request.references?.map(({ data, role }) => {
      const decoded = Buffer.from(data, 'base64')
      return { data: decoded, mime: detectImageType(decoded) ?? 'image/png', role }
    }),
    size,
    aspectRatio,
    model,
    signal,
  }
}
