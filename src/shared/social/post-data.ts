import type { PluginData } from '../schema/index.ts'

/** The data of social media posts. Documents store it as plugin data, in the posts' frames and in the page. */

export const SOCIAL_PLUGIN_ID = 'quorix.social'
export const SOCIAL_KEYS = {
  post: 'post',
  /**
   * Problems that the automatic checks found. They are stored separately from the post, so that updating them doesn't
   * interfere with the user's edits.
   */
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
  /** Description in English. `params` contains the values to insert into its translation. */
  detail: string
  fix: string
  /** Who reported the problem: "check" for the automatic checks. */
  source: string
  /** Where the problem is, in pixels of the post. */
  box?: ProblemBox
  params?: Readonly<Record<string, string>>
}

export interface PostData {
  v: 1
  /** Id of a format from the catalogue or from the brand. */
  formatId: string
  brandId: string | null
  productIds: string[]
  campaignId: string | null
  template: { key: string; variant: string } | null
  /** The carousel that the post is a slide of, and the position of the slide. */
  group: { id: string; index: number } | null
  caption: string
  /** The hashtags without their "#". */
  hashtags: string[]
  altText: string
  status: PostStatus
  problems: PostProblem[]
  /** Problems that the user chose to ignore, identified by the results of `problemKey`. */
  ignored: string[]
  /** Time of the last export, in milliseconds since 1970. */
  exportedAt: number | null
  /** Planned time of publication, in milliseconds since 1970. */
  scheduledAt: number | null
  /** Actual time of publication, in milliseconds since 1970. */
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

/**
 * Maximum number of problems that are read from a file. Files may come from untrusted sources, and each problem is
 * shown.
 */
const MOST_PROBLEMS = 100
/** Maximum length of each text in a problem. */
const LONGEST = 500
const short = (value: unknown) => text(value).slice(0, LONGEST)

function parseProblemBox(value: unknown): ProblemBox | null {
  if (!isRecord(value)) return null
  const { x, y, width, height } = value
  const numbers = [x, y, width, height].map(numberOrNull)
  if (numbers.includes(null)) return null
  const [left, top, wide, high] = numbers as [number, number, number, number]
  return { x: left, y: top, width: wide, height: high }
}

export function parseProblems(value: unknown): PostProblem[] {
  if (!Array.isArray(value)) return []
  return value
    .filter((each): each is Fields => isRecord(each) && typeof each.id === 'string')
    .slice(0, MOST_PROBLEMS)
    .map(({ id, kind, detail, fix, source, box, params }) => {
      const place = parseProblemBox(box)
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

/**
 * Converts a stored record to a post with all its fields, or returns null if it isn't a post. Invalid values are
 * replaced by defaults.
 */
export function parsePostData(value: unknown): PostData | null {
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
    problems: parseProblems(value.problems),
    ignored: texts(value.ignored).slice(-MOST_PROBLEMS),
    exportedAt: numberOrNull(value.exportedAt),
    scheduledAt: numberOrNull(value.scheduledAt),
    publishedAt: numberOrNull(value.publishedAt),
  }
}

export const createPostData = (
  formatId: string,
  fields: Partial<Pick<PostData, 'brandId' | 'campaignId' | 'productIds'>> = {},
): PostData => ({
  v: 1,
  formatId,
  brandId: fields.brandId ?? null,
  productIds: [...(fields.productIds ?? [])],
  campaignId: fields.campaignId ?? null,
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

/**
 * Returns one of the application's own entries in a layer's plugin data, as JSON text. Returns null if it is missing.
 */
export const readSocialText = (pluginData: Entries, name: SocialKey): string | null =>
  pluginData?.find((entry) => isOurs(entry, name))?.value ?? null

/**
 * Reads one of the application's own entries in a layer's plugin data. Returns null if it is missing or can't be
 * parsed.
 */
export function readSocialRecord(pluginData: Entries, name: SocialKey): unknown {
  const value = readSocialText(pluginData, name)
  if (!value) return null
  try {
    return JSON.parse(value)
  } catch {
    return null
  }
}

/**
 * Returns a copy of the plugin data in which one of the application's own entries is replaced, or removed if `record`
 * is null. The data of other plugins is kept.
 */
export function withSocialRecord(pluginData: Entries, name: SocialKey, record: unknown): PluginData[] {
  const kept = [...(pluginData ?? [])]
  const own = { pluginID: SOCIAL_PLUGIN_ID, key: SOCIAL_KEYS[name], value: JSON.stringify(record) }
  const at = kept.findIndex((entry) => isOurs(entry, name))
  if (record === null) return at < 0 ? kept : kept.toSpliced(at, 1)
  return at < 0 ? [...kept, own] : kept.with(at, own)
}

export const isFromAutomaticCheck = ({ source }: Pick<PostProblem, 'source'>) => source === 'check'

/**
 * Reads a post with all its problems. Problems that users or agents reported come first, followed by problems that the
 * automatic checks found.
 */
export function readPostWithProblems(pluginData: Entries): PostData | null {
  const post = parsePostData(readSocialRecord(pluginData, 'post'))
  if (!post) return null
  const found = parseProblems(readSocialRecord(pluginData, 'checks'))
  return { ...post, problems: [...post.problems.filter((each) => !isFromAutomaticCheck(each)), ...found] }
}

/**
 * Returns a text that identifies a problem, to remember that the user ignores it. If its description changes, it counts
 * as a new problem.
 */
export const problemKey = ({ id, detail }: PostProblem): string => `${id} ${detail}`

export function withCheckResults(pluginData: Entries, problems: readonly PostProblem[]): PluginData[] {
  const found = problems.filter(isFromAutomaticCheck)
  return withSocialRecord(pluginData, 'checks', found.length ? found : null)
}

export const withPostData = (pluginData: Entries, post: PostData): PluginData[] =>
  withCheckResults(
    withSocialRecord(pluginData, 'post', {
      ...post,
      problems: post.problems.filter((each) => !isFromAutomaticCheck(each)),
    }),
    post.problems,
  )

export function readSocialCampaigns(pluginData: Entries): Campaign[] {
  const list = readSocialRecord(pluginData, 'campaigns')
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

/**
 * Returns the id of the brand that the user chose for the page. An empty text means no brand; null means that nothing
 * was chosen yet.
 */
export const readPageBrandId = (pluginData: Entries): string | null =>
  textOrNull(readSocialRecord(pluginData, 'brand'))
