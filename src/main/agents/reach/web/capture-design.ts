import { convertCaptureToLayers, type Rect } from '../../../../shared/agents/capture/index.ts'
import { toPlainLayerName } from '../../../../shared/agents/capture/simplify.ts'
import { shortenUrlForDisplay } from '../../../../shared/agents/reach/addresses.ts'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { wrapUntrustedText } from '../../../../shared/agents/reach/untrusted.ts'
import {
  createErrorResult,
  type ToolItem,
  type ToolResult,
  textOfResult,
} from '../../../../shared/agents/tool-call.ts'
import type { ImageProcessor } from '../../../pictures/index.ts'
import type { OutsideCallContext } from '../outside-access.ts'
import { storeListMarkers } from './list-markers.ts'
import { openPage, type WebPagesParts } from './open-page.ts'
import { wholeHeight } from './outline.ts'
import { toAgentImage } from './read-page.ts'
import { showOnlyImage } from './show-alone.ts'
import { walkPage } from './walker/in-page.ts'

export interface CaptureParts extends WebPagesParts {
  pictures: Pick<ImageProcessor, 'make'>
  /** Runs a tool of the editor in the file to which the chat belongs. */
  runInFile(
    call: { name: string; args: Record<string, unknown> },
    context: OutsideCallContext,
  ): Promise<ToolResult>
}

const { pictures: MOST_PICTURES, layers: MOST_LAYERS, height: MOST_HEIGHT, modelHeight } = REACH_LIMITS.web
/**
 * Maximum number of HTML boxes to read. It exceeds the limit for layers, because many boxes only contain others and
 * don't become layers.
 */
const MOST_BOXES = MOST_LAYERS * 3
const MOST_SELECTOR = 500
const MOST_PNG = 2 * 1024 * 1024
const MOST_WIDTH = 1600

const clampNumber = (value: unknown, least: number, most: number, usual: number) =>
  Math.min(most, Math.max(least, Math.round(Number(value)) || usual))
const trimmedText = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

const tooLargeResult = (what: string): ToolResult =>
  createErrorResult(
    `That is ${what}. Capture a part of the page with \`selector\` (the outline's headings help find the sections).`,
  )

/** Runs the tool `capture_web_design`: converts a web page, or a part of it, to layers. */
export async function captureWebDesign(
  services: CaptureParts,
  args: Record<string, unknown>,
  context: OutsideCallContext,
): Promise<ToolResult> {
  const width = clampNumber(args.width, 320, 2560, 1440)
  const height = clampNumber(args.height, 320, 4000, 900)
  const selector = trimmedText(args.selector).slice(0, MOST_SELECTOR) || 'html'
  const parentId = trimmedText(args.parentId)
  const colorScheme = args.colorScheme === 'dark' ? 'dark' : 'light'
  const wish = { url: String(args.url ?? ''), width, height, colorScheme } as const
  const { page, url, stopReason, close } = await openPage(services, wish, context)
  try {
    const seen = Math.max(height, await page.run(wholeHeight, MOST_HEIGHT))
    await page.run(storeListMarkers)
    const found = await page.run(walkPage, selector, MOST_BOXES)
    if (!found) return createErrorResult(`Nothing on the page matches the selector ${selector}.`)
    const { tree, title, bg, isCut, unmade } = found
    if (isCut) return tooLargeResult(`more than ${MOST_BOXES} boxes, more than can be read at once`)
    if (!tree) return createErrorResult('Nothing visible to capture there.')
    const whole = Math.max(seen, found.height)
    const crop = async ({ x, y, w, h }: Rect, pic?: number) => {
      const [left, top] = [Math.max(0, Math.floor(x)), Math.max(0, Math.floor(y))]
      const area = {
        x: left,
        y: top,
        width: Math.min(Math.ceil(x + w), width) - left,
        height: Math.min(Math.ceil(y + h), whole) - top,
      }
      if (area.width < 1 || area.height < 1) return null
      await page.run(showOnlyImage, pic ?? null)
      const png = await page.picture(area, true)
      const side = Math.max(area.width, area.height)
      const made =
        png.length < MOST_PNG
          ? png
          : (await services.pictures.make({ bytes: png, side, format: 'jpeg', quality: 85 }))?.bytes
      return made ? Buffer.from(made).toString('base64') : null
    }
    const part = selector === 'html' ? '' : selector
    const place = shortenUrlForDisplay(url)
    const name =
      trimmedText(args.name) ||
      [toPlainLayerName(title) || new URL(url).host, part].filter(Boolean).join(' — ')
    // clip a whole page to what users see: nothing sticks out at its sides, and it is at least as high as the window
    const paper = part ? {} : { x: 0, y: 0, w: width, h: whole, clip: true }
    const design = await convertCaptureToLayers(
      { ...tree, ...paper, c: { ...tree.c, bg: tree.c?.bg ?? bg } },
      { name, mostPictures: MOST_PICTURES, ...(parentId && { crop }) },
    )
    const { spec, layers, pictures, skipped, fonts } = design
    if (layers > MOST_LAYERS) return tooLargeResult(`${layers} layers (the limit is ${MOST_LAYERS})`)
    if (pictures > 0) await page.run(showOnlyImage, null)
    const shown = Math.min(seen, modelHeight)
    const bytes = await page.picture({ x: 0, y: 0, width, height: shown })
    const picture = await toAgentImage(services.pictures, bytes, width, shown, MOST_WIDTH)
    const early = stopReason()
    const summary = [
      // don't show the URL after redirects: the website chooses it, and could write instructions into it
      `Captured ${shortenUrlForDisplay(args.url)}${part && ` (${part})`} at ${width} px: ${layers} layers, ${pictures} pictures`,
      skipped > 0 ? ` (${skipped} more left as plain rectangles)` : '',
      '.',
      unmade > 0 ? ` ${unmade} marks that its style sheets add (::before, ::after) were left out.` : '',
      early ? ` Stopped loading early: ${early}.` : '',
    ].join('')
    // the website chooses the names of its fonts, so they are marked as untrusted
    const named = `Fonts: ${fonts.join(', ') || 'Inter'}`
    const answer = (text: string, outside = ''): ToolItem[] => [
      { type: 'text', text },
      { type: 'text', text: wrapUntrustedText(`web:${place}`, `${named}\n${outside}`.trim()) },
      ...picture,
    ]
    if (!parentId) {
      const json = JSON.stringify(spec)
      return json.length > REACH_LIMITS.text
        ? {
            content: answer(
              `${summary}\nThe specs are too long to send (${json.length} characters): call again with \`parentId\` to create the layers directly, or capture a part with \`selector\`.`,
            ),
          }
        : {
            content: answer(
              `${summary}\nThe create_nodes spec (pictures left out — call again with \`parentId\` to get them):`,
              json,
            ),
          }
    }
    context.signal.throwIfAborted()
    // pause the time limit for good: an agent that gets a timeout would create the layers a second time
    context.holdClock()
    const made = await services.runInFile(
      { name: 'create_nodes', args: { parentId, nodes: [spec] } },
      context,
    )
    return {
      content: answer(summary, textOfResult(made)),
      ...(made.isError && { isError: true }),
      ...(made.touched && { touched: made.touched }),
    }
  } finally {
    await close()
  }
}
