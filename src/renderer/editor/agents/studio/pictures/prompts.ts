import { toOneLine } from '../../../../../shared/agents/one-line.ts'
import type { StudioBrief } from '../../../../../shared/agents/post-briefs.ts'
import { quoteForPrompt } from '../../../../../shared/agents/quote-for-prompt.ts'
import {
  type AspectRatio,
  closestAspectRatio,
  MAX_REFERENCES,
  type Size,
} from '../../../../../shared/ai/images.ts'
import type { Brand, Product } from '../../../../../shared/brands/records.ts'

/** Writes prompts for image models. They describe the products, the texts on their labels, and the scene. */

const PACKSHOTS_PER_PRODUCT = 2
const LABELS_PER_PRODUCT = 2

/** An image from the library of brands that is sent along with a prompt. `role` says what it shows. */
export interface Reference {
  brandId: string
  imageId: string
  role: string
}
export interface BuiltPrompt {
  prompt: string
  references: Reference[]
  aspectRatio: AspectRatio
}

/**
 * Maximum length of a name in a prompt, in characters. Names are also part of the descriptions of reference images, for
 * which providers accept at most 200 characters.
 */
const MAX_NAME_LENGTH = 100
const MAX_LINE_LENGTH = 400
/** Maximum number of characters for all label texts, so that the rules after them still fit into the prompt. */
const MAX_LABEL_CHARS = 2400
/** Maximum number of characters for the descriptions of all products. */
const MAX_SHAPE_CHARS = 1600

const shortNameOf = ({ name }: { name: string }) => toOneLine(name, MAX_NAME_LENGTH)

/**
 * Returns at most `maxCount` reference images. If there are more, they are chosen in this order:
 * - the first photo of each product
 * - close-ups of labels
 * - further photos of the products
 * - style images
 */
export function chooseReferenceImages(
  { id: brandId, logos }: Brand,
  products: readonly Product[],
  maxCount = MAX_REFERENCES,
): Reference[] {
  const found: { rank: number; reference: Reference }[] = []
  const add = (rank: number, imageId: string, role: string) =>
    found.push({ rank, reference: { brandId, imageId, role } })
  for (const product of products) {
    const of = (role: string, most: number) =>
      product.images.filter((image) => image.role === role).slice(0, most)
    for (const [i, { id }] of of('packshot', PACKSHOTS_PER_PRODUCT).entries())
      add(i === 0 ? 0 : 2, id, `Product reference ${i + 1}: ${shortNameOf(product)}`)
    for (const { id } of of('label', LABELS_PER_PRODUCT))
      add(1, id, `Label close-up: ${shortNameOf(product)}`)
  }
  for (const image of logos.filter(({ role }) => role === 'style'))
    add(3, image.id, `Style reference: ${shortNameOf(image)}`)
  const kept = new Set([...found].sort((a, b) => a.rank - b.rank).slice(0, maxCount))
  return found.filter((each) => kept.has(each)).map(({ reference }) => reference)
}

/** Returns the first lines that fit into `maxChars` characters. */
function linesThatFit(lines: readonly string[], maxChars: number): string[] {
  let length = 0
  return lines.filter((line) => (length += line.length + 1) <= maxChars)
}

/** Returns a section of a prompt with its title, or nothing if it has no lines. */
const promptSection = (title: string, lines: readonly string[]) =>
  lines.length > 0 ? ['', title, ...lines] : []

const labelTextLines = (products: readonly Product[]) =>
  linesThatFit(
    products.flatMap((product) => {
      const texts = product.labels
        .filter(({ tier }) => tier === 'sharp')
        .map(({ text }) => quoteForPrompt(text))
      return texts.length > 0
        ? [`- ${shortNameOf(product)}: ${texts.join(', ')}`.slice(0, MAX_LABEL_CHARS)]
        : []
    }),
    MAX_LABEL_CHARS,
  )

const productLines = (products: readonly Product[]) =>
  linesThatFit(
    products.flatMap((product) => {
      const shape = toOneLine(product.shape, MAX_LINE_LENGTH)
      return shape ? [`- ${shortNameOf(product)}: ${shape}`] : []
    }),
    MAX_SHAPE_CHARS,
  )

const SMALL_PRINT =
  "All other print on the labels (ingredients, directions, warnings, addresses) is soft and too small to read: hint at it with blurred lines, and never write words of your own there. Write the sharp texts exactly as they stand here, letter by letter, and leave out any that can't be seen from this angle."

const VARIATIONS = [
  'Eye level, the product in the middle, calm surroundings.',
  'From slightly below, so that the product looks tall; more sky or wall above it.',
  'Closer, from a three-quarter angle, with a soft background.',
  'Wider, with more of the place around the product, which still stands out first.',
  'Low side light with long soft shadows.',
  'From slightly above, on a surface that shows its texture.',
]

