import {
  type InlineSegment,
  isListSegment,
  isMentionSegment,
  type MessageSegment,
} from '../../../../shared/comments/records.ts'
import { isCommentLink } from '../../../../shared/comments/text.ts'
import { type FieldNode, linesToSegments, MENTION_ATTRIBUTE, readLines } from './comment-field-lines.ts'

// Converts the content of the comment field to the segments of a message, and back.

/** Attribute of the element around a mention. */
export const MENTION_WRAPPER_ATTRIBUTE = 'data-around'

export const readSegments = (field: FieldNode): MessageSegment[] =>
  linesToSegments(readLines(field).lines, trimTrailingLineBreaks)

function trimTrailingLineBreaks(segments: readonly InlineSegment[]): InlineSegment[] {
  const last = segments.at(-1)
  if (!last || isMentionSegment(last)) return [...segments]
  const t = last.t.replace(/\n+$/, '')
  return t ? [...segments.slice(0, -1), { ...last, t }] : segments.slice(0, -1)
}

/** Describes a DOM node to create in the comment field: an element, or a string for plain text. */
export type Markup = string | { tag: string; attributes?: Record<string, string>; children: Markup[] }

/** Converts a message to the content of the comment field. `readSegments` converts it back to the same message. */
export const segmentsToMarkup = (segments: readonly MessageSegment[]): Markup[] =>
  segments.flatMap((segment): Markup[] => {
    if (!isListSegment(segment)) return [inlineSegmentToMarkup(segment)].flat()
    const items = segment.children.map(({ children }) => ({
      tag: 'li',
      children: children.flatMap((each) => inlineSegmentToMarkup(each)),
    }))
    return [{ tag: segment.styles[0], children: items }]
  })

function inlineSegmentToMarkup(segment: InlineSegment): Markup[] {
  if (isMentionSegment(segment)) {
    const name = { tag: 'data', attributes: { [MENTION_ATTRIBUTE]: segment.user_id }, children: [segment.t] }
    // Without the outer element, the caret can't be placed before a mention at the start of a line. It jumps to the
    // line above instead.
    return [{ tag: 'span', attributes: { [MENTION_WRAPPER_ATTRIBUTE]: '' }, children: [name] }]
  }
  let inside = segment.t
    .split('\n')
    .flatMap((line, at): Markup[] => [...(at ? [{ tag: 'br', children: [] }] : []), ...(line ? [line] : [])])
  // Start with the last style, so that the first one becomes the outermost element. Reading the field then returns the
  // styles in the same order.
  for (const style of [...(segment.styles ?? [])].reverse()) inside = [{ tag: style, children: inside }]
  return isCommentLink(segment.link)
    ? [{ tag: 'a', attributes: { href: segment.link }, children: inside }]
    : inside
}

/** Whether a message has formatting, links or lists, which plain text would lose. */
export const hasFormatting = (segments: readonly MessageSegment[]): boolean =>
  segments.some(
    (segment) =>
      isListSegment(segment) ||
      (!isMentionSegment(segment) && Boolean(segment.styles?.length || segment.link)),
  )
