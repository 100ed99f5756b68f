import type { Brand } from '../brands/records.ts'
import type { Box } from '../geometry/matrix.ts'
import { isObject } from '../json.ts'
import { normalizeForSearch } from '../store/browse.ts'
import { sortInReadingOrder } from './board-layout.ts'
import { nearestFormat, SOCIAL_FORMATS, type SocialFormat } from './formats.ts'

/** Finds frames in a design file that could be social media posts, and plans their conversion to a board of posts. */

export interface ConvertNode extends Box {
  id: string
  name: string
  type: string
  /** The children of a frame or section that is directly on the page. */
  children?: readonly ConvertNode[]
}
export interface ConvertInput {
  pages: readonly { id: string; name: string; nodes: readonly ConvertNode[] }[]
  /** The page that contains the file's thumbnail. */
  thumbnailPageId: string | null
  brands: readonly Pick<Brand, 'id' | 'name'>[]
}

export interface ConvertRow {
  id: string
  name: string
  /** A "container" is a frame or section that contains several designs. */
  kind: 'post' | 'container'
  width: number
  height: number
  /** Number of designs: 1 for a post, more for a container. */
  count: number
  suggested: string | null
  /** The children of a container in reading order. `major` is true for children that have the most common size. */
  children?: readonly { id: string; formatId: string | null; major: boolean }[]
}
export interface ConvertPage {
  pageId: string
  pageName: string
  brand: Pick<Brand, 'id' | 'name'> | null
  rows: readonly ConvertRow[]
}
export interface ConvertCandidates {
  pages: readonly ConvertPage[]
  leftOut: readonly { pageId: string; pageName: string; reason: 'thumbnail' | 'no-designs' }[]
}
export interface ConvertChoice {
  checked: boolean
  formatId: string | null
}
export type ConvertChoices = ReadonlyMap<string, ConvertChoice>

const POST_TYPES = ['FRAME', 'INSTANCE', 'SYMBOL']
const CONTAINER_TYPES = ['FRAME', 'SECTION']
const COVER_NAMES = ['cover', 'thumbnail', 'kapak']

// ---------------------------------------------------------------- matching formats

/** Largest relative difference in aspect ratio at which a format still suits a frame. */
const ASPECT_TOLERANCE = 0.02
/** A format suits a frame if the frame's width and height are between half and three times those of the format. */
const [LEAST, MOST] = [0.5, 3]

function isFormatSuitable({ width, height }: SocialFormat, w: number, h: number): boolean {
  if (width === w && height === h) return true
  const inRange = (side: number, own: number) => side >= own * LEAST && side <= own * MOST
  return Math.abs(w / h / (width / height) - 1) <= ASPECT_TOLERANCE && inRange(w, width) && inRange(h, height)
}

export function suggestFormat(width: number, height: number): SocialFormat | null {
  const [w, h] = [Math.round(width), Math.round(height)]
  const nearest = nearestFormat(w, h)
  return nearest && isFormatSuitable(nearest, w, h) ? nearest : null
}

/** Returns the formats that suit a frame of this size. Formats with exactly this size come first. */
export function findSuitableFormats(width: number, height: number): SocialFormat[] {
  const [w, h] = [Math.round(width), Math.round(height)]
  if (!(w > 0 && h > 0)) return []
  const found = SOCIAL_FORMATS.filter((format) => isFormatSuitable(format, w, h))
  const isSame = (format: SocialFormat) => format.width === w && format.height === h
  return [...found.filter(isSame), ...found.filter((format) => !isSame(format))]
}

// ---------------------------------------------------------------- finding designs

/**
 * Returns the row for a frame or section that mainly contains designs of the same size. Returns null for any other
 * layer.
 */
function createContainerRow({ id, name, type, children = [] }: ConvertNode): ConvertRow | null {
  if (!CONTAINER_TYPES.includes(type) || children.length < 2) return null
  const suggested = new Map(
    children.map((child) => [
      child.id,
      POST_TYPES.includes(child.type) ? (suggestFormat(child.width, child.height)?.id ?? null) : null,
    ]),
  )
  const sizeOf = (node: ConvertNode) => `${Math.round(node.width)} × ${Math.round(node.height)}`
  const sizes = new Map<string, ConvertNode[]>()
  for (const child of children)
    if (suggested.get(child.id)) sizes.set(sizeOf(child), [...(sizes.get(sizeOf(child)) ?? []), child])
  let major: ConvertNode[] = []
  for (const group of sizes.values()) if (group.length > major.length) major = group
  if (major.length < 2 || major.length * 2 <= children.length) return null
  const [first] = major as [ConvertNode]
  return {
    id,
    name,
    kind: 'container',
    width: Math.round(first.width),
    height: Math.round(first.height),
    count: [...suggested.values()].filter(Boolean).length,
    suggested: suggested.get(first.id)!,
    children: sortInReadingOrder(children).map((child) => ({
      id: child.id,
      formatId: suggested.get(child.id)!,
      major: major.includes(child),
    })),
  }
}

