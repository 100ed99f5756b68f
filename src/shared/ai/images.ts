/** Pictures that providers make and change: what pages ask of the main process. */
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
  /** Unique among the page's runs: letters, digits, "_", ":", "." and "-". */
  runId: string
  action: ImageAction
  route?: AiRoute
  prompt?: string
  /** PNGs as base64. */
  image?: string
  /** Clear where the picture is to change. */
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
  /** Empty where the provider chooses. */
  models: { id: string; label: string; detail?: string }[]
  available: boolean
  /** Why not; for people. */
  reason?: string
  references: boolean
}

export interface AiRunUsage {
  /** Tokens. */
  input: number
  output: number
  images?: number
  credits: number
  providerId: string
  model?: string
}

export interface MadeImage extends Size {
  /** As base64. */
  data: string
  mime: string
}

export type ImageEvent =
  | { type: 'status'; text: string }
  | ({ type: 'image' } & MadeImage)
  | { type: 'usage'; usage: AiRunUsage }
  | { type: 'error'; code: string; message: string }
  /** Always the last. */
  | { type: 'done'; cancelled?: true }

export const ratioOf = (ratio: AspectRatio): number => {
  const [width, height] = ratio.split(':').map(Number) as [number, number]
  return width / height
}

/** The nearest to a size, as the eye measures proportions. */
export function aspectOf(
  size: Size | undefined,
  among: readonly AspectRatio[] = ASPECT_RATIOS,
): AspectRatio | undefined {
  if (!size || !(size.width > 0 && size.height > 0)) return undefined
  const far = (ratio: AspectRatio) => Math.abs(Math.log(size.width / size.height / ratioOf(ratio)))
  return among.reduce((best, ratio) => (far(ratio) < far(best) ? ratio : best))
}

/** Nobody chose: Antigravity. */
export const imageRoute = (
  settings: Pick<AiSettings, 'actions' | 'image'>,
  { action, route }: Pick<ImageRequest, 'action' | 'route'>,
): AiRoute => route ?? settings.actions[action] ?? settings.image ?? { providerId: 'antigravity' }

/** The proportions in which a provider answers. */
export const answeredRatios = (providerId: string): readonly AspectRatio[] =>
  providerId === 'openai-images' ? ['1:1', '2:3', '3:2'] : ASPECT_RATIOS
