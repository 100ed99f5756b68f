import { useEffect, useRef, useSyncExternalStore } from 'react'
import type { Camera } from '../../../../engine/index.ts'
import { type Box, extendBox, type Point } from '../../../shared/geometry/matrix.ts'
import { BOARD } from '../../../shared/social/index.ts'
import { motionDuration } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { useEditor, useUi } from '../controller/hooks.ts'
import {
  type BoardPost,
  isBoardShown,
  layoutOfBoard,
  postContainingSelection,
  postsInOrder,
  socialOf,
} from './board.ts'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** Id of the post that is shown alone, or that was shown alone last. */
    socialAsset?: string | null
  }
}

/** Width of the list of posts over the left side of the canvas, in px. */
const POST_LIST_WIDTH = 64
/** Duration of a camera movement, in ms. */
const GLIDE_MS = 320
/** Duration of the camera's movement to a post that is shown alone, in ms. */
const FOCUS_MS = 420
/**
 * Hidden pages get no animation frames. A timer then completes the camera movement, this many ms after its planned end.
 */
const FRAME_TIMEOUT_MS = 60
const NO_VIEW = { width: 1200, height: 800 }

/** The point of the page at the canvas's centre, and the zoom. */
export interface View extends Point {
  zoom: number
}

export const canvasSize = (): { width: number; height: number } =>
  document.querySelector('[data-canvas-view]')?.getBoundingClientRect() ?? NO_VIEW

// ---------------------------------------------------------------- showing a single post

/**
 * Returns the post that is shown alone, or null while the whole board is shown. This is the post that contains the
 * selection, or else the post that was shown last, or else the board's first post.
 */
export function getFocusedPostId(ed: EditorController): string | null {
  const { socialView, socialAsset } = ed.ui.get()
  if (!isBoardShown(ed) || socialView !== 'asset') return null
  const index = socialOf(ed)
  const focused = postContainingSelection(ed)
  if (focused) return focused.id
  return socialAsset && index.post(socialAsset) ? socialAsset : (postsInOrder(index.get())[0] ?? null)
}

export function useFocusedPostId(): string | null {
  const ed = useEditor()
  const subscribe = useRef((listener: () => void) => {
    const offs = [
      ed.store.subscribe('selection', listener),
      socialOf(ed).subscribe(listener),
      ed.ui.subscribe(listener),
    ]
    return () => offs.forEach((off) => void off())
  })
  return useSyncExternalStore(subscribe.current, () => getFocusedPostId(ed))
}

export function focusPost(ed: EditorController, id: string): void {
  const { engine } = ed
  const again = getFocusedPostId(ed) === id && socialOf(ed).post(id)
  engine.setSelection([id])
  ed.ui.set({ socialView: 'asset', socialAsset: id })
  // Selecting another post moves the camera there. Selecting the same post again doesn't, so go back to it here if the
  // user has moved the view away.
  const view = { ...engine.viewCenter(), zoom: engine.getCamera().zoom }
  if (again && !isPostCenterInView(view, again)) animateCameraTo(ed, viewFittingPost(again))
}

export function setSocialView(ed: EditorController, view: 'asset' | 'grid'): void {
  ed.ui.set({ socialView: view })
}

// ---------------------------------------------------------------- the camera

/** Converts linear progress from 0 to 1 to a movement that starts fast and slows down. */
const easeOut = (p: number) => 1 - (1 - p) ** 3

/** Moves the camera smoothly to a view. Returns a function that stops the movement. */
export function animateCameraTo(
  { engine }: EditorController,
  target: View,
  durationMs = GLIDE_MS,
): () => void {
  const duration = motionDuration(durationMs)
  const arrive = () => {
    if (!engine.destroyed) engine.centerOn(target.x, target.y, target.zoom)
  }
  if (duration <= 0 || engine.destroyed) {
    arrive()
    return () => {}
  }
  const from = engine.viewCenter()
  const { zoom } = engine.getCamera()
  const start = performance.now()
  let frame = 0
  const step = () => {
    if (engine.destroyed) return
    const k = easeOut(Math.min(1, (performance.now() - start) / duration))
    const at = Math.exp(Math.log(zoom) + (Math.log(target.zoom) - Math.log(zoom)) * k)
    engine.centerOn(from.x + (target.x - from.x) * k, from.y + (target.y - from.y) * k, at)
    if (k < 1) frame = requestAnimationFrame(step)
    else clearTimeout(timer)
  }
  const timer = setTimeout(() => {
    cancelAnimationFrame(frame)
    arrive()
  }, duration + FRAME_TIMEOUT_MS)
  frame = requestAnimationFrame(step)
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
}

