import type { TurnAttachment } from '../../../../../shared/agents/attachments.ts'
import type { ImageRoute } from '../../../../../shared/agents/post-briefs.ts'
import { type ToolResult, textOfResult } from '../../../../../shared/agents/tool-call.ts'
import type { Size } from '../../../../../shared/ai/images.ts'
import { type Brand, findLogo, PICTURE_EXTENSION } from '../../../../../shared/brands/records.ts'
import { IDENTITY_MATRIX, type Matrix, multiply } from '../../../../../shared/geometry/matrix.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { base64ToBytes, bytesToBase64 } from '../../../../../shared/schema/index.ts'
import { shrinkForModel } from '../../../images/scale.ts'
import type { ManagerEnv, StudioImage } from '../manager-env.ts'
import type { BuiltPrompt, Reference } from './prompts.ts'

/** Name of the layer that agents leave empty for a post's image. */
export const IMAGE_LAYER_NAME = 'Picture'
/** Longest side of reference images, in px. Models don't use more detail. */
const MAX_REFERENCE_SIDE = 1568

/** Returns a tool's result as an object. If the tool has failed, throws its message. */
export async function parseToolResult<Answer>(
  result: Promise<ToolResult>,
  fallbackMessage: string,
): Promise<Answer> {
  const given = await result
  if (given.isError) throw new Error(textOfResult(given) || fallbackMessage)
  return JSON.parse(textOfResult(given)) as Answer
}

// ---------------------------------------------------------------- references

/**
 * Returns a function that loads reference images from the library of brands. Each image is loaded only once, even if
 * many posts of a request use it.
 */
export function createReferenceImageLoader({ brands }: Pick<ManagerEnv, 'brands'>) {
  const known = new Map<string, Promise<string>>()
  return ({ brandId, imageId }: Reference): Promise<string> => {
    const key = `${brandId}/${imageId}`
    let data = known.get(key)
    if (!data) {
      data = brands
        .image(brandId, imageId)
        .then((picture) => shrinkForModel(picture, MAX_REFERENCE_SIDE, 'image/webp'))
        .then((picture) => picture.data)
      known.set(key, data)
      // Forget a failed attempt, so that the next image tries again.
      data.catch(() => known.delete(key))
    }
    return data
  }
}
export type ReferenceReader = ReturnType<typeof createReferenceImageLoader>

export interface ImageJob {
  route: ImageRoute
  built: BuiltPrompt
  size: Size
  /** The image to change, encoded as base64. */
  image?: string
}

export async function generateImage(
  env: Pick<ManagerEnv, 'brands' | 'runImage'>,
  { route, built, size, image }: ImageJob,
  signal: AbortSignal,
  loadReference = createReferenceImageLoader(env),
): Promise<StudioImage> {
  const { prompt, aspectRatio } = built
  const references = await Promise.all(
    built.references.map(async (reference) => ({
      data: await loadReference(reference),
      role: reference.role,
    })),
  )
  signal.throwIfAborted()
  return env.runImage({ route, prompt, references, aspectRatio, size, ...(image && { image }) }, signal)
}

// ---------------------------------------------------------------- frames

type Frames = Pick<ManagerEnv, 'read' | 'tool' | 'pictureSlot'>

/** Returns the layer for a frame's image. If there is none, creates it at the bottom of the frame. */
export async function findOrCreateImageLayer(env: Frames, frameId: string): Promise<string> {
  const frame = env.read(frameId)
  if (!frame) throw new Error(t("The frame isn't there any more."))
  const known =
    env.pictureSlot(frameId) ?? frame.childIds.find((child) => env.read(child)?.name === IMAGE_LAYER_NAME)
  if (known) return known
  const failed = t("Couldn't make the frame's Picture layer.")
  const { width, height } = frame.size
  const spec = { type: 'RECTANGLE', name: IMAGE_LAYER_NAME, x: 0, y: 0, width, height }
  const made = await env.tool('create_nodes', { parentId: frameId, nodes: [spec] })
  const layer = made.touched?.[0]
  if (made.isError || !layer) throw new Error(failed)
  const moved = await env.tool('reparent_nodes', { nodeIds: [layer], parentId: frameId, index: 0 })
  if (moved.isError) throw new Error(failed)
  return layer
}

/** Returns the transform of a layer relative to a frame that contains it at any depth, or null if it isn't inside. */
export function nodeToFrameTransform(
  env: Pick<ManagerEnv, 'read'>,
  frameId: string,
  nodeId: string,
): Matrix | null {
  if (nodeId === frameId) return IDENTITY_MATRIX
  for (const child of env.read(frameId)?.childIds ?? []) {
    const within = nodeToFrameTransform(env, child, nodeId)
    const layer = within && env.read(child)
    if (within && layer) return multiply(layer.transform, within)
  }
  return null
}

/** Puts an image into a frame, and returns the layer that shows it. */
export async function placeImage(
  env: Frames,
  frameId: string,
  { data }: Pick<StudioImage, 'data'>,
): Promise<string> {
  const nodeId = await findOrCreateImageLayer(env, frameId)
  const placed = await env.tool('place_image', { nodeId, data: bytesToBase64(data), scaleMode: 'FILL' })
  if (placed.isError)
    throw new Error(textOfResult(placed).replaceAll('\n', ' ') || t("The picture couldn't be placed."))
  return nodeId
}

// ---------------------------------------------------------------- logo

/**
 * Saves the brand's logo in the chat's folder, for agents that design posts. Returns null if there is no logo or it
 * can't be saved.
 */
export async function attachLogoFile(
  env: Pick<ManagerEnv, 'brands' | 'attach'>,
  brand: Brand,
): Promise<TurnAttachment | null> {
  const logo = findLogo(brand)
  if (!logo) return null
  const name = `${brand.name.replace(/[^\p{L}\p{N}_-]+/gu, '-')}-logo.${PICTURE_EXTENSION[logo.mime]}`
  try {
    const { data } = await env.brands.image(brand.id, logo.id)
    const [file] = await env.attach([{ name, bytes: base64ToBytes(data) }])
    return file ?? null
  } catch {
    return null
  }
}
