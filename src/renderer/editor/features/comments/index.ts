import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { CommentPins } from './CommentPins.tsx'
import { CommentsPanel } from './CommentsPanel.tsx'
import { commentsOf, loadUnsentComments } from './service.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    commentsHidden?: boolean
    /** Whether the comment tool is active. The right panel then lists the comments. */
    commenting?: boolean
  }
}

/** How far the pointer may move between press and release to count as a click, in px. */
const MAX_CLICK_MOVE = 4

/**
 * Lets the user start a comment by clicking the canvas with the comment tool, because the engine ignores clicks with
 * this tool. Also restores comments that weren't sent before the file was closed.
 */
function attachComments(ed: EditorController): (() => void) | undefined {
  const comments = commentsOf(ed)
  if (!comments) return
  void comments.start()
  const kept = loadUnsentComments(ed)
  const end = new AbortController()
  const { signal } = end
  if (kept) {
    // The comments of a shared file may load slowly. If the user has started working by then, don't switch to the
    // comment tool.
    let isAtWork = false
    const begin = () => {
      isAtWork = true
    }
    for (const type of ['pointerdown', 'keydown'])
      window.addEventListener(type, begin, { capture: true, once: true, signal })
    void comments.start().then(() => {
      if (ed.engine.destroyed) return
      const unsent = comments.convertLostToUnsent(kept)
      const isShown = !isAtWork && (unsent.open !== null || unsent.drafts.length > 0)
      if (isShown) ed.setTool('COMMENT')
      comments.restoreUnsentComments(unsent, !isShown)
      // The user may have chosen the comment tool before the draft was restored. Showing it moves the view, so don't do
      // that in the middle of a click.
      if (ed.store.tool === 'COMMENT' && !pressed) comments.showHiddenDraft()
    })
  }
  const followTool = () => {
    const commenting = ed.store.tool === 'COMMENT'
    if (commenting === Boolean(ed.ui.get().commenting)) return
    ed.ui.set({ commenting, ...(commenting && { commentsHidden: false }) })
    if (commenting) comments.showHiddenDraft()
  }
  followTool()
  const off = ed.store.subscribe('tool', followTool)
  let pressed: { id: number; x: number; y: number } | null = null
  document.body.addEventListener(
    'pointerdown',
    ({ target, button, pointerId, clientX: x, clientY: y }) => {
      const begins = target === ed.canvas && button === 0 && ed.store.tool === 'COMMENT'
      pressed = begins ? { id: pointerId, x, y } : null
    },
    { capture: true, signal },
  )
  document.body.addEventListener(
    'pointerup',
    ({ pointerId, clientX: x, clientY: y }) => {
      const from = pressed
      pressed = null
      if (from?.id !== pointerId || Math.hypot(x - from.x, y - from.y) > MAX_CLICK_MOVE) return
      const { left = 0, top = 0 } = ed.canvas?.getBoundingClientRect() ?? {}
      // If a thread is open, the first click outside only closes it.
      if (comments.get().open) comments.openThread(null)
      else comments.startDraft(x - left, y - top)
    },
    { capture: true, signal },
  )
  return () => {
    off()
    end.abort()
  }
}

/** Comments that people leave for each other on the canvas. */
export const feature: Feature = {
  places: { 'canvas.comments': CommentPins, 'right.comments': CommentsPanel },
  commands: [
    {
      id: 'tool.comment',
      label: 'Comment',
      enabled: (ed) => commentsOf(ed) !== null,
      run: (ed) => {
        ed.setTool('COMMENT')
        ed.focusCanvas()
      },
    },
    {
      id: 'view.comments',
      label: 'Show/Hide comments',
      enabled: (ed) => commentsOf(ed) !== null,
      checked: (ed) => !ed.ui.get().commentsHidden,
      run: (ed) => ed.ui.set({ commentsHidden: !ed.ui.get().commentsHidden }),
    },
  ],
  tools: async () => (await import('./tools.ts')).tools,
  attach: attachComments,
}