/** Returns the camera view that fits a post into the space next to the list of posts. */
export function viewFittingPost(post: Box): View {
  const { width, height } = canvasSize()
  const zoom = Math.min(
    Math.max(200, width - POST_LIST_WIDTH - 120) / Math.max(1, post.width),
    Math.max(200, height - 200) / Math.max(1, post.height),
    2,
  )
  return {
    x: post.x + post.width / 2 - POST_LIST_WIDTH / 2 / zoom,
    y: post.y + post.height / 2,
    zoom,
  }
}

/** Returns the camera view that fits all grids and the heading of the first section. Null if the board has no posts. */
export function viewFittingBoard(ed: EditorController): View | null {
  const grids = layoutOfBoard(socialOf(ed).get()).sections.flatMap((section) => section.grids)
  const box = grids.reduce<Box | null>((all, { frame }) => extendBox(all, frame), null)
  return box && viewFittingSection(box)
}

/** Returns the camera view that fits a section of the board and the heading above it. */
export function viewFittingSection(box: Box): View {
  const { width, height } = canvasSize()
  const [top, high] = [box.y - BOARD.sectionHead, box.height + BOARD.sectionHead]
  const zoom = Math.min(
    Math.max(200, width - 120) / Math.max(1, box.width),
    Math.max(200, height - 160) / Math.max(1, high),
    1,
  )
  return { x: box.x + box.width / 2, y: top + high / 2, zoom }
}

/** Whether the centre of a post is visible in a view. */
export function isPostCenterInView(
  view: View,
  post: Pick<BoardPost, 'x' | 'y' | 'width' | 'height'>,
): boolean {
  const { width, height } = canvasSize()
  return (
    Math.abs(post.x + post.width / 2 - view.x) <= width / 2 / view.zoom &&
    Math.abs(post.y + post.height / 2 - view.y) <= height / 2 / view.zoom
  )
}

/**
 * Moves the camera to the post that is shown alone. When the whole board is shown again, moves the camera back to the
 * previous view.
 */
export function useFocusCameraOnPost(focusedPostId: string | null): void {
  const ed = useEditor()
  const state = useRef<{ focus: string | null; board: View | null; stop: () => void }>({
    focus: null,
    board: null,
    stop: () => {},
  })
  useEffect(() => {
    const camera = state.current
    return () => {
      camera.stop()
      Object.assign(camera, { focus: null, board: null, stop: () => {} })
      if (!ed.engine.destroyed) ed.engine.setFocus(null)
    }
  }, [ed])
  useEffect(() => {
    const camera = state.current
    const { engine } = ed
    if (engine.destroyed || !isBoardShown(ed)) return
    if (focusedPostId && ed.ui.get().socialAsset !== focusedPostId) ed.ui.set({ socialAsset: focusedPostId })
    if (focusedPostId === camera.focus) return
    camera.stop()
    engine.setFocus(focusedPostId)
    if (focusedPostId) {
      const post = socialOf(ed).post(focusedPostId)
      if (!post) return
      const { zoom }: Camera = engine.getCamera()
      const view = { ...engine.viewCenter(), zoom }
      if (!camera.focus) camera.board = isPostCenterInView(view, post) ? view : null
      camera.stop = animateCameraTo(ed, viewFittingPost(post), FOCUS_MS)
    } else {
      const back = camera.board ?? viewFittingBoard(ed)
      if (back) camera.stop = animateCameraTo(ed, back)
      camera.board = null
    }
    camera.focus = focusedPostId
  }, [ed, focusedPostId])
  // the timeline covers part of the space, so fit the post into the view again when it opens or closes
  const timeline = useUi((ui) => ui.socialTimeline === true)
  useEffect(() => {
    const camera = state.current
    const post = focusedPostId && camera.focus === focusedPostId && socialOf(ed).post(focusedPostId)
    if (!post) return
    const frame = requestAnimationFrame(() => {
      camera.stop()
      camera.stop = animateCameraTo(ed, viewFittingPost(post))
    })
    return () => cancelAnimationFrame(frame)
  }, [ed, timeline])
}
