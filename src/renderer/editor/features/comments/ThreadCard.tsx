/*
 * Shows a comment thread in a floating card, with its comments, a reply field and the dialog that
 * confirms deletions. Changes go through the comments controller, and the new state comes back in
 * the props. The controller also keeps unsent replies and edits, so the text is still there after
 * the card was closed. Much of the code here keeps the focus inside the card, because keys pressed
 * without a focused field would go to the canvas.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import {
  type Comment,
  type CommentsState,
  type CommentThread,
  type CommentUser,
  canResolve,
} from '../../../../shared/comments/records.ts'
import { t as say, tp } from '../../../../shared/i18n/index.ts'
import { timeAgo } from '../../../../shared/i18n/times.ts'
import {
  Avatar,
  Button,
  cx,
  Dialog,
  Icon,
  IconButton,
  MenuButton,
  tooltipProps,
  useNow,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { AttachmentThumb, AttachmentViewer } from './Attachments.tsx'
import { CommentField } from './CommentField.tsx'
import { focusAtEnd } from './comment-field-caret.ts'
import { unsentChangeKey } from './controller.ts'
import { EmojiPicker } from './EmojiPicker.tsx'
import { useCommentsController, useCommentsView } from './hooks.ts'
import { MessageText } from './MessageText.tsx'
import { isPending } from './pending.ts'
import { clampCardToWindow } from './pins.ts'
import { useThreadMenu } from './thread-menu.tsx'

/**
 * An empty name is shown as "Anonymous".
 */
export const displayNameOf = ({ name }: CommentUser): string => say(name || 'Anonymous')

interface CardProps {
  left: number
  top: number
  width: number
  label: string
  onClose: () => void
  children: ReactNode
}

/** A floating card next to a comment's pin. It is moved if necessary to fit into the window. */
export function FloatingCard({ left, top, width, label, onClose, children }: CardProps) {
  const card = useRef<HTMLDivElement>(null)
  // The height is unknown on the first render, so the card is first placed as if it were 0 pixels
  // high and placed again after the measurement.
  const [height, setHeight] = useState(0)
  useLayoutEffect(() => {
    const element = card.current
    if (!element) return
    // The observer also reports the initial size. Later it reacts when the content changes the
    // card's height, for example when a reply arrives, so that the card is fitted into the window
    // again.
    const follow = new ResizeObserver(() => setHeight(element.offsetHeight))
    follow.observe(element)
    return () => follow.disconnect()
  }, [])
  const window = { width: innerWidth, height: innerHeight }
  return (
    <div
      ref={card}
      className="comment-card"
      role="dialog"
      aria-label={label}
      style={{ ...clampCardToWindow({ left, top }, { width, height }, window), width }}
      onPointerDown={(event) => event.stopPropagation()}
      onWheel={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        // Menus and dialogs opened from this card handle Escape themselves.
        const isOwn = event.currentTarget.contains(event.target as Element)
        // React passes events from portals to the parent component too, so a key pressed in a
        // dialog outside this element can arrive here. A prevented event has already been used by
        // a handler inside the card.
        if (event.key === 'Escape' && isOwn && !event.defaultPrevented) onClose()
      }}
    >
      {children}
    </div>
  )
}

/** A check mark in a circle, which is filled if the thread is resolved. */
const ResolveIcon = ({ done }: { done: boolean }) => (
  <svg width="24" height="24" viewBox="0 0 24 24" fill="none" aria-hidden>
    <circle cx="12" cy="12" r="7.5" fill={done ? 'currentColor' : 'none'} stroke="currentColor" />
    <path
      d="m9 12.2 2 2 4-4.2"
      stroke={done ? 'var(--vuzir-color-bg)' : 'currentColor'}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  </svg>
)

interface DeleteCommentDialogProps {
  open: boolean
  onClose: () => void
  onDelete: () => void
}

export function DeleteCommentDialog({ open, onClose, onDelete }: DeleteCommentDialogProps) {
  const t = useT()
  return (
    <Dialog
      open={open}
      title={t('Delete comment')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button
            variant="destructive"
            onClick={() => {
              // The dialog closes at once and doesn't wait for the deletion, which may be
              // asynchronous.
              onClose()
              onDelete()
            }}
          >
            {t('Delete')}
          </Button>
        </>
      }
    >
      {t('Are you sure you want to delete this comment? This action cannot be undone.')}
    </Dialog>
  )
}

interface ThreadCardProps {
  thread: CommentThread
  data: CommentsState
  left: number
  top: number
}

/**
 * A pending thread shows only its comments and the close button. The menu, the resolve button and
 * the reply field appear once it is no longer pending.
 */
