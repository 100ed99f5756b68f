/*
 * Checks the parts of a comment that arrive as unknown values and returns typed copies. A bad
 * message, emoji or attachment throws a `StoreError`, while bad mentions, formatting or positions
 * are dropped or come back as undefined or null, so that the caller can decide. Positions and
 * attachments are rebuilt field by field, which leaves out unknown fields. The message has to be
 * validated first, because the formatted text is compared with its trimmed result.
 */
import { t } from '../i18n/index.ts'
import { isObject } from '../json.ts'
import { isBlobId, StoreError } from '../store/index.ts'
import {
  ATTACHMENT_IMAGE_TYPES,
  isAttachmentVideo,
  MAX_ATTACHMENT_IMAGE_BYTES,
  MAX_ATTACHMENT_VIDEO_BYTES,
  MAX_ATTACHMENTS,
} from './attachments.ts'
import { COMMENT_ID, type CommentAnchor, type CommentAttachment, type MessageSegment } from './records.ts'
import { cleanSegments, commentLength, MAX_COMMENT_LENGTH, plainTextOfSegments } from './text.ts'

const MENTIONS_MAX = 100
const PERSON_LENGTH = 320
const NAME_LENGTH = 255
/**
 * Counted in UTF-16 units, not visible characters: a flag such as 🇹🇷 already takes 4.
 */
const EMOJI_LENGTH = 32

const invalid = (message: string) => new StoreError('invalid', message)

/**
 * A value that isn't a string counts as empty text, so it is refused unless `mayBeEmpty` is set.
 * The result is trimmed.
 */
export function validateMessage(value: unknown, mayBeEmpty = false): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text && !mayBeEmpty) throw invalid(t('A comment needs some text'))
  // Counts an emoji such as 😀 as one, so 10,000 of them are accepted although the string's
  // `length` is 20,000.
  if (commentLength(text) > MAX_COMMENT_LENGTH)
    throw invalid(
      t('A comment can be up to {n} characters long', { n: MAX_COMMENT_LENGTH.toLocaleString('en-US') }),
    )
  return text
}

export function cleanMentions(value: unknown): string[] {
  const people = (Array.isArray(value) ? value : []).filter(
    (id) => typeof id === 'string' && id && id.length <= PERSON_LENGTH,
  )
  // Invalid ids and duplicates are removed before the cut, so they don't use up any of the 100
  // places.
  return [...new Set<string>(people)].slice(0, MENTIONS_MAX)
}

/**
 * Validates the formatted version of a comment. Returns undefined if it is missing or invalid, or if its text differs
 * from the plain text in `message`. Emails and notifications only show `message`, so both versions must have the same
 * text.
 */
export function cleanFormattedText(value: unknown, message: string): MessageSegment[] | undefined {
  const segments = value == null ? null : cleanSegments(value)
  // The text of a list ends with a line break, but `message` is trimmed, so the text must be
  // trimmed before comparing. An empty array of segments counts as no formatting.
  return segments?.length && plainTextOfSegments(segments).trim() === message ? segments : undefined
}

export function cleanEmoji(value: unknown): string {
  if (typeof value !== 'string' || !value || value.length > EMOJI_LENGTH) throw invalid('emoji')
  return value
}

/**
 * `Number.isFinite` doesn't convert its argument, so "5" is refused, as are NaN and Infinity.
 */
const isPoint = (value: unknown): value is { x: number; y: number } =>
  isObject(value) && Number.isFinite(value.x) && Number.isFinite(value.y)

/** Validates a comment's position and removes unknown fields. Returns null if the position is invalid. */
export function cleanAnchor(value: unknown): CommentAnchor | null {
  const { pageId, nodeId, offset, timeMs }: Record<string, unknown> = isObject(value) ? value : {}
  if (!isPoint(value) || typeof pageId !== 'string' || !pageId) return null
  // A layer and the offset from it only make sense together. If either is invalid, both become
  // null and the pin keeps just its position on the page.
  const held = typeof nodeId === 'string' && nodeId && isPoint(offset)
  return {
    pageId,
    x: value.x,
    y: value.y,
    nodeId: held ? nodeId : null,
    offset: held ? { x: offset.x, y: offset.y } : null,
    ...(typeof timeMs === 'number' && Number.isFinite(timeMs) && { timeMs }),
  }
}

/**
 * Rounds to whole pixels: 12.6 becomes 13, while -3 and values that aren't numbers become 0.
 */
const toPixelCount = (value: unknown) =>
  Number.isFinite(value) ? Math.max(0, Math.round(value as number)) : 0

/**
 * A missing value means no attachments. One invalid item refuses the whole list, so a comment
 * isn't saved with only some of its files.
 */
export function validateAttachments(value: unknown): CommentAttachment[] {
  if (value == null) return []
  if (!Array.isArray(value) || value.length > MAX_ATTACHMENTS)
    throw invalid(t('You can add up to {n} files', { n: MAX_ATTACHMENTS }))
  return value.map((item) => {
    const { id, name, mime, size, sha1, thumb, width, height, lastModified } = isObject(item) ? item : {}
    const type = String(mime ?? '')
    const video = isAttachmentVideo(type)
    if (!video && !ATTACHMENT_IMAGE_TYPES.has(type)) throw invalid('attachment type')
    const most = video ? MAX_ATTACHMENT_VIDEO_BYTES : MAX_ATTACHMENT_IMAGE_BYTES
    if (!Number.isFinite(size) || (size as number) < 0 || (size as number) > most)
      throw invalid('attachment size')
    if (!isBlobId(sha1) || (thumb != null && !isBlobId(thumb))) throw invalid('attachment bytes')
    return {
      id: typeof id === 'string' && COMMENT_ID.test(id) ? id : sha1,
      name: String(name ?? '').slice(0, NAME_LENGTH),
      mime: type,
      size: size as number,
      sha1,
      width: toPixelCount(width),
      height: toPixelCount(height),
      ...(thumb != null && { thumb }),
      ...(Number.isFinite(lastModified) && { lastModified: lastModified as number }),
    }
  })
}
