/*
 * Renders the text of a comment, with mentions highlighted. If the comment has formatted segments,
 * these decide the result; otherwise the plain message is split at its mentions.
 */
import { Fragment, type ReactNode } from 'react'
import {
  type Comment,
  type InlineSegment,
  isListSegment,
  isMentionSegment,
  type Mentionable,
  type MessageSegment,
} from '../../../../shared/comments/records.ts'
import { isCommentLink } from '../../../../shared/comments/text.ts'
import { splitAtMentions } from './comment-field-rules.ts'

function InlineSegmentView({ s: segment }: { s: InlineSegment }) {
  // Mentions return early, so styles and links apply to the other segments only.
  if (isMentionSegment(segment)) return <span className="comment-mention">{segment.t}</span>
  let shown: ReactNode = segment.t
  // Each style wraps the result of the previous one: a segment with the styles "b" and "s" becomes
  // a bold element around a struck-through one.
  if (segment.styles?.includes('s')) shown = <s>{shown}</s>
  if (segment.styles?.includes('i')) shown = <i>{shown}</i>
  if (segment.styles?.includes('b')) shown = <b>{shown}</b>
  // The link may come from another user, so check its URL by the same rules as the store.
  if (!isCommentLink(segment.link)) return shown
  return (
    <a href={segment.link} target="_blank" rel="noreferrer noopener">
      {shown}
    </a>
  )
}

function SegmentsView({ segments }: { segments: readonly MessageSegment[] }) {
  return segments.map((segment, at) => {
    if (!isListSegment(segment)) return <InlineSegmentView key={at} s={segment} />
    // The first style of a list segment serves directly as the tag name of the list element.
    const List = segment.styles[0]
    return (
      <List key={at}>
        {segment.children.map(({ children }, item) => (
          <li key={item}>
            {children.map((each, i) => (
              <InlineSegmentView key={i} s={each} />
            ))}
          </li>
        ))}
      </List>
    )
  })
}

interface MessageTextProps {
  comment: Pick<Comment, 'message' | 'mentions' | 'messageMeta'>
  /**
   * Needed only for plain messages, to find the mentioned names in the text.
   */
  people: readonly Mentionable[]
}

export function MessageText({ comment, people }: MessageTextProps) {
  const { message, mentions, messageMeta } = comment
  // An empty list counts as missing, so such a comment still shows its plain message.
  if (messageMeta?.length) return <SegmentsView segments={messageMeta} />
  return splitAtMentions(message, people, mentions).map(({ text, person }, at) =>
    person !== null ? (
      <span key={at} className="comment-mention">
        {text}
      </span>
    ) : (
      <Fragment key={at}>{text}</Fragment>
    ),
  )
}
