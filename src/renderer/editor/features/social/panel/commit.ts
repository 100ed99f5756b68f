import { useEffect, useRef } from 'react'
import type { PostData } from '../../../../../shared/social/index.ts'
import { type EditorController, WriteRefused } from '../../../controller/controller.ts'
import { setPost } from '../../../social/posts.ts'
import { editorWriter } from '../../../social/records.ts'

/** Writes what somebody typed. A hand that drags something by now doesn't cost a word: it is written right after. */
export function commitPosts(ed: EditorController, write: () => void): void {
  try {
    write()
  } catch (error) {
    if (!(error instanceof WriteRefused)) throw error
    void ed.whenFree().then((free) => free && write())
  }
}

export const commitPost = (ed: EditorController, ids: readonly string[], patch: Partial<PostData>): void =>
  commitPosts(ed, () => setPost(ed, editorWriter(ed), ids, patch))

/**
 * What is typed and not yet committed. Whoever chooses another post in mid-sentence takes the field away before it is
 * left: then it is committed to what it was typed for.
 */
export function useLeaving(commit: (text: string) => void) {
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
