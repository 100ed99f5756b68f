/*
 * Draws one layer or a whole page as a PNG for an agent. The scale is computed from the layer's
 * size or the page's export size, the engine draws once fonts and images are ready, and an
 * oversized result is shrunk before it is converted to sRGB and encoded. The drawing functions
 * return either pixels or a string, and a string is the error message for the agent.
 */
import type { EnginePixels } from '../../../../../../engine/index.ts'
import { createErrorResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { convertColorProfile } from '../../../../../shared/export/images.ts'
import { missingContentMessage } from '../../../../../shared/export/loss-messages.ts'
import { exportWhenReady, type MissingContent } from '../../../../../shared/export/render-export.ts'
import type { Setting } from '../../../../../shared/export/settings.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import { agentPageOf, namedOrSelectedLayerIds, numberInRange, type ToolEnv } from '../../calls/tool-env.ts'
import { encodePng } from '../../png.ts'

/** Small layers are enlarged by at most this factor. */
const MAX_ZOOM = 2

type Engine = ToolEnv['ed']['engine']

interface RenderedPixels {
  pixels: EnginePixels
  lacking?: MissingContent
}

/**
 * The value is a factor on the layer's own size, not a size in pixels.
 */
const createExportSetting = (value: number) =>
  ({ imageType: 'PNG', constraint: { type: 'CONTENT_SCALE', value } }) as Setting

/**
 * Draws layers after their fonts and images have loaded. Fonts and images that aren't available are listed in
 * `lacking`.
 */
async function renderWhenReady(
  engine: Engine,
  refs: readonly string[],
  exportSetting: Setting,
): Promise<RenderedPixels | string> {
  const answer = await exportWhenReady(engine, refs, exportSetting)
  if (answer.status === 'ok' && 'pixels' in answer)
    return { pixels: answer.pixels as EnginePixels, lacking: answer.lacking }
  return `Couldn't draw the screenshot${answer.status === 'error' && answer.message ? `: ${answer.message}` : ''}.`
}

async function renderLayer(engine: Engine, ref: string, maxSize: number): Promise<RenderedPixels | string> {
  const { x = 0, y = 0 } = engine.readNode(ref, { fields: ['size'] })?.size ?? {}
  // With a limit of 1024, a 400 × 300 layer could grow 2.56 times but gets 2, and a 4096 × 1000
  // layer gets 0.25. If a side is 0 or unknown, such as the height of a horizontal line, the scale
  // is 1.
  const scale = x && y ? Math.min(MAX_ZOOM, maxSize / Math.max(x, y)) : 1
  return renderWhenReady(engine, [ref], createExportSetting(scale))
}

/** Draws all visible layers of a page on the page's background colour, scaled to fit into `maxSize` px. */
async function renderPage(engine: Engine, pageId: string, maxSize: number): Promise<RenderedPixels | string> {
  const inside = engine.readNode(pageId, { fields: [], childIds: true })?.childIds ?? []
  // Only an explicit false hides a layer; a missing value counts as visible.
  const shown = engine.readNodes(inside, { fields: ['visible'] }).filter(({ visible }) => visible !== false)
  const refs = shown.map(({ guid }) => guid)
  // Without any layers, the engine would export the page that is open on the canvas.
  const [size] = refs.length ? (engine.exportInfo(refs, { ...createExportSetting(1) })?.targets ?? []) : []
  if (!size) return 'The page is empty.'
  // The size was measured at scale 1 for all shown layers together, so this factor applies
  // directly to their common bounds.
  const scale = Math.min(MAX_ZOOM, maxSize / Math.max(size.width, size.height))
  return renderWhenReady(engine, refs, { ...createExportSetting(scale), contentsOnly: false })
}

/** Scales down an image that is larger than requested, because strokes or shadows extend beyond the layer. */
function shrinkPixels({ pixels, width, height }: EnginePixels, factor: number): EnginePixels {
  // Each side stays at least 1 px: at factor 0.25, a 4096 × 1 image becomes 1024 × 1 instead of
  // losing its height.
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * factor))) as [number, number]
  const small = new Uint8ClampedArray(w * h * 4)
  // Viewing the bytes as 32-bit numbers copies the four channels of a pixel in one step. The byte
  // offset is needed because the pixels may start in the middle of a larger buffer; it must be a
  // multiple of 4, or the constructor throws.
  const [from, to] = [
    new Uint32Array(pixels.buffer, pixels.byteOffset, width * height),
    new Uint32Array(small.buffer),
  ]
  // Takes the nearest source pixel without blending: at factor 0.5, column 3 reads source column
  // 6. The minimum keeps rounded positions inside the last row and column.
  for (let y = 0; y < h; y++)
    for (let x = 0; x < w; x++)
      to[y * w + x] =
        from[
          Math.min(height - 1, Math.floor(y / factor)) * width + Math.min(width - 1, Math.floor(x / factor))
        ]!
  return { pixels: small, width: w, height: h }
}

export async function getScreenshot(env: ToolEnv, args: Record<string, unknown>): Promise<ToolResult> {
  const { engine } = env.ed
  const maxSize = Math.round(numberInRange(args.maxSize, 32, 2048, 1024))
  // Only the first layer is drawn, even if several are named or selected. An empty list falls back
  // to the agent's page.
  const [target = agentPageOf(env)] = namedOrSelectedLayerIds(env, args, { orPage: true })
  const isPage = engine.readNode(target, { fields: [] })?.type === 'CANVAS'
  const drawn = await (isPage ? renderPage : renderLayer)(engine, target, maxSize)
  if (typeof drawn === 'string') return createErrorResult(drawn)
  // Measures the drawn image rather than the layer, since the scale was computed without strokes
  // and shadows.
  const longest = Math.max(drawn.pixels.width, drawn.pixels.height)
  const { pixels, width, height } =
    longest > maxSize ? shrinkPixels(drawn.pixels, maxSize / longest) : drawn.pixels
  const png = await encodePng(width, height, convertColorProfile(pixels, engine.colorProfile, 'SRGB'))
  const what = isPage
    ? `the page ${engine.pages().find(({ guid }) => guid === target)?.name ?? target}`
    : target
  return {
    content: [
      { type: 'image', data: bytesToBase64(png), mimeType: 'image/png' },
      {
        type: 'text',
        text: `${width} × ${height} px of ${what}${drawn.lacking ? `. ${missingContentMessage(drawn.lacking)}` : ''}`,
      },
    ],
  }
}
