import type { PluginData } from '../schema/index.ts'

/** What a document keeps of posts, in the plugin data of their frames and of their page. */

export const SOCIAL_PLUGIN_ID = 'quorix.social'
export const SOCIAL_KEYS = {
  post: 'post',
  /** What the automatic checks found: apart from the post, which somebody may be writing meanwhile. */
  checks: 'checks',
  campaigns: 'campaigns',
  template: 'template',
  slot: 'slot',
  brand: 'brand',
  brandLibrary: 'brandLibrary',
} as const
export type SocialKey = keyof typeof SOCIAL_KEYS

export const POST_STATUSES = ['draft', 'reviewed', 'approved', 'exported'] as const
export type PostStatus = (typeof POST_STATUSES)[number]
export const STATUS_LABEL: Readonly<Record<PostStatus, string>> = {
  draft: 'Draft',
  reviewed: 'Reviewed',
  approved: 'Approved',
  exported: 'Exported',
}

export interface ProblemBox {
  x: number
  y: number
  width: number
  height: number
}
export interface PostProblem {
  id: string
  kind: string
  /** In English; `params` holds what another language needs. */
  detail: string
  fix: string
  /** "check" for the automatic checks. */
  source: string
  /** In the post's pixels. */
  box?: ProblemBox
  params?: Readonly<Record<string, string>>
}

export interface PostData {
  v: 1
  /** Of the catalogue, or a brand's own. */
  formatId: string
  brandId: string | null
  productIds: string[]
  campaignId: string | null
  template: { key: string; variant: string } | null
  /** The carousel that it is a slide of. */
  group: { id: string; index: number } | null
  caption: string
  /** Without "#". */
  hashtags: string[]
  altText: string
  status: PostStatus
  problems: PostProblem[]
  /** What the checks said and somebody leaves as it is. */
  ignored: string[]
  /** Milliseconds, as the next two. */
  exportedAt: number | null
  scheduledAt: number | null
  publishedAt: number | null
}

export interface Campaign {
  id: string
  name: string
  brandId: string | null
  created: number
}

type Fields = Record<string, unknown>
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const text = (value: unknown): string => (typeof value === 'string' ? value : '')
const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each) => typeof each === 'string') : []
const numberOrNull = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null

/** Files come from anywhere: what a screen draws for each problem stays small. */
const MOST_PROBLEMS = 100
const LONGEST = 500
const short = (value: unknown) => text(value).slice(0, LONGEST)

function boxIn(value: unknown): ProblemBox | null {
  if (!isRecord(value)) return null
  const { x, y, width, height } = value
  const numbers = [x, y, width, height].map(numberOrNull)
  if (numbers.includes(null)) return null
  const [left, top, wide, high] = numbers as [number, number, number, number]
  return { x: left, y: top, width: wide, height: high }
}

export function problemsIn(value: unknown): PostProblem[] {
  if (!Array.isArray(value)) return []
  return value
    .filter((each): each is Fields => isRecord(each) && typeof each.id === 'string')
    .slice(0, MOST_PROBLEMS)
    .map(({ id, kind, detail, fix, source, box, params }) => {
      const place = boxIn(box)
      const named = isRecord(params)
        ? Object.entries(params)
            .filter(([, each]) => typeof each === 'string')
            .slice(0, 10)
        : null
      return {
        id: short(id),
        kind: short(kind),
        detail: short(detail),
        fix: short(fix),
        source: short(source),
        ...(place && { box: place }),
        ...(named && { params: Object.fromEntries(named.map(([name, each]) => [name, short(each)])) }),
      }
    })
}