export function ThreadCard({ thread, data, left, top }: ThreadCardProps) {
  const t = useT()
  const ed = useEditor()
  const comments = useCommentsController()
  // `returned` is the key of the reply field. When it changes, React creates the field anew, which
  // then starts with the unsent reply that the controller holds at that moment.
  const { people, returned } = useCommentsView()
  // The id that the dialog asks about: the thread's id from the header menu, or a comment's id
  // from its own menu. Null means that the dialog is closed.
  const [deletes, setDeletes] = useState<string | null>(null)
  const isResolved = thread.resolvedAt !== null
  const isSent = !isPending(thread)
  const menu = useThreadMenu(thread, () => setDeletes(thread.id))
  const list = useRef<HTMLDivElement>(null)
  const foot = useRef<HTMLElement>(null)
  // Moves the focus to the reply field. If no field had the focus, keys would go to the canvas, where "Delete" removes
  // layers.
  const answer = () => {
    // A pending thread has no footer, so nothing is found and the focus stays where it is.
    const field = foot.current?.querySelector<HTMLElement>('[role=textbox]')
    if (field) focusAtEnd(field)
  }
  const count = thread.comments.length
  // Scrolls to the newest comment before the browser paints. It depends on the number of comments
  // only, so an edit or a reaction doesn't move the list.
  useLayoutEffect(() => {
    if (list.current) list.current.scrollTop = list.current.scrollHeight
  }, [count])
  // Opening the card marks the existing comments as read. Later ones are marked once the window has the focus.
  const wasRead = useRef(false)
  // If the thread is unread when the card opens, the effect waits until `unread` has been false
  // once. When it then becomes true again, a new comment has arrived while the card is open, and
  // this effect marks it as read.
  useEffect(() => {
    if (!thread.unread) wasRead.current = true
    if (!thread.unread || !wasRead.current) return
    // Without the focus nothing is marked, since the user may not be looking at the window. The
    // listener then tries again when the focus returns.
    const see = () => document.hasFocus() && void comments.markRead([thread.id], true)
    see()
    window.addEventListener('focus', see)
    return () => window.removeEventListener('focus', see)
  }, [thread.unread, thread.id, comments])
  const close = () => {
    comments.openThread(null)
    // Move the focus to the canvas even if the thread was opened from the panel, so that the next shortcut applies to
    // the canvas.
    ed.focusCanvas()
  }
  return (
    <FloatingCard left={left} top={top} width={320} label={t('Comment thread')} onClose={close}>
      <header>
        <strong>{t('Comment')}</strong>
        {isSent && (
          <MenuButton label={t('More options')} align="end" entries={menu.entries} onSelect={menu.choose}>
            <Icon name="24.more" />
          </MenuButton>
        )}
        {isSent && canResolve(data, thread) && (
          <button
            type="button"
            className="comment-resolve"
            aria-pressed={isResolved}
            aria-label={isResolved ? t('Reopen') : t('Resolve')}
            {...tooltipProps(isResolved ? t('Reopen') : t('Resolve'))}
            onClick={() => void comments.setThreadResolved(thread.id, !isResolved)}
          >
            <ResolveIcon done={isResolved} />
          </button>
        )}
        <IconButton icon="24.close.small" label={t('Close')} tooltip={false} onClick={close} />
      </header>
      <div ref={list} className="comment-list">
        {thread.comments.map((comment) => (
          <CommentItem
            key={comment.id}
            comment={comment}
            data={data}
            onDelete={() => setDeletes(comment.id)}
            onEdited={answer}
          />
        ))}
      </div>
      {isSent && (
        <footer ref={foot}>
          <CommentField
            key={returned}
            label={t('Reply')}
            people={people}
            written={comments.unsentReply(thread.id)}
            takesFiles={!data.shared}
            autoFocus
            lead={<Avatar name={displayNameOf(data.me)} src={data.me.picture} size={24} />}
            onChange={(written) => comments.setUnsentReply(thread.id, written)}
            onSubmit={(written) => comments.reply(thread.id, written)}
            onCancel={close}
          />
        </footer>
      )}
      <DeleteCommentDialog
        open={deletes !== null}
        onClose={() => setDeletes(null)}
        onDelete={async () => {
          // `onClose` has already reset the state to null, but this function still holds the id
          // from the render in which the button was clicked. The focus is checked only after the
          // removal is done.
          if (deletes) await comments.remove(deletes)
          // The focus was in the deleted comment's menu, so move it to the reply field.
          if (foot.current?.parentElement === document.activeElement) answer()
        }}
      />
    </FloatingCard>
  )
}

interface CommentItemProps {
  comment: Comment
  data: CommentsState
  onDelete: () => void
  /** Called when editing ends, if the field that is about to be removed has the focus. */
  onEdited: () => void
}

/**
 * Shows one comment and replaces its text with a field while it is edited. The open field, picker
 * and viewer are local state, so each comment has its own.
 */
