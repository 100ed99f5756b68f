/** Requests for generating and editing images, which pages send to the main process, and the events that return. */
import type { AiRoute, AiSettings } from './settings.ts'

export const IMAGE_ACTIONS = ['make-image', 'edit-image', 'expand-image', 'erase-object'] as const
export type ImageAction = (typeof IMAGE_ACTIONS)[number]

export const ASPECT_RATIOS = [
  '1:1',
  '2:3',
  '3:2',
  '3:4',
  '4:3',
  '4:5',
  '5:4',
  '9:16',
  '16:9',
  '21:9',
] as const
export type AspectRatio = (typeof ASPECT_RATIOS)[number]

export interface Size {
  width: number
  height: number
}

export interface ImageRequest {
  /** Unique among the page's runs. Consists of letters, digits, "_", ":", "." and "-". */
  runId: string
  action: ImageAction
  route?: AiRoute
  prompt?: string
  /** The image to edit, as a PNG in base64. */
  image?: string
  /** A PNG that is transparent where the image should change. */
  mask?: string
  reference?: string
  references?: { data: string; role: string }[]
  size?: Size
  aspectRatio?: AspectRatio
}

export const MAX_IMAGE_B64 = 28_000_000
export const MAX_REFERENCES = 8

export interface ImageRouteEntry {
  providerId: string
  label: string
  /** Empty if the provider chooses the model itself. */
  models: { id: string; label: string; detail?: string }[]
  available: boolean
  /** Why the provider isn't available, as a text for users. */
  reason?: string
  references: boolean
}

export interface AiRunUsage {
  /** Number of tokens in the prompt. */
  input: number
  /** Number of tokens in the response. */
  output: number
  images?: number
  credits: number
  providerId: string
  model?: string
}

export interface GeneratedImage extends Size {
  /** The image file as base64. */
  data: string
  mime: string
}

export type ImageEvent =
  | { type: 'status'; text: string }
  | ({ type: 'image' } & GeneratedImage)
  | { type: 'usage'; usage: AiRunUsage }
  | { type: 'error'; code: string; message: string }
  /** Always the last event of a run. */
  | { type: 'done'; cancelled?: true }

export const numericRatioOf = (ratio: AspectRatio): number => {
  const [width, height] = ratio.split(':').map(Number) as [number, number]
  return width / height
}

/**
 * Returns the aspect ratio closest to that of a size. Compares logarithms, so that twice as wide counts as the same
 * difference as twice as high.
 */
export function closestAspectRatio(
  size: Size | undefined,
  candidates: readonly AspectRatio[] = ASPECT_RATIOS,
): AspectRatio | undefined {
  if (!size || !(size.width > 0 && size.height > 0)) return undefined
  const far = (ratio: AspectRatio) => Math.abs(Math.log(size.width / size.height / numericRatioOf(ratio)))
  return candidates.reduce((best, ratio) => (far(ratio) < far(best) ? ratio : best))
}

/**
 * Returns the provider for an image request. The request's own choice comes first, then the setting for this action,
 * the general setting for images, and the default.
 */
export const selectImageRoute = (
  settings: Pick<AiSettings, 'actions' | 'image'>,
  { action, route }: Pick<ImageRequest, 'action' | 'route'>,
): AiRoute => route ?? settings.actions[action] ?? settings.image ?? { providerId: 'antigravity' }

/** Returns the aspect ratios in which a provider can generate images. */
export const supportedAspectRatios = (providerId: string): readonly AspectRatio[] =>
  providerId === 'openai-images' ? ['1:1', '2:3', '3:2'] : ASPECT_RATIOS
