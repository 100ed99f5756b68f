import { shortenUrlForDisplay } from '../../../../shared/agents/reach/addresses.ts'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { createUntrustedResult } from '../../../../shared/agents/reach/untrusted.ts'
import type { ToolItem, ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { ImageProcessor } from '../../../pictures/index.ts'
import type { OutsideCallContext } from '../outside-access.ts'
import { openPage, type WebPagesParts } from './open-page.ts'
import { type Outline, outline, wholeHeight } from './outline.ts'

const { outlineText, links, height: MOST_HEIGHT, modelHeight } = REACH_LIMITS.web
const WIDTH_LIMITS = { least: 320, most: 2560, usual: 1280 }
const HEIGHT = 800
const MOST_WIDTH = 1280
const MOST_PNG = 2.5 * 1024 * 1024

/** Runs the tool `open_web_page`: returns a page's text and a screenshot. */
export async function readWebPage(
  services: WebPagesParts & { pictures: Pick<ImageProcessor, 'make'> },
  args: Record<string, unknown>,
  context: OutsideCallContext,
): Promise<ToolResult> {
  const width = Math.min(
    WIDTH_LIMITS.most,
    Math.max(WIDTH_LIMITS.least, Math.round(Number(args.width)) || WIDTH_LIMITS.usual),
  )
  const colorScheme = args.colorScheme === 'dark' ? 'dark' : 'light'
  const wish = { url: String(args.url ?? ''), width, height: HEIGHT, colorScheme } as const
  const { page, url, stopReason, close } = await openPage(services, wish, context)
  try {
    const height =
      args.fullPage === true ? Math.max(HEIGHT, await page.run(wholeHeight, MOST_HEIGHT)) : HEIGHT
    const said = await page.run(outline, outlineText, links)
    const bytes = await page.picture({ x: 0, y: 0, width, height: Math.min(height, modelHeight) })
    const picture = await toAgentImage(
      services.pictures,
      bytes,
      width,
      Math.min(height, modelHeight),
      MOST_WIDTH,
    )
    return createUntrustedResult(
      `web:${shortenUrlForDisplay(url)}`,
      formatPageText(url, said, stopReason()),
      picture,
    )
  } finally {
    await close()
  }
}

function formatPageText(url: string, pageOutline: Outline, earlyStopReason: string | null): string {
  const { title, description, headings, text, cut, links: found } = pageOutline
  const list = found.map(({ text: name, href }) => `- ${name || '(no text)'} → ${href}`)
  return [
    `URL: ${url}`,
    title && `Title: ${title}`,
    description && `Description: ${description}`,
    headings.length > 0 && ['Headings:', ...headings].join('\n'),
    text && `Text:\n${text}${cut ? '\n[… more text on the page]' : ''}`,
    list.length > 0 && ['Links:', ...list].join('\n'),
    earlyStopReason && `Note: stopped loading early: ${earlyStopReason}.`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** Converts a screenshot to an image that isn't too large for agents' models. */
export async function toAgentImage(
  imageProcessor: Pick<ImageProcessor, 'make'>,
  pngBytes: Uint8Array,
  width: number,
  height: number,
  maxWidth: number,
): Promise<ToolItem[]> {
  const scale = Math.min(1, maxWidth / width)
  const side = Math.round(Math.max(width, height) * scale)
  const png =
    scale < 1 ? (await imageProcessor.make({ bytes: pngBytes, side, format: 'png' }))?.bytes : pngBytes
  const isSmall = png !== undefined && png.length < MOST_PNG
  const made = isSmall
    ? png
    : (await imageProcessor.make({ bytes: pngBytes, side, format: 'jpeg', quality: 75 }))?.bytes
  if (!made) return []
  const mimeType = isSmall ? 'image/png' : 'image/jpeg'
  return [{ type: 'image', data: Buffer.from(made).toString('base64'), mimeType }]
}
