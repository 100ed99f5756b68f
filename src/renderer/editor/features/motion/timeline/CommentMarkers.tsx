/*
 * Draws a numbered button on the ruler for each comment mark of the current page. The marks are
 * derived from the comments controller's state on each render, and a click moves the playhead to
 * the comment's time and opens its thread.
 */
import { useSyncExternalStore } from 'react'
import { useT } from '../../../../design/index.ts'
import { useCurrentPage, useEditor } from '../../../controller/hooks.ts'
import type { CommentsController } from '../../comments/controller.ts'
import { commentsOf, openLinkedThread } from '../../comments/service.ts'
import { commentMarksOnTimeline } from '../../comments/view.ts'
import type { TimelineContext } from './types.ts'

/**
 * Markers on the timeline's ruler for comments that refer to a point in time. Files outside the workspace have no
 * comments.
 */
export function CommentMarkers({ at }: { at: TimelineContext }) {
  const comments = commentsOf(useEditor())
  return comments && <CommentMarkerButtons comments={comments} at={at} />
}

/**
 * Kept apart from `CommentMarkers` because its subscription needs a controller, and hooks can't be
 * skipped when there is none.
 */
function CommentMarkerButtons({ comments, at }: { comments: CommentsController; at: TimelineContext }) {
  const t = useT()
  const ed = useEditor()
  const page = useCurrentPage(ed.store)
  const view = useSyncExternalStore(comments.subscribe, comments.get)
  // The buttons stop the pointer press from bubbling, so that it doesn't also reach handlers of
  // the timeline around them.
  return commentMarksOnTimeline(view, page).map(({ id, number, timeMs }) => {
    // Comments count in milliseconds and the timeline in microseconds, so 1500 becomes 1500000.
    const timeUs = timeMs * 1000
    return (
      <button
        key={id}
        type="button"
        className="timeline-comment"
        style={{ insetInlineStart: at.scale.x(timeUs) }}
        aria-label={t('Comment {n}', { n: number })}
        title={t('Comment {n}', { n: number })}
        data-open={view.open === id ? '' : undefined}
        tabIndex={-1}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => {
          at.act.seek(timeUs)
          void openLinkedThread(ed, id)
        }}
      >
        {number}
      </button>
    )
  })
}
