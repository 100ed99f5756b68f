import { useState } from 'react'
import { type CommentThread, canResolve } from '../../../../shared/comments/records.ts'
import { ContextMenu, type MenuEntry, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { useCommentsController, useCommentsView } from './hooks.ts'
import { DeleteCommentDialog } from './ThreadCard.tsx'

/**
 * Returns the menu entries for a whole thread, and a function that runs the chosen one. `onDelete` must ask for
 * confirmation.
 */
export function useThreadMenu(thread: CommentThread, onDelete: () => void) {
  const t = useT()
  const ed = useEditor()
  const comments = useCommentsController()
  const { data, open } = useCommentsView()
  const mayDelete = data?.canDeleteAny || thread.comments[0]?.user.id === data?.me.id
  const entries: MenuEntry[] = [
    { id: 'unread', label: t('Mark as unread') },
    { id: 'link', label: t('Copy link') },
    ...(mayDelete ? (['-', { id: 'delete', label: t('Delete thread…') }] as const) : []),
  ]
  const choose = (id: string) => {
    if (id === 'link') return void comments.copyThreadLink(thread.id)
    if (id === 'delete') return onDelete()
    void comments.markRead([thread.id], false)
    if (open !== thread.id) return
    comments.openThread(null)
    ed.focusCanvas()
  }
  return { entries, choose }
}

interface PinMenuProps {
  thread: CommentThread
  /** The menu's position in the window, or null while it is closed. */
  at: { x: number; y: number } | null
  onClose: () => void
}

/**
 * The context menu of a thread's pin. In addition to the open thread's menu, it contains "Resolve", for which the open
 * thread has a button.
 */
export function PinMenu({ thread, at, onClose }: PinMenuProps) {
  const t = useT()
  const comments = useCommentsController()
  const { data } = useCommentsView()
  const [deletes, setDeletes] = useState(false)
  const { entries, choose } = useThreadMenu(thread, () => setDeletes(true))
  const isResolved = thread.resolvedAt !== null
  const resolve: MenuEntry[] =
    data && canResolve(data, thread)
      ? [{ id: 'resolve', label: isResolved ? t('Reopen') : t('Resolve') }]
      : []
  return (
    <>
      {at && (
        <ContextMenu
          context
          label={t('Comment thread')}
          at={at}
          entries={[...resolve, ...entries]}
          onSelect={(id) => {
            if (id === 'resolve') void comments.setThreadResolved(thread.id, !isResolved)
            else choose(id)
          }}
          onClose={onClose}
        />
      )}
      <DeleteCommentDialog
        open={deletes}
        onClose={() => setDeletes(false)}
        onDelete={() => void comments.remove(thread.id)}
      />
    </>
  )
}
