import {
  isListSegment,
  isMentionSegment,
  type Mentionable,
  type MessageSegment,
} from '../../../../shared/comments/records.ts'
import { isCommentLink, plainTextOfSegments } from '../../../../shared/comments/text.ts'
import { normalizeForSearch } from '../../../../shared/store/browse.ts'
import { UNSPACED_SCRIPTS } from '../../../../shared/text/unspaced.ts'
import type { ListCommand } from '../../../design/index.ts'
import { hasFormatting } from './segments.ts'
import type { CommentContent } from './view.ts'

// Functions for the comment field's mentions, shortcuts and links. They don't access the DOM.

/**
 * Matches a mention that is being typed: an "@" and the start of a name, at the end of the text. The "@" must be at the
 * start or follow a space, so email addresses don't match. In scripts without spaces, such as Chinese, it may follow
 * any character.
 */
const MENTION_BEFORE_CARET = new RegExp(`(?:^|[\\s${UNSPACED_SCRIPTS}])@([^\\s@]*)$`, 'u')

/** Returns the start of a name that the user has typed after an "@", or null if no mention is being typed. */
export const typedMention = (textBeforeCaret: string): string | null =>
  MENTION_BEFORE_CARET.exec(textBeforeCaret)?.[1] ?? null

const MAX_SUGGESTIONS = 6

/**
 * Suggests people to mention. Names that start with `query` come first, then names in which another word starts with
 * it, then other matches. People rarely mention themselves, so the current user comes last among equal matches.
 */
export function suggestMentions(
  query: string,
  candidates: readonly Mentionable[],
  currentUserId?: string,
): Mentionable[] {
  const wanted = normalizeForSearch(query)
  const rank = ({ name, email }: Mentionable) => {
    const text = normalizeForSearch(name)
    if (text.startsWith(wanted)) return 0
    if (text.split(/\s+/).some((word) => word.startsWith(wanted))) return 1
    return text.includes(wanted) || (email && normalizeForSearch(email).startsWith(wanted)) ? 2 : 3
  }
  return candidates
    .map((person) => ({ person, at: rank(person) }))
    .filter(({ at }) => at < 3)
    .sort(
      (a, b) =>
        a.at - b.at ||
        Number(a.person.id === currentUserId) - Number(b.person.id === currentUserId) ||
        a.person.name.localeCompare(b.person.name),
    )
    .slice(0, MAX_SUGGESTIONS)
    .map(({ person }) => person)
}

export type FormatCommand = 'bold' | 'italic' | 'link' | 'strikeThrough' | ListCommand

const FORMAT_KEYS: Record<string, FormatCommand> = {
  KeyB: 'bold',
  KeyI: 'italic',
  KeyK: 'link',
  'Shift KeyX': 'strikeThrough',
  'Shift Digit7': 'insertOrderedList',
  'Shift Digit8': 'insertUnorderedList',
}

export function formatCommandForKey(
  event: Pick<KeyboardEvent, 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>,
  isMac: boolean,
): FormatCommand | null {
  const { code, metaKey, ctrlKey, altKey, shiftKey } = event
  const primary = isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey
  return (primary && !altKey && FORMAT_KEYS[shiftKey ? `Shift ${code}` : code]) || null
}

export type LineMove = 'start' | 'end' | 'up' | 'down'

const LINE_MOVES: Record<string, LineMove> = {
  ArrowUp: 'up',
  ArrowDown: 'down',
  Home: 'start',
  End: 'end',
}
const MAC_LINE_MOVES: Record<string, LineMove> = {
  ArrowUp: 'up',
  ArrowDown: 'down',
  'Meta ArrowLeft': 'start',
  'Meta ArrowRight': 'end',
}

/**
 * Returns how a key moves the caret: one line up or down, or to the start or end of its line. Null for all other keys.
 */
export function caretMoveForKey(
  { key, metaKey, ctrlKey, altKey }: Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'altKey'>,
  isMac: boolean,
): LineMove | null {
  if (ctrlKey || altKey) return null
  return (isMac ? MAC_LINE_MOVES : LINE_MOVES)[metaKey ? `Meta ${key}` : key] ?? null
}

/** Returns the URL of a typed link, adding "https://" if necessary. Null if comments don't support such a link. */
export function normalizeTypedLink(typed: string): string | null {
  const address = typed.trim()
  if (!address) return null
  const whole = /^[a-z][a-z\d+.-]*:/i.test(address) ? address : `https://${address}`
  return isCommentLink(whole) ? whole : null
}

/** Removes empty list items from the end of a message. Pressing Enter after the last item leaves one behind. */
function trimTrailingEmptyItems(segments: MessageSegment[]): MessageSegment[] {
  const last = segments.at(-1)
  if (!last || !isListSegment(last)) return segments
  const end = last.children.findLastIndex(({ children }) => plainTextOfSegments(children).trim()) + 1
  const list = { ...last, children: last.children.slice(0, end) }
  return end > 0 ? [...segments.slice(0, -1), list] : trimTrailingEmptyItems(segments.slice(0, -1))
}

/**
 * Converts the field's content to a comment that can be sent. `messageMeta` contains the formatting. It is missing if
 * the text has none or if `allowFormatting` is false.
 */
export function segmentsToCommentContent(
  fieldSegments: MessageSegment[],
  allowFormatting: boolean,
): CommentContent {
  const segments = trimTrailingEmptyItems(fieldSegments)
  const mentions = segments.flatMap((segment) =>
    'user_id' in segment && isMentionSegment(segment) ? [segment.user_id] : [],
  )
  return {
    message: plainTextOfSegments(segments).trim(),
    mentions: [...new Set(mentions)],
    ...(allowFormatting && hasFormatting(segments) && { messageMeta: segments }),
  }
}

/**
 * Splits a plain-text message into mentions and the text between them. For a mention, `person` is the id of the
 * mentioned person, otherwise null.
 */
export function splitAtMentions(
  message: string,
  people: readonly Mentionable[],
  mentionedIds: readonly string[],
): { text: string; person: string | null }[] {
  const named = people.filter(
    ({ id, name, email }) => name && (mentionedIds.includes(id) || (email && mentionedIds.includes(email))),
  )
  if (named.length === 0) return [{ text: message, person: null }]
  const names = named
    .map(({ name }) => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'))
    .sort((a, b) => b.length - a.length)
  return message
    .split(new RegExp(`(@(?:${names.join('|')}))`))
    .map((text, at) => ({
      text,
      person: at % 2 === 1 ? named.find(({ name }) => text === `@${name}`)!.id : null,
    }))
    .filter(({ text }) => text)
}

/**
 * Turns the names of mentioned people in a plain text back into mentions. Comments without formatting are stored as
 * plain text, which only contains the names.
 */
export const restoreMentions = (
  segments: readonly MessageSegment[],
  people: readonly Mentionable[],
  mentionedIds: readonly string[],
): MessageSegment[] =>
  segments.flatMap((segment): MessageSegment[] => {
    if (isListSegment(segment) || isMentionSegment(segment) || segment.styles || segment.link)
      return [segment]
    return splitAtMentions(segment.t, people, mentionedIds).map(({ text, person }) =>
      person ? { t: text, user_id: person } : { t: text },
    )
  })
