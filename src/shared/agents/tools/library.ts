/*
 * Builds the tools for brands and their products from a compact table. Each entry gives its
 * arguments as bare properties and a list of required names; the mapping at the end wraps these in
 * an object schema and adds the flags that all of them share. Those flags mark the tools as `only:
 * 'outside'`, which is why the tool list for chat models leaves them out. The name set is then
 * taken from the finished list.
 */
import { IMAGE_ROLES } from '../../brands/records.ts'
import { booleanSchema, enumSchema, numberSchema, stringListSchema, stringSchema } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * Shared by the tools that refer to an existing brand. library_save_brand takes a plain `id`
 * instead, because there a missing id means that a new brand is made.
 */
const brandId = stringSchema("A brand's id (from library_find or library_get).")
const productId = stringSchema("A product's id (from library_get).")
/**
 * Sets no minimum length, so an empty list fits the schema as well.
 */
const listOf = (items: object) => ({ type: 'array', items })
/**
 * Only the hex value is required; a colour may go without a name.
 */
const colorSpec = {
  type: 'object',
  properties: { name: stringSchema(), hex: stringSchema('"#RRGGBB"') },
  required: ['hex'],
}
/**
 * Width and height are separate numbers, so a post of 1080 × 1350 is given as width 1080 and
 * height 1350. The id may be left out, the name may not.
 */
const formatSpec = {
  type: 'object',
  properties: { id: stringSchema(), name: stringSchema(), width: numberSchema(), height: numberSchema() },
  required: ['name', 'width', 'height'],
}
/**
 * Since `labels` replaces the texts of a product, a caller who changes one of three texts sends
 * all three, with the ids they had. The id is optional so that new texts can be added in the same
 * list.
 */
const labelSpec = {
  type: 'object',
  properties: {
    id: stringSchema("Keep a text's id when you change it."),
    text: stringSchema('Exactly as printed on the label, Turkish letters included.'),
    tier: enumSchema(
      ['sharp', 'soft'],
      'sharp: written exactly in pictures (name, brand, volume). soft: small print, left illegible.',
    ),
  },
  required: ['text', 'tier'],
}
/**
 * Lets a caller tell "none" from "unchanged". The save tools change only the fields they are
 * given, so leaving the field out keeps its value, while null clears it.
 */
const orNull = (description: string) => ({ type: ['string', 'null'], description })

/**
 * Holds what differs from tool to tool. A flag such as `group` or `onlyReads` can't be set in an
 * entry until it is added to this Pick, and the mapping below then passes it on through its
 * spread.
 */
type Entry = Pick<AgentTool, 'name' | 'title' | 'description' | 'takesLong' | 'file'> & {
  properties: Record<string, object>
  required: readonly string[]
}

/**
 * `stringListSchema` is a finished schema here and is used without a call, unlike the function of
 * the same name in tool.ts that the file tools call with a description. The mapping gives `write:
 * false` to every entry, also to those that save, so that flag doesn't show whether a tool changes
 * the library.
 */
const ENTRIES: readonly Entry[] = [
  {
    name: 'library_find',
    title: 'Find in the library',
    description:
      'Finds brands and products by name (case and accents ignored: "isil" finds "IŞIL"). Returns each match\'s id, name and, for a product, its brand.',
    properties: { query: stringSchema() },
    required: ['query'],
  },
  {
    name: 'library_get',
    title: 'Get a brand',
    description:
      'A brand with its colours, fonts, tone, formats, logos and products. Each product has its shape, its pictures (id, role, size), its label texts with their tiers, and whether the owner confirmed the texts.',
    properties: { brandId },
    required: ['brandId'],
  },
  {
    name: 'library_missing',
    title: 'What is still missing',
    description:
      'What the request still lacks before posts can be made: the brand, a logo, colours, the product, a product photo, the shape, label texts, confirmed labels (in that order). Empty: ready.',
    properties: { brandId, productIds: stringListSchema },
    required: ['brandId', 'productIds'],
  },
  {
    name: 'library_save_brand',
    title: 'Save a brand',
    description:
      'Creates a brand (without `id`) or changes one (with `id`); only the fields you give change. Use what the owner said in the chat. Returns the brand.',
    properties: {
      id: stringSchema(),
      name: stringSchema(),
      colors: listOf(colorSpec),
      fonts: stringListSchema,
      tone: stringSchema("The brand's voice and look, in the owner's words."),
      formats: {
        ...listOf(formatSpec),
        description: 'Default: Post 1080 × 1350, Story 1080 × 1920, Square post 1080 × 1080.',
      },
      libraryFileKey: orNull("A file published as the brand's library, if there is one."),
    },
    required: ['name'],
  },
  {
    name: 'library_save_product',
    title: 'Save a product',
    description:
      "Creates a product of a brand (without `id`) or changes one (with `id`); only the fields you give change. `labels` replaces the label texts; changed texts need the owner's confirmation again (labelsConfirmed: true only after the owner said so).",
    properties: {
      id: stringSchema(),
      brandId,
      name: stringSchema(),
      series: orNull('The distributor\'s series or product line, e.g. "Professional"; "" or null: none.'),
      shape: stringSchema(
        'e.g. "20 L white translucent jerrycan, handle top left, blue hexagon seal on the cap"',
      ),
      labels: listOf(labelSpec),
      labelsConfirmed: booleanSchema(),
      notes: stringSchema(),
    },
    required: ['brandId', 'name'],
  },
  {
    name: 'library_add_image',
    title: 'Add a picture',
    description:
      "Adds a PNG, JPEG or WebP picture (at most 20 MB): role packshot (a product photo) or label (a close-up of its label) for a product (`productId`), logo or style for the brand. Give its bytes as base64 in `data`. (A file path can't be read here: the owner's attached files arrive as data.)",
    properties: {
      brandId,
      productId,
      role: enumSchema(IMAGE_ROLES),
      name: stringSchema(),
      data: stringSchema("The picture's bytes as base64."),
      path: stringSchema(),
    },
    required: ['brandId', 'role'],
    file: { type: 'image', only: 'manager' },
  },
  {
    name: 'library_read_labels',
    title: 'Read the label from photos',
    description:
      "Reads the label texts off the product's photos and close-ups with the text model and saves them as suggestions (labelsConfirmed: false): name, brand and volume as sharp, ingredients and other small print as soft. Then ask the owner to confirm them (a choice card: Looks right / Edit).",
    properties: { brandId, productId },
    required: ['brandId', 'productId'],
    takesLong: true,
  },
  {
    name: 'library_image',
    title: 'Look at a picture',
    description:
      'A library picture as an image, so you can look at it (reduced to 1568 px on the long side).',
    properties: { brandId, imageId: stringSchema() },
    required: ['brandId', 'imageId'],
  },
]

/**
 * Tools for the user's brands and products. This list is only for agents outside the application's chats. In a chat,
 * the manager agent receives these tools with each request.
 */
export const LIBRARY_TOOLS: readonly AgentTool[] = ENTRIES.map(({ properties, required, ...tool }) => ({
  ...tool,
  inputSchema: { type: 'object', properties, required },
  write: false,
  only: 'outside',
}))
/**
 * Derived from the list rather than typed out, so a new entry is included without a second edit.
 */
export const LIBRARY_TOOL_NAMES: ReadonlySet<string> = new Set(LIBRARY_TOOLS.map(({ name }) => name))