/** A stored record with all its fields; null for what is no post. */
export function normalizePost(value: unknown): PostData | null {
  if (!isRecord(value) || !text(value.formatId)) return null
  const { template, group, status } = value
  return {
    v: 1,
    formatId: text(value.formatId),
    brandId: textOrNull(value.brandId),
    productIds: texts(value.productIds),
    campaignId: textOrNull(value.campaignId),
    template:
      isRecord(template) && typeof template.key === 'string'
        ? { key: template.key, variant: text(template.variant) }
        : null,
    group:
      isRecord(group) && typeof group.id === 'string'
        ? { id: group.id, index: numberOrNull(Number(group.index)) ?? 0 }
        : null,
    caption: text(value.caption),
    hashtags: texts(value.hashtags),
    altText: text(value.altText),
    status: POST_STATUSES.find((each) => each === status) ?? 'draft',
    problems: problemsIn(value.problems),
    ignored: texts(value.ignored).slice(-MOST_PROBLEMS),
    exportedAt: numberOrNull(value.exportedAt),
    scheduledAt: numberOrNull(value.scheduledAt),
    publishedAt: numberOrNull(value.publishedAt),
  }
}

/** A new post's. */
export const postRecord = (
  formatId: string,
  of: Partial<Pick<PostData, 'brandId' | 'campaignId' | 'productIds'>> = {},
): PostData => ({
  v: 1,
  formatId,
  brandId: of.brandId ?? null,
  productIds: [...(of.productIds ?? [])],
  campaignId: of.campaignId ?? null,
  template: null,
  group: null,
  caption: '',
  hashtags: [],
  altText: '',
  status: 'draft',
  problems: [],
  ignored: [],
  exportedAt: null,
  scheduledAt: null,
  publishedAt: null,
})

// ---------------------------------------------------------------- plugin data

type Entries = readonly PluginData[] | null | undefined

const isOurs = ({ pluginID, key }: PluginData, name: SocialKey) =>
  pluginID === SOCIAL_PLUGIN_ID && key === SOCIAL_KEYS[name]

/** As it is stored. */
export const socialText = (entries: Entries, name: SocialKey): string | null =>
  entries?.find((entry) => isOurs(entry, name))?.value ?? null

/** The record kept under a key; null without one, and for one that can't be read. */
export function readSocial(entries: Entries, name: SocialKey): unknown {
  const value = socialText(entries, name)
  if (!value) return null
  try {
    return JSON.parse(value)
  } catch {
    return null
  }
}

/** The plugin data with a record under a key; null takes it out. What others keep there stays. */
export function withSocial(entries: Entries, name: SocialKey, record: unknown): PluginData[] {
  const kept = [...(entries ?? [])]
  const own = { pluginID: SOCIAL_PLUGIN_ID, key: SOCIAL_KEYS[name], value: JSON.stringify(record) }
  const at = kept.findIndex((entry) => isOurs(entry, name))
  if (record === null) return at < 0 ? kept : kept.toSpliced(at, 1)
  return at < 0 ? [...kept, own] : kept.with(at, own)
}

/** Made by the automatic checks. */
export const isFinding = ({ source }: Pick<PostProblem, 'source'>) => source === 'check'

/** The post with everything found in it: what people or agents noted first, then the checks' findings. */
export function postIn(entries: Entries): PostData | null {
  const post = normalizePost(readSocial(entries, 'post'))
  if (!post) return null
  const found = problemsIn(readSocial(entries, 'checks'))
  return { ...post, problems: [...post.problems.filter((each) => !isFinding(each)), ...found] }
}

/** A finding that says something else is another one. */
export const saidBy = ({ id, detail }: PostProblem): string => `${id} ${detail}`

export function withFindings(entries: Entries, problems: readonly PostProblem[]): PluginData[] {
  const found = problems.filter(isFinding)
  return withSocial(entries, 'checks', found.length ? found : null)
}

export const withPost = (entries: Entries, post: PostData): PluginData[] =>
  withFindings(
    withSocial(entries, 'post', { ...post, problems: post.problems.filter((each) => !isFinding(each)) }),
    post.problems,
  )

export function campaignsIn(entries: Entries): Campaign[] {
  const list = readSocial(entries, 'campaigns')
  if (!Array.isArray(list)) return []
  return list
    .filter((each): each is Fields => isRecord(each) && typeof each.id === 'string')
    .map(({ id, name, brandId, created }) => ({
      id: text(id),
      name: text(name),
      brandId: textOrNull(brandId),
      created: numberOrNull(created) ?? 0,
    }))
}

/** The brand that somebody chose for the page: empty for none, null while nobody chose. */
export const pageBrandIn = (entries: Entries): string | null => textOrNull(readSocial(entries, 'brand'))
