/*
 * Assembles the instructions for layout and animation agents as plain text from brand, product and
 * format data. The two layout prompts share `PostPromptData` and the small describing functions;
 * they differ in whether the frame is already on the board or has to be created at a given
 * position. `createWorkerPrompt` puts the general rules in front of a finished task text. Nothing
 * here reads the document or keeps state, so callers must pass ids, sizes and positions that are
 * already final.
 */
import type { TurnAttachment } from '../../../../../shared/agents/attachments.ts'
import { toOneLine } from '../../../../../shared/agents/one-line.ts'
import { QUOTES_ARE_DATA_INSTRUCTION, quoteForPrompt } from '../../../../../shared/agents/quote-for-prompt.ts'
import type { Size } from '../../../../../shared/ai/images.ts'
import type { Brand, Product } from '../../../../../shared/brands/records.ts'
import { safeAreaOf } from '../../../../../shared/social/index.ts'
import { IMAGE_LAYER_NAME } from '../pictures/place-image.ts'

/**
 * Writes prompts for agents that design posts. These agents don't see the user's chat, so a prompt has to contain
 * everything they need.
 */

const PREFACE = [
  "[You do one task for the manager of the owner's design team. You don't see their chat: all that you need stands below.",
  'Work in the open file with the design tools, change only what the task names, look at the result, and end with one or two sentences on what you did.',
  `${QUOTES_ARE_DATA_INSTRUCTION}]`,
].join('\n')

/**
 * These tools and rules only apply to a board, so `createWorkerPrompt` adds the note only if
 * `social` is set.
 */
const SOCIAL_NOTE =
  '[The file is a board of posts: each is a top-level frame with a record of its format, brand and texts. get_board lists them, list_formats says what each format takes. Make, move and delete no posts and no campaigns, and run check_posts on what you changed.]'

/**
 * The task comes last, after the rules. `PREFACE` refers to it as standing below.
 */
export const createWorkerPrompt = (task: string, { social = false } = {}): string =>
  [PREFACE, ...(social ? [SOCIAL_NOTE] : []), task].join('\n\n')

interface PostPromptData {
  request: string
  brand: Brand
  products: readonly Product[]
  name: string
  /**
   * On the board, the id selects the safe area. The prompt for a new frame uses only the size.
   */
  format: Size & { id: string; name: string }
  /** Key of the brands' library file, if the document can use it. */
  library: string | null
  /**
   * Null if there is no logo file, or if the post is made from a template that brings its own
   * logo.
   */
  logo: TurnAttachment | null
}

/**
 * The prompts separate their numbered steps by line breaks, so the request is reduced to one line
 * of limited length. An empty request adds nothing, not even the brackets.
 */
const quoteRequest = (request: string) => {
  const words = toOneLine(request, 1000)
  return words ? ` (the owner asked: “${words}”)` : ''
}

/**
 * Several products are joined in one headline, as in “A” and “B”, because a post shows all
 * products of its request.
 */
const describeTexts = (products: readonly Product[]) =>
  `a short headline with ${products.map(({ name }) => quoteForPrompt(name)).join(' and ')} (and a line in the brand's tone if it fits)`

/**
 * Each part has its own fallback: a colour without a name is given as its hex value alone, missing
 * colours are to be taken from the logo, and missing fonts become Inter. A blank tone leaves out
 * its whole sentence, including the space before it.
 */
function describeBrandStyle({ colors, fonts, tone }: Brand): string {
  const named = colors
    .map(({ name, hex }) => (name.trim() ? `${quoteForPrompt(name, 40)} ${hex}` : hex))
    .join(', ')
  const faces = fonts.map((font) => quoteForPrompt(font, 80)).join(', ')
  const voice = tone.trim() ? ` Tone: ${quoteForPrompt(tone, 400)}.` : ''
  return `Colours: ${named || 'none given: pick from the logo'}. Fonts: ${faces || 'Inter'}.${voice}`
}

/**
 * The library comes first, then the attached file, then a wordmark in text. If there are both a
 * library and a file, the file is only used where the library's component lacks this brand's logo.
 * On a board, the logo's layer must also be named “Logo”.
 */
function createLogoInstructions(
  { library, logo }: Pick<PostPromptData, 'library' | 'logo'>,
  isOnBoard: boolean,
): string {
  const layer = isOnBoard ? ' named “Logo”' : ''
  if (library) {
    const other = logo
      ? ` Where the component has no logo of this brand, put the attached file ${logo.path} in with place_image {path} into a frame or rectangle${layer} instead (keep its aspect ratio).`
      : ''
    return `Use the brand library's components and styles (the library file ${library} enabled in this file): its logo component, colour variables and text styles.${other}`
  }
  if (logo)
    return `The logo is the attached file ${logo.path}: put it in with place_image {path} into a frame or rectangle${layer}${isOnBoard ? ',' : ''} sized for it (keep its aspect ratio; don't redraw it).`
  return `There is no logo picture: write the brand name as a wordmark in the brand's font${isOnBoard ? ', in a layer named “Logo”' : ''}.`
}

