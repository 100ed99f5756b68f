import { useEffect, useRef } from 'react'
import type { PostData } from '../../../../../shared/social/index.ts'
import { type EditorController, WriteRefused } from '../../../controller/controller.ts'
import { newStepRunner } from '../../../social/post-data.ts'
import { updatePostData } from '../../../social/posts.ts'

/**
 * Writes changes to posts. While the user is dragging something, writing isn't possible, so the changes are written
 * right afterwards. Nothing that was typed gets lost.
 */
export function writeWhenPossible(ed: EditorController, write: () => void): void {
  try {
    write()
  } catch (error) {
    if (!(error instanceof WriteRefused)) throw error
    void ed.whenFree().then((free) => free && write())
  }
}

export const updatePostsWhenPossible = (
  ed: EditorController,
  ids: readonly string[],
  patch: Partial<PostData>,
): void => writeWhenPossible(ed, () => updatePostData(ed, newStepRunner(ed), ids, patch))

/**
 * Returns a ref for text that was typed but not committed yet. If the user selects another post while typing, the field
 * disappears before it loses the focus. The text in the ref is then committed to the post for which it was typed.
 */
export function useUncommittedTextRef(commit: (text: string) => void) {
  const typed = useRef<string | null>(null)
  const latest = useRef(commit)
  latest.current = commit
  useEffect(
    () => () => {
      const { current } = typed
      typed.current = null
      if (current !== null) latest.current(current)
    },
    [],
  )
  return typed
}
