import { toOneLine } from '../../../../../shared/agents/one-line.ts'
import type { StudioBrief } from '../../../../../shared/agents/post-briefs.ts'
import type { Brand, Product } from '../../../../../shared/brands/records.ts'
import { intlLocale, t } from '../../../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../../../shared/store/browse.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { readText, readTexts } from '../tools/arguments.ts'
import { askForImageModel } from '../tools/cards.ts'
import { createId } from '../tools/routes.ts'
import { resolveFormats } from './formats.ts'

/**
 * A request for posts. It combines the arguments of the manager's tool call with the brand and products from the
 * library.
 */
export interface PostRequest {
  brief: StudioBrief & { imageRoute: NonNullable<StudioBrief['imageRoute']> }
  brand: Brand
  products: Product[]
}

const DEFAULT_VARIATIONS = 2
/** Maximum number of images for each format. Every image costs money. */
export const MAX_VARIATIONS = 8
/** Maximum number of posts for one request. */
export const MAX_POSTS = 24

const rejectRequest = (message: string): never => {
  throw new Error(`make_posts: ${message}`)
}

/** Returns the item with this id or name. Throws if there is none, or if several have the name. */
function requireByIdOrName<Item extends { id: string; name: string }>(
  items: readonly Item[],
  idOrName: string,
  kind: string,
  placeDescription: string,
): Item {
  const known = items.find(({ id }) => id === idOrName)
  if (known) return known
  const fitting = items.filter(({ name }) => normalizeForSearch(name) === normalizeForSearch(idOrName))
  const [only, another] = fitting
  if (another)
    return rejectRequest(
      `several ${kind}s are called “${idOrName}”: pass the id (${fitting.map(({ id, name }) => `${id}: ${name}`).join(', ')}).`,
    )
  return only ?? rejectRequest(`no ${kind} “${idOrName}” ${placeDescription}.`)
}

function readVariationCount(value: unknown, fallback: number): number {
  const given = typeof value === 'number' && Number.isFinite(value) ? value : fallback
  const variations = Math.max(1, Math.round(given))
  return variations <= MAX_VARIATIONS
    ? variations
    : rejectRequest(
        `${variations} variations are too many (at most ${MAX_VARIATIONS}): each is a paid picture.`,
      )
}

/**
 * Reads a request for posts from the arguments of a tool call. Returns null if the user was asked to choose an image
 * model and didn't.
 */
export async function readPostRequest(
  env: ManagerEnv,
  args: Record<string, unknown>,
): Promise<PostRequest | null> {
  const { briefs = [], imageRoute: chosen } = env.data()
  const again = readText(args.briefId)
  const old = again ? briefs.find(({ id }) => id === again) : undefined
  if (again && !old) rejectRequest(`no brief ${again} in this chat. Leave briefId out for a new request.`)

  const wantedBrand =
    readText(args.brand) || old?.brandId || rejectRequest('brand is missing (library_find finds it).')
  const brand = requireByIdOrName(
    await env.brands.list(),
    wantedBrand,
    'brand',
    'in the library (library_find finds them)',
  )
  const given = typeof args.products === 'string' ? [args.products] : args.products
  const listed = readTexts(given)
  const isSame = brand.id === old?.brandId
  const wanted = listed.length > 0 ? listed : isSame ? (old?.productIds ?? []) : []
  if (wanted.length === 0) rejectRequest("products is missing (library_get lists the brand's).")
  const products = [
    ...new Set(
      wanted.map((id) =>
        requireByIdOrName(brand.products, id, 'product', `of ${brand.name} (library_get lists them)`),
      ),
    ),
  ]

  const formatIds = readTexts(typeof args.formats === 'string' ? [args.formats] : args.formats)
  const formats = formatIds.length === 0 && old ? old.formats : resolveFormats(brand, formatIds, env.social())
  const variations = readVariationCount(args.variations, old?.variations ?? DEFAULT_VARIATIONS)
  const count = formats.length * variations
  if (count > MAX_POSTS)
    rejectRequest(
      `${count} posts are too many for one call (at most ${MAX_POSTS}): each has a paid picture. Name fewer formats or variations.`,
    )

  const imageRoute = chosen ?? old?.imageRoute ?? env.settings().image ?? (await askForImageModel(env))
  if (!imageRoute) return null
  const text = (name: 'request' | 'scene') => readText(args[name]) || old?.[name] || ''
  const brief = {
    id: createId(),
    request: text('request'),
    brandId: brand.id,
    productIds: products.map(({ id }) => id),
    formats,
    variations,
    scene: text('scene'),
    imageRoute,
  }
  return { brief, brand, products }
}

export interface PlannedPost {
  name: string
  format: StudioBrief['formats'][number]
  /** Number of this post among those with the same format, starting at 1. */
  variation: number
}

/** Maximum length of the product names in the name of a post or campaign. */
const MAX_PRODUCTS_LABEL = 60

export function productsLabel(products: readonly Product[]): string {
  const names = products.map(({ name }) => toOneLine(name, MAX_PRODUCTS_LABEL))
  const all = names.join(' + ')
  return all.length <= MAX_PRODUCTS_LABEL || names.length === 1 ? all : `${names[0]} + ${names.length - 1}`
}

/**
 * Returns the posts to create, each with a unique name. If a format was requested twice, the numbers of its variations
 * continue.
 */
export function planPosts({ brief, products }: Pick<PostRequest, 'brief' | 'products'>): PlannedPost[] {
  const variations = new Map<string, number>()
  const posts = brief.formats.flatMap((format) =>
    Array.from({ length: brief.variations }, () => {
      const variation = (variations.get(format.id) ?? 0) + 1
      variations.set(format.id, variation)
      return { format, variation, label: `${productsLabel(products)} – ${t(format.name)}` }
    }),
  )
  const numbers = new Map<string, number>()
  return posts.map(({ format, variation, label }) => {
    const number = (numbers.get(label) ?? 0) + 1
    numbers.set(label, number)
    const isOne = posts.filter((post) => post.label === label).length === 1
    return { format, variation, name: isOne ? label : `${label} ${number}` }
  })
}

export function defaultCampaignName(products: readonly Product[], now = new Date()): string {
  const month = new Intl.DateTimeFormat(intlLocale(), { month: 'long', year: 'numeric' }).format(now)
  return `${productsLabel(products)} – ${month}`
}
