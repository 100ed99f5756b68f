import type { EnginePixels } from '../../../../../../engine/index.ts'
import { errorResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { convertPixels } from '../../../../../shared/export/images.ts'
import { exportWhenReady } from '../../../../../shared/export/pipeline.ts'
import type { Setting } from '../../../../../shared/export/settings.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import { limited, pageOf, readTargets, type ToolEnv } from '../../calls/env.ts'
import { encodePng } from '../../png.ts'

/** Small layers are drawn this much larger. */
const MOST_ZOOM = 2

type Engine = ToolEnv['ed']['engine']

const setting = (value: number) =>
  ({ imageType: 'PNG', constraint: { type: 'CONTENT_SCALE', value } }) as Setting

async function layerPixels(engine: Engine, ref: string, maxSize: number): Promise<EnginePixels | string> {
  const { x = 0, y = 0 } = engine.readNode(ref, { fields: ['size'] })?.size ?? {}
  const scale = x && y ? Math.min(MOST_ZOOM, maxSize / Math.max(x, y)) : 1
  const answer = await exportWhenReady(engine, [ref], setting(scale))
  if (answer.status === 'ok' && 'pixels' in answer) return answer.pixels as EnginePixels
  return `Couldn't draw the screenshot${answer.status === 'error' && answer.message ? `: ${answer.message}` : ''}.`
}

/** A page's visible layers on its colour, whole, at a scale at which it can be read as far as that goes. */
async function pagePixels(engine: Engine, page: string, maxSize: number): Promise<EnginePixels | string> {
  const inside = engine.readNode(page, { fields: [], childIds: true })?.childIds ?? []
  const shown = engine.readNodes(inside, { fields: ['visible'] }).filter(({ visible }) => visible !== false)
  const box = engine.pageBox(shown.map(({ guid }) => guid))
  if (!box || !(box.width > 0 && box.height > 0)) return 'The page is empty.'
  // waits for the fonts and pictures of what is on it
  await exportWhenReady(engine, shown.map(({ guid }) => guid).slice(0, 1), setting(0.01))
  const scale = Math.min(MOST_ZOOM, maxSize / Math.max(box.width, box.height))
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  const pixels = engine.renderRegionPixels({
    page,
    x: box.x,
    y: box.y,
    w: box.width,
    h: box.height,
    width: side(box.width),
    height: side(box.height),
  })
  return pixels ?? "Couldn't draw the screenshot."
}

/** Outlines and shadows may reach further than asked for. */
function shrink({ pixels, width, height }: EnginePixels, factor: number): EnginePixels {
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * factor))) as [number, number]
  const small = new Uint8ClampedArray(w * h * 4)
  const [from, to] = [
    new Uint32Array(pixels.buffer, pixels.byteOffset, width * height),
    new Uint32Array(small.buffer),
  ]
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
  const maxSize = Math.round(limited(args.maxSize, 32, 2048, 1024))
  const [target = pageOf(env)] = readTargets(env, args, { orPage: true })
  const isPage = engine.readNode(target, { fields: [] })?.type === 'CANVAS'
  const drawn = await (isPage ? pagePixels : layerPixels)(engine, target, maxSize)
  if (typeof drawn === 'string') return errorResult(drawn)
  const longest = Math.max(drawn.width, drawn.height)
  const { pixels, width, height } = longest > maxSize ? shrink(drawn, maxSize / longest) : drawn
  const png = await encodePng(width, height, convertPixels(pixels, engine.colorProfile, 'SRGB'))
  const what = isPage
    ? `the page ${engine.pages().find(({ guid }) => guid === target)?.name ?? target}`
    : target
  return {
    content: [
      { type: 'image', data: bytesToBase64(png), mimeType: 'image/png' },
      { type: 'text', text: `${width} × ${height} px of ${what}` },
    ],
  }
}