function fidelityRules(products: readonly Product[]): string[] {
  const several = products.length > 1
  const names = products.map(shortNameOf).join(', ')
  return [
    `PRODUCT FIDELITY (the most important rule). The reference images show the real product${several ? 's' : ''} (${names}). Draw ${several ? 'each of them' : 'it'} exactly as in ${several ? 'its' : 'the'} reference: the same shape, proportions, colours, cap, label layout and logo. Do not redraw, restyle, simplify or invent any part of the product, and do not redraw the logo: copy it as it is on the reference. Never change the number of products or add another product.`,
    `Show ${several ? 'every product' : 'the product'} whole: uncropped, in front, not hidden behind anything, not transparent, not cut by the edge of the picture.`,
    several
      ? 'Relative sizes follow the real shapes described below (a 20 L jerrycan stands about twice as tall as a 1 L bottle). Keep them in proportion to each other.'
      : "Keep the product's size believable for its real shape described below.",
  ]
}

const describeColors = ({ colors }: Brand) =>
  colors.map(({ name, hex }) => `${toOneLine(name, 40)} ${hex}`.trim()).join(', ')

export function sceneLines({ scene }: Pick<StudioBrief, 'scene'>, brand: Brand, variation: number): string[] {
  const number = Math.max(1, Math.round(variation))
  const tone = toOneLine(brand.tone, MAX_LINE_LENGTH)
  const wanted = toOneLine(scene, 1000) || 'A clean, natural setting that suits the brand'
  return [
    `Scene: ${wanted}.`,
    ...(tone ? [`The brand's look and voice: ${tone}`] : []),
    ...(brand.colors.length > 0
      ? [`Brand colours, for the mood of the scene: ${describeColors(brand)}.`]
      : []),
    `Variation ${number}. ${VARIATIONS[(number - 1) % VARIATIONS.length]}`,
  ]
}

export function buildImagePrompt(
  brief: Pick<StudioBrief, 'scene'>,
  brand: Brand,
  products: readonly Product[],
  format: Size & { name: string },
  variation: number,
): BuiltPrompt {
  const references = chooseReferenceImages(brand, products)
  const aspectRatio = closestAspectRatio(format) ?? '1:1'
  const lines = [
    `Make one photorealistic advertising picture for ${shortNameOf(brand)}, in the aspect ratio ${aspectRatio} (the ${shortNameOf(format)} format).`,
    ...promptSection(
      'REFERENCE IMAGES (in this order):',
      references.map(({ role }, i) => `Image ${i + 1}: ${role}`),
    ),
    '',
    ...fidelityRules(products),
    ...promptSection('THE PRODUCTS:', productLines(products)),
    ...promptSection('LABEL TEXTS (sharp):', labelTextLines(products)),
    ...promptSection('SMALL PRINT:', [SMALL_PRINT]),
    ...promptSection('THE SCENE:', sceneLines(brief, brand, variation)),
    '',
    'NO EXTRA TEXT: add no captions, titles, watermarks, borders, price tags or extra logos anywhere in the picture. The layout adds the text and the brand logo later. Leave calm space for it.',
  ]
  return { prompt: lines.join('\n'), references, aspectRatio }
}

/**
 * Writes a prompt that corrects label texts in an existing image. The prompt gives numbers only to the reference
 * images, starting at 1. The code that calls the model says which image to correct.
 */
export function buildLabelFixPrompt(
  brand: Brand,
  products: readonly Product[],
  problems: readonly { detail: string }[],
): BuiltPrompt {
  const all = chooseReferenceImages(brand, products, Number.POSITIVE_INFINITY)
  const that = (begin: string) => all.filter(({ role }) => role.startsWith(begin))
  const references = [...that('Label close-up'), ...that('Product reference')].slice(0, MAX_REFERENCES - 1)
  const lines = [
    'Edit the picture. Keep it exactly as it is, except for the text corrections below.',
    ...promptSection(
      'REFERENCE IMAGES (the real labels):',
      references.map(({ role }, i) => `Image ${i + 1}: ${role}`),
    ),
    '',
    "KEEP UNCHANGED: the scene, the light, the composition, the camera, the colours, the products' shapes and everything else in the picture. Change nothing outside the text named below, and do not move, resize or redraw the products or their logos.",
    '',
    'CORRECT ONLY THESE TEXTS on the product labels, so that they read exactly as written:',
    ...linesThatFit(
      problems.map(({ detail }) => `- ${toOneLine(detail, MAX_LINE_LENGTH)}`),
      MAX_LABEL_CHARS,
    ),
    ...promptSection('The exact label texts:', labelTextLines(products)),
    '',
    'Copy the letters, their font, weight, size, colour and position from the label close-up. Leave all the other small print as it is in the picture: softly blurred, written with no real letters. Add no new text, caption or watermark.',
  ]
  return { prompt: lines.join('\n'), references, aspectRatio: '1:1' }
}
