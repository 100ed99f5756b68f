import {
  type InlineSegment,
  isListSegment,
  isMentionSegment,
  type MessageSegment,
} from '../../../../shared/comments/records.ts'
import { isCommentLink } from '../../../../shared/comments/text.ts'
import { type FieldNode, MENTION, readLines, segmentsOfLines } from './lines.ts'

// What stands in the composer's field, as segments and back.

/** Holds a mention. */
export const AROUND = 'data-around'

export const readSegments = (field: FieldNode): MessageSegment[] =>
  segmentsOfLines(readLines(field).lines, withoutLastBreaks)

function withoutLastBreaks(run: readonly InlineSegment[]): InlineSegment[] {
  const last = run.at(-1)
  if (!last || isMentionSegment(last)) return [...run]
  const t = last.t.replace(/\n+$/, '')
  return t ? [...run.slice(0, -1), { ...last, t }] : run.slice(0, -1)
}

/** A piece of the field, for whoever makes the page's nodes. */
export type Markup = string | { tag: string; attributes?: Record<string, string>; children: Markup[] }

/** What the field holds for a text: reading it gives the same segments. */
export const markupOf = (segments: readonly MessageSegment[]): Markup[] =>
  segments.flatMap((segment): Markup[] => {
    if (!isListSegment(segment)) return [inlineMarkup(segment)].flat()
    const items = segment.children.map(({ children }) => ({
      tag: 'li',
      children: children.flatMap((each) => inlineMarkup(each)),
    }))
    return [{ tag: segment.styles[0], children: items }]
  })

function inlineMarkup(segment: InlineSegment): Markup[] {
  if (isMentionSegment(segment)) {
    const name = { tag: 'data', attributes: { [MENTION]: segment.user_id }, children: [segment.t] }
    // else the caret finds no place before a name that begins a line, and jumps to the line above
    return [{ tag: 'span', attributes: { [AROUND]: '' }, children: [name] }]
  }
  let inside = segment.t
    .split('\n')
    .flatMap((line, at): Markup[] => [...(at ? [{ tag: 'br', children: [] }] : []), ...(line ? [line] : [])])
  // the first outermost, as they are read
  for (const style of [...(segment.styles ?? [])].reverse()) inside = [{ tag: style, children: inside }]
  return isCommentLink(segment.link)
    ? [{ tag: 'a', attributes: { href: segment.link }, children: inside }]
    : inside
}

/** Whether the plain text would lose something. */
export const isRich = (segments: readonly MessageSegment[]): boolean =>
  segments.some(
    (segment) =>
      isListSegment(segment) ||
      (!isMentionSegment(segment) && Boolean(segment.styles?.length || segment.link)),
  )
