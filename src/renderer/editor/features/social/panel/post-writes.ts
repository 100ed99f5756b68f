import { useEffect, useRef } from 'react'
import type { PostData } from '../../../../../shared/social/index.ts'
import { type EditorController, WriteRefused } from '../../../controller/controller.ts'
import { newStepRunner } from '../../../social/post-data.ts'
import { updatePostData } from '../../../social/posts.ts'

/**
 * Runs `write`, which changes posts. The document can't be changed while the user is dragging something, so `write` is
 * then repeated after the drag. This way, no typed text gets lost.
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
 * Returns a ref in which a field stores text that was typed but not committed yet. If the field disappears while the
 * user is typing, for example because another post was selected, the text is still committed to the post for which it
 * was typed.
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