function createConvertRow(node: ConvertNode): ConvertRow | null {
  const { id, name, type, width, height } = node
  const isPost = POST_TYPES.includes(type)
  const suggested = isPost ? suggestFormat(width, height) : null
  const size = { width: Math.round(width), height: Math.round(height) }
  const post: ConvertRow = { id, name, kind: 'post', ...size, count: 1, suggested: suggested?.id ?? null }
  return suggested ? post : (createContainerRow(node) ?? (isPost ? post : null))
}

/** Returns the brand whose name is the page's name or the beginning of it. Null if there is none. */
export function findBrandForPage<B extends { name: string }>(
  pageName: string,
  brands: readonly B[],
): B | null {
  const page = normalizeForSearch(pageName).trim()
  const found = brands.filter((brand) => {
    const own = normalizeForSearch(brand.name).trim()
    return own && (page === own || page.startsWith(`${own} `))
  })
  // Prefer the longest name: the page "Ada Kids" belongs to the brand "Ada Kids", not to "Ada".
  return found.sort((a, b) => b.name.length - a.name.length)[0] ?? null
}

export function findConvertibleFrames({ pages, thumbnailPageId, brands }: ConvertInput): ConvertCandidates {
  const found: ConvertPage[] = []
  const leftOut: ConvertCandidates['leftOut'][number][] = []
  for (const { id: pageId, name: pageName, nodes } of pages) {
    const isCover = pageId === thumbnailPageId || COVER_NAMES.includes(normalizeForSearch(pageName).trim())
    const rows = isCover ? [] : sortInReadingOrder(nodes).flatMap((node) => createConvertRow(node) ?? [])
    if (rows.some(({ suggested }) => suggested))
      found.push({ pageId, pageName, brand: findBrandForPage(pageName, brands), rows })
    else leftOut.push({ pageId, pageName, reason: isCover ? 'thumbnail' : 'no-designs' })
  }
  return { pages: found, leftOut }
}

// ---------------------------------------------------------------- the user's choices

const rowsOf = ({ pages }: ConvertCandidates) => pages.flatMap(({ rows }) => rows)

export const defaultConvertChoices = (candidates: ConvertCandidates): Map<string, ConvertChoice> =>
  new Map(
    rowsOf(candidates).map(({ id, suggested }) => [id, { checked: suggested !== null, formatId: suggested }]),
  )

const chosenFormat = (choices: ConvertChoices, id: string): string | null => {
  const choice = choices.get(id)
  return choice?.checked ? choice.formatId : null
}

export function countDesignsToConvert(candidates: ConvertCandidates, choices: ConvertChoices) {
  const counts = { designs: 0, skipped: 0 }
  for (const { id, count } of rowsOf(candidates))
    counts[chosenFormat(choices, id) ? 'designs' : 'skipped'] += count
  return counts
}

export interface ConversionPlan {
  v: 1
  pages: {
    pageId: string
    brandId: string | null
    unwrap: { id: string; children: string[] }[]
    /** The frames to convert, in the order of the new posts. */
    posts: { id: string; formatId: string }[]
  }[]
  removePages: string[]
}

export function planConversion(
  candidates: ConvertCandidates,
  choices: ConvertChoices,
  { allPages = [] }: { allPages?: readonly string[] } = {},
): ConversionPlan {
  const pages = candidates.pages.flatMap(({ pageId, brand, rows }) => {
    const page: ConversionPlan['pages'][number] = {
      pageId,
      brandId: brand?.id ?? null,
      unwrap: [],
      posts: [],
    }
    for (const { id, children } of rows) {
      const chosen = chosenFormat(choices, id)
      if (!chosen) continue
      if (!children) {
        page.posts.push({ id, formatId: chosen })
        continue
      }
      page.unwrap.push({ id, children: children.map((child) => child.id) })
      for (const child of children)
        if (child.formatId) page.posts.push({ id: child.id, formatId: child.major ? chosen : child.formatId })
    }
    return page.posts.length ? [page] : []
  })
  const kept = new Set(pages.map(({ pageId }) => pageId))
  return { v: 1, pages, removePages: allPages.filter((id) => !kept.has(id)) }
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each) => typeof each === 'string') : []
const records = (value: unknown) => (Array.isArray(value) ? value.filter(isObject) : [])

/** Reads a conversion plan that is stored in a file. Returns null if the value isn't a plan. */
export function parseConversionPlan(value: unknown): ConversionPlan | null {
  if (!isObject(value) || value.v !== 1 || !Array.isArray(value.pages)) return null
  const pages = records(value.pages).flatMap(({ pageId, brandId, unwrap, posts }) =>
    typeof pageId === 'string'
      ? [
          {
            pageId,
            brandId: typeof brandId === 'string' ? brandId : null,
            unwrap: records(unwrap).flatMap(({ id, children }) =>
              typeof id === 'string' ? [{ id, children: texts(children) }] : [],
            ),
            posts: records(posts).flatMap(({ id, formatId }) =>
              typeof id === 'string' && typeof formatId === 'string' ? [{ id, formatId }] : [],
            ),
          },
        ]
      : [],
  )
  return { v: 1, pages, removePages: texts(value.removePages) }
}