function CommentItem({ comment, data, onDelete, onEdited }: CommentItemProps) {
  const t = useT()
  const comments = useCommentsController()
  const { people } = useCommentsView()
  const { images } = useEditor().source
  const now = useNow(comment.createdAt)
  const smile = useRef<HTMLSpanElement>(null)
  // Editing resumes if an unsent change is stored for this comment, for example because the card
  // was closed in the middle of an edit.
  const [edits, setEdits] = useState(() => comments.unsentReply(unsentChangeKey(comment.id)) !== undefined)
  const [reacts, setReacts] = useState(false)
  // The index of the attachment in the viewer. 0 is the first one, so compare with null to learn
  // whether the viewer is open.
  const [opened, setOpened] = useState<number | null>(null)
  const { user, attachments, reactions, createdAt, editedAt } = comment
  const isMine = user.id === data.me.id
  const isSent = !isPending(comment)
  const hasReacted = (emoji: string) =>
    reactions.some((each) => each.emoji === emoji && each.users.some(({ id }) => id === data.me.id))
  const item = useRef<HTMLElement>(null)
  const endEdit = () => {
    // This must come before the field is removed, because the browser drops the focus together
    // with the element and the check would then fail.
    if (item.current?.contains(document.activeElement)) onEdited()
    setEdits(false)
  }
  // Toggles the user's reaction, both from the picker and from the buttons below the text. Picking
  // an emoji that the user has already reacted with therefore removes it.
  const react = (emoji: string) => void comments.setReaction(comment.id, emoji, !hasReacted(emoji))
  // Authors can edit and delete their comments. Others get at most "Delete…", if `canDeleteAny` is
  // set; with no entries the menu button is left out.
  const menu = [
    ...(isMine ? [{ id: 'edit', label: t('Edit') }] : []),
    ...(isMine || data.canDeleteAny ? [{ id: 'delete', label: t('Delete…') }] : []),
  ]
  const time = timeAgo(createdAt, now)
  return (
    <article ref={item} className={cx('comment', !isSent && 'is-pending')} aria-label={displayNameOf(user)}>
      <Avatar name={displayNameOf(user)} src={user.picture} size={24} />
      <div>
        <div className="comment-by">
          <b>{displayNameOf(user)}</b>
          <time dateTime={new Date(createdAt).toISOString()}>
            {time}
            {editedAt !== null && ` · ${t('edited')}`}
          </time>
          {isSent && !edits && (
            <span className="comment-actions">
              <span ref={smile}>
                <IconButton icon="24.smile" label={t('Add reaction')} onClick={() => setReacts(!reacts)} />
              </span>
              {menu.length > 0 && (
                <MenuButton
                  label={t('Comment options')}
                  align="end"
                  entries={menu}
                  onSelect={(id) => (id === 'edit' ? setEdits(true) : onDelete())}
                >
                  <Icon name="24.more" />
                </MenuButton>
              )}
            </span>
          )}
        </div>
        {edits ? (
          <CommentField
            label={t('Edit comment')}
            people={people}
            written={comments.unsentReply(unsentChangeKey(comment.id)) ?? comment}
            edits
            autoFocus
            onChange={(written) => comments.setUnsentReply(unsentChangeKey(comment.id), written)}
            onSubmit={async (written) => {
              // If saving fails, the field stays open with the text. The result is also returned
              // to the field that submitted it.
              const saved = await comments.editComment(comment.id, written)
              if (saved) endEdit()
              return saved
            }}
            onCancel={() => {
              // Discards the stored change. If it were kept, the comment would open in editing
              // mode the next time the card is shown.
              comments.setUnsentReply(unsentChangeKey(comment.id), null)
              endEdit()
            }}
          />
        ) : (
          <div className="comment-text">
            <MessageText comment={comment} people={people} />
          </div>
        )}
        {attachments && images && (
          <div className="comment-files">
            {attachments.map((file, at) => (
              <AttachmentThumb
                key={file.id}
                images={images}
                file={file}
                size={attachments.length > 1 ? 80 : 160}
                onOpen={() => setOpened(at)}
              />
            ))}
          </div>
        )}
        {reactions.length > 0 && (
          <div className="comment-reactions">
            {reactions.map(({ emoji, users }) => (
              <button
                key={emoji}
                type="button"
                aria-pressed={hasReacted(emoji)}
                aria-label={`${emoji} ${tp(users.length, '{n} reaction', '{n} reactions')}`}
                {...tooltipProps(users.map(displayNameOf).join(', '))}
                onClick={() => react(emoji)}
              >
                {emoji} <span>{users.length}</span>
              </button>
            ))}
          </div>
        )}
      </div>
      {reacts && (
        <EmojiPicker
          anchor={smile.current}
          onPick={(emoji) => {
            react(emoji)
            setReacts(false)
          }}
          onClose={() => setReacts(false)}
        />
      )}
      {opened !== null && attachments && images && (
        <AttachmentViewer images={images} list={attachments} at={opened} onClose={() => setOpened(null)} />
      )}
    </article>
  )
}