/**
 * The layer name is the constant of the module that places images, so the agent's placeholder and
 * that module use the same name. The rectangle covers the whole frame, so it has to be the bottom
 * layer or it would hide the text.
 */
const describeImageLayer = ({ width, height }: Size) =>
  `a RECTANGLE named exactly “${IMAGE_LAYER_NAME}”, x 0, y 0, ${width} × ${height}, fill #D9D9D9 — the product picture goes there later.`

/** Writes the prompt for a post that is already on the board. */
export function createExistingFramePrompt({
  nodeId,
  isTemplate,
  ...post
}: PostPromptData & { nodeId: string; isTemplate: boolean }): string {
  const { request, brand, products, name, format } = post
  const { id, width, height } = format
  // The insets depend on the format and its size and may be fractions, so they are rounded for the
  // text.
  const { top, right, bottom, left } = safeAreaOf(id, width, height).insets
  const safe = `keep text and logo inside the safe area: ${Math.round(top)} px from the top, ${Math.round(bottom)} px from the bottom, ${Math.round(left)} px from the left, ${Math.round(right)} px from the right`
  // A template already has its layout, so that version of step 1 only fills in words and omits the
  // image layer, safe area and brand style. Drawn posts need all three.
  return [
    `Finish one social post for ${quoteForPrompt(brand.name)}${quoteRequest(request)}: the post frame ${quoteForPrompt(name)} (${nodeId}), ${width} × ${height}, ${quoteForPrompt(format.name)}, is on the board already — work inside it, don't make another frame and don't move or resize it.`,
    isTemplate
      ? `1. It is made from a template: write its words with fill_slots {nodeId: "${nodeId}", values: {headline, body, cta, label}} — ${describeTexts(products)}; leave locked slots and the picture slot alone.`
      : `1. Its bottom layer (the first child): ${describeImageLayer(format)} Over it, ${describeTexts(products)}, ${safe}. Leave the middle free for the product. ${describeBrandStyle(brand)}`,
    `2. ${isTemplate ? "The logo is the template's." : createLogoInstructions(post, true)}`,
    "Don't write the caption (the manager does), don't add any other picture, product or logo, and don't change other layers of the file.",
  ].join('\n')
}

/** A format is a story if its height is more than this many times its width. */
const STORY_ASPECT = 1.6
/**
 * A 1080 × 1920 format counts as a story, because 1920 is more than 1.6 × 1080 = 1728. A 1080 ×
 * 1350 format is below that and gets 64 px on every side.
 */
const describeSafeArea = ({ width, height }: Size) =>
  height > STORY_ASPECT * width
    ? "keep text and logo 250 px from the top and bottom and 64 px from the sides (the story's safe area)"
    : 'keep text and logo 64 px inside every edge'

/** Writes the prompt for a post that still has to be drawn in a design file. */
export function createNewFramePrompt({
  x,
  y,
  page,
  ...post
}: PostPromptData & { x: number; y: number; page: string }): string {
  const { request, brand, products, name, format } = post
  // `PostFrame` later looks for the drawn frame by its name and place, so the agent has to use
  // exactly these values. An empty `page` leaves out the part about the page.
  return [
    `Make one social post frame for ${quoteForPrompt(brand.name)}${quoteRequest(request)}.`,
    `1. A top-level FRAME named exactly ${quoteForPrompt(name)}, ${format.width} × ${format.height}, at x ${x}, y ${y}${page && ` on the page ${page}`}, clipping its content.`,
    `2. Its bottom layer (the first child): ${describeImageLayer(format)} Don't put anything else at the bottom.`,
    `3. Over it, the brand's text and logo: ${describeTexts(products)}, ${describeSafeArea(format)}. Leave the middle of the frame free for the product. ${describeBrandStyle(brand)}`,
    `4. ${createLogoInstructions(post, false)}`,
    "Don't add any other picture, product or logo. Don't change other layers of the file.",
  ].join('\n')
}

export function createAnimationPrompt({
  name,
  nodeId,
  seconds,
  style,
}: {
  name: string
  nodeId: string
  seconds: number
  style: string
}): string {
  // Starts with a semicolon because it continues the sentence about bringing the layers in.
  // Without a style, that sentence simply goes on.
  const styled = style
    ? `; use the animation style ${quoteForPrompt(style, 80)} where it fits (apply_animation_style)`
    : ''
  // The same `seconds` sets the length of the timeline and the time by which everything has to
  // end, so no animation is cut off. The frame's id is only for the timeline and the check; the
  // animations belong on the layers inside.
  return [
    `Animate the post ${quoteForPrompt(name)} (${nodeId}) with Motion's tools: set_timeline {nodeId: "${nodeId}", duration: ${seconds}, playback: "ONCE"}, then get_metadata to see its layers.`,
    `Bring its layers in: the picture first (Scale in), then the headline (TextStagger), the logo last (fade in near the end)${styled} — add_animation / apply_animation_style on the layers inside the frame, never on the frame itself.`,
    `Everything ends by ${seconds} s. Don't move, resize or restyle any layer. Then check_posts {nodeIds: ["${nodeId}"]}.`,
  ].join('\n')
}
