import { isUnspacedScript } from '../text/unspaced.ts'
import {
  type InlineSegment,
  type InlineStyle,
  isListSegment,
  type Mentionable,
  type MessageSegment,
  STYLES,
} from './records.ts'

export const MAX_COMMENT_LENGTH = 10_000
/** Maximum number of segments (pieces of text with the same style) in a comment, and in each item of a list. */
const SEGMENTS_MAX = 1000
const LINK_LENGTH = 2048

/**
 * Returns the number of characters in a comment. An emoji counts as one character, although JavaScript
 * strings store it as two.
 */
export const commentLength = (text: string): number => {
  let length = 0
  for (const _ of text) length++
  return length
}

/**
 * Whether a comment may contain this link. Only web and email links are allowed, because others could start
 * programs on the reader's device.
 */
export const isCommentLink = (link: unknown): link is string =>
  typeof link === 'string' && link.length <= LINK_LENGTH && /^(?:https?|mailto):/i.test(link)

/** Returns a formatted text without its formatting, for the search and for plain text views. */
export function plainTextOfSegments(segments: readonly MessageSegment[]): string {
  let text = ''
  for (const segment of segments) {
    if (!isListSegment(segment)) {
      text += segment.t
      continue
    }
    if (text && !text.endsWith('\n')) text += '\n'
    segment.children.forEach(({ children }, at) => {
      const mark = segment.styles[0] === 'ol' ? `${at + 1}. ` : '* '
      text += `${mark}${plainTextOfSegments(children)}\n`
    })
  }
  return text
}

/**
 * Validates a formatted text that comes from outside, and removes unsafe formatting. Returns null if the text
 * is malformed; the comment's plain text is used then.
 */
export function cleanSegments(value: unknown): MessageSegment[] | null {
  return cleanSegmentList(value, (segment) => {
    if (!Array.isArray(segment.children)) return cleanInlineSegment(segment)
    const kind = Array.isArray(segment.styles) ? segment.styles[0] : null
    if (kind !== 'ol' && kind !== 'ul') return null
    const children: { children: InlineSegment[] }[] = []
    for (const item of segment.children) {
      const inside = cleanSegmentList((item as { children?: unknown } | null)?.children, cleanInlineSegment)
      if (!inside) return null
      children.push({ children: inside })
    }
    return { styles: [kind] as ['ol'] | ['ul'], children }
  })
}

function cleanSegmentList<T>(
  value: unknown,
  clean: (segment: Record<string, unknown>) => T | null,
): T[] | null {
  if (!Array.isArray(value) || value.length > SEGMENTS_MAX) return null
  const kept: T[] = []
  for (const segment of value) {
    const sound = typeof segment === 'object' && segment !== null ? clean(segment) : null
    if (!sound) return null
    kept.push(sound)
  }
  return kept
}

function cleanInlineSegment({
  t,
  user_id,
  styles,
  link,
  children,
}: Record<string, unknown>): InlineSegment | null {
  if (typeof t !== 'string' || Array.isArray(children)) return null
  if (typeof user_id === 'string') return { t, user_id }
  const kept = Array.isArray(styles) ? [...new Set(styles)].filter((style) => STYLES.has(style)) : []
  return {
    t,
    ...(kept.length > 0 && { styles: kept as InlineStyle[] }),
    ...(isCommentLink(link) && { link }),
  }
}

/**
 * Returns the ids of the people who are mentioned with "@" in a text. Longer names are matched first, so that
 * "@Ann Lee" doesn't mention Ann as well.
 */
export function findMentionedIds(
  message: string,
  people: readonly Pick<Mentionable, 'id' | 'name'>[],
): string[] {
  let text = message.toLowerCase()
  const found = new Set<string>()
  for (const { id, name } of [...people].sort((a, b) => b.name.length - a.name.length)) {
    const called = `@${name.toLowerCase()}`
    if (called === '@') continue
    for (let at = text.indexOf(called); at >= 0; at = text.indexOf(called, at + 1)) {
      const rest = text.slice(at + called.length)
      if (/^[\p{L}\p{N}]/u.test(rest) && !isUnspacedScript(rest)) continue
      found.add(id)
      text = text.replaceAll(called, ' ')
      break
    }
  }
  return [...found]
}
