/*
 * Collects what the manager needs to judge frames: the stored request, its brand and products, and
 * a screenshot of each frame. Missing data doesn't stop the review: an unknown brief leaves the
 * brand empty, and a frame that is gone gets an error entry in place of a picture. The answer is
 * one content list, with the facts first and then the pictures, each introduced by a line that
 * names its frame.
 */
import {
  createErrorResult,
  createTextResult,
  type ToolItem,
  type ToolResult,
} from '../../../../../shared/agents/tool-call.ts'
import type { Brand, Product } from '../../../../../shared/brands/records.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { readText, readTexts } from '../tools/arguments.ts'

/**
 * The description of the review tool states this number as plain text, so change both together.
 */
const MAX_FRAMES = 12
const MAX_IMAGE_SIDE = 2048

const CHECK =
  "Every sharp text reads exactly; shapes and colours as the references (library_image); nothing extra (another product, another logo, added text); nothing missing or cropped; soft small print illegible, not readable wrong words; the frame's text and logo inside the safe area. Then report_review (boxes in each frame's own coordinates)."

/** Returns an earlier request for posts, with its brand and products if the library still contains them. */
export async function loadBriefWithBrand(
  { data, brands }: Pick<ManagerEnv, 'data' | 'brands'>,
  briefId: string,
) {
  const brief = data().briefs?.find(({ id }) => id === briefId) ?? null
  // A brand that fails to load counts as missing, and then there are no products either.
  const brand = brief && (await brands.get(brief.brandId).catch(() => null))
  // Keeps the order of the brand, not of the request; products deleted since then simply drop out.
  const products = brand?.products.filter(({ id }) => brief?.productIds.includes(id)) ?? []
  return { brief, brand, products }
}

const describeBrand = ({ id, name, colors, fonts }: Brand) => ({ id, name, colors, fonts })
const describeProduct = ({ id, name, shape, labels, images }: Product) => {
  const texts = (tier: string) => labels.filter((label) => label.tier === tier).map(({ text }) => text)
  return {
    id,
    name,
    shape,
    sharpTexts: texts('sharp'),
    softTexts: texts('soft'),
    references: images.map((image) => ({ imageId: image.id, role: image.role })),
  }
}

/** Returns images of frames for the manager to review, with the texts and other data that the frames should match. */
export async function captureFramesForReview(
  env: ManagerEnv,
  args: Record<string, unknown>,
): Promise<ToolResult> {
  // Ids beyond the limit are dropped, and the answer doesn't mention them.
  const ids = readTexts(args.nodeIds).slice(0, MAX_FRAMES)
  if (ids.length === 0) return createErrorResult('review needs nodeIds (the frames).')
  const { brief, brand, products } = await loadBriefWithBrand(env, readText(args.briefId))
  const frames: object[] = []
  const pictures: ToolItem[] = []
  for (const nodeId of ids) {
    const frame = env.read(nodeId)
    if (!frame) {
      frames.push({ nodeId, error: 'not on the canvas any more' })
      continue
    }
    const { name, width, height } = frame
    frames.push({ nodeId, name, width, height })
    // Asks for twice the longer side, within the limit: 400 × 300 gives 800, while 1080 × 1350
    // would give 2700 and is held at 2048.
    const maxSize = Math.min(MAX_IMAGE_SIDE, 2 * Math.max(width, height))
    const shot = await env.tool('get_screenshot', { nodeId, maxSize })
    // Keeps the images only, so that other content of the screenshot tool doesn't mix with the
    // line that introduces the frame.
    const images = shot.content.filter(({ type }) => type === 'image')
    pictures.push({ type: 'text', text: `Frame “${name}” (${nodeId}), ${width} × ${height}:` }, ...images)
  }
  const facts = createTextResult({
    briefId: brief?.id ?? null,
    ...(brief && { request: brief.request }),
    brand: brand && describeBrand(brand),
    products: products.map(describeProduct),
    frames,
    check: CHECK,
  })
  return { content: [...facts.content, ...pictures] }
}
