import { splitGraphemes } from '../text-rules.ts'
import type { CaptionLimits } from './format-catalogue.ts'

/** Matches hashtags such as "#design". The "#" must not follow a letter, a digit, "&" or "/". */
const HASHTAG = /(?<![\p{L}\p{M}\p{N}_&/])#([\p{L}\p{M}\p{N}_]+)/gu
/** Matches mentions such as "@ada.l". A dot at the end isn't part of the name, because it ends the sentence. */
export const MENTION = /(?<![\p{L}\p{M}\p{N}_])@([\p{L}\p{N}_.]*[\p{L}\p{N}_])/gu

export function countCaptionLength(text: string, unit: CaptionLimits['unit']): number {
  if (unit === 'utf16') return text.length
  let count = 0
  for (const _ of splitGraphemes(text)) count++
  return count
}

/** Removes duplicate hashtags, ignoring upper and lower case. The first spelling is kept. */
function removeDuplicateTags(tags: readonly string[]): string[] {
  const seen = new Map<string, string>()
  for (const tag of tags) if (!seen.has(tag.toLowerCase())) seen.set(tag.toLowerCase(), tag)
  return [...seen.values()]
}

/** Returns the hashtags in a text, without "#". Hashtags that consist of digits only don't count. */
export const parseHashtags = (text: string): string[] =>
  removeDuplicateTags(
    [...text.matchAll(HASHTAG)].flatMap(([, tag = '']) => (/[\p{L}_]/u.test(tag) ? [tag] : [])),
  )

export const parseMentions = (text: string): string[] => [
  ...new Set([...text.matchAll(MENTION)].map(([, name = '']) => name.toLowerCase())),
]

/** Converts hashtags that a user typed or pasted to the form in which posts store them: one word each, without "#". */
export const normalizeHashtags = (texts: readonly string[]): string[] =>
  removeDuplicateTags(
    texts
      .flatMap((text) => text.split(/[\s#,]+/))
      .map((text) => text.replace(/[^\p{L}\p{M}\p{N}_]/gu, ''))
      .filter(Boolean),
  )

export function joinCaptionAndHashtags(caption: string, hashtags: readonly string[]): string {
  const tags = hashtags.map((tag) => `#${tag}`).join(' ')
  if (!tags) return caption
  return caption ? `${caption}\n\n${tags}` : tags
}

interface Counted {
  count: number
  max: number | null
  over: boolean
}
export interface CaptionReport {
  count: number
  /** Maximum length of the caption, or 0 if there is no limit. */
  max: number
  unit: CaptionLimits['unit']
  fold: number | null
  over: boolean
  hashtags: Counted
  mentions: Counted
}

const counted = (count: number, max: number | null = null): Counted => ({
  count,
  max,
  over: max !== null && count > max,
})

export function checkCaption(
  caption: string,
  hashtags: readonly string[],
  format: { caption: CaptionLimits } | null,
): CaptionReport {
  const limits: CaptionLimits = format?.caption ?? { max: 0, unit: 'grapheme' }
  const { max, unit, fold = null } = limits
  const text = joinCaptionAndHashtags(caption, hashtags)
  const count = countCaptionLength(text, unit)
  return {
    count,
    max,
    unit,
    fold,
    over: max > 0 && count > max,
    hashtags: counted(parseHashtags(text).length, limits.hashtags),
    mentions: counted(parseMentions(caption).length, limits.mentions),
  }
}
