import { useEffect, useRef, useSyncExternalStore } from 'react'
import type { Camera } from '../../../../engine/index.ts'
import { type Box, type Point, union } from '../../../shared/geometry/matrix.ts'
import { BOARD } from '../../../shared/social/index.ts'
import { glideMs } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { useEditor, useUi } from '../controller/hooks.ts'
import { type BoardPost, focusedPost, layoutOfBoard, onBoard, postsInOrder, socialOf } from './board.ts'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** The post shown alone, while one is. */
    socialAsset?: string | null
  }
}

/** The posts' column over the canvas's left side, in px. */
const ASSET_COLUMN = 64
const GLIDE_MS = 320
const FOCUS_MS = 420
/** After a glide's end: a hidden page draws no frames. */
const LATE_MS = 60
const NO_VIEW = { width: 1200, height: 800 }

/** A point of the page in the canvas's middle, and the zoom. */
export interface View extends Point {
  zoom: number
}

export const canvasSize = (): { width: number; height: number } =>
  document.querySelector('[data-canvas-view]')?.getBoundingClientRect() ?? NO_VIEW

// ---------------------------------------------------------------- the post shown alone

/** The post that is worked on, whatever of it is selected; without any the one before, else the first. */
export function shownPost(ed: EditorController): string | null {
  const { socialView, socialAsset } = ed.ui.get()
  if (!onBoard(ed) || socialView !== 'asset') return null
  const index = socialOf(ed)
  const focused = focusedPost(ed)
  if (focused) return focused.id
  return socialAsset && index.post(socialAsset) ? socialAsset : (postsInOrder(index.get())[0] ?? null)
}

export function useFocusedPost(): string | null {
  const ed = useEditor()
  const subscribe = useRef((listener: () => void) => {
    const offs = [
      ed.store.subscribe('selection', listener),
      socialOf(ed).subscribe(listener),
      ed.ui.subscribe(listener),
    ]
    return () => offs.forEach((off) => void off())
  })
  return useSyncExternalStore(subscribe.current, () => shownPost(ed))
}

export function openPost(ed: EditorController, id: string): void {
  const { engine } = ed
  const again = shownPost(ed) === id && socialOf(ed).post(id)
  engine.setSelection([id])
  ed.ui.set({ socialView: 'asset', socialAsset: id })
  // somebody panned away from it: the camera follows other posts only
  const view = { ...engine.viewCenter(), zoom: engine.getCamera().zoom }
  if (again && !shows(view, again)) glide(ed, viewOf(again))
}

export function setSocialView(ed: EditorController, view: 'asset' | 'grid'): void {
  ed.ui.set({ socialView: view })
}

// ---------------------------------------------------------------- the camera

/** Rises from 0 to 1, quickly at first. */
const ease = (p: number) => 1 - (1 - p) ** 3

export function glide({ engine }: EditorController, to: View, milliseconds = GLIDE_MS): () => void {
  const duration = glideMs(milliseconds)
  const arrive = () => {
    if (!engine.destroyed) engine.centerOn(to.x, to.y, to.zoom)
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
    const k = ease(Math.min(1, (performance.now() - start) / duration))
    const at = Math.exp(Math.log(zoom) + (Math.log(to.zoom) - Math.log(zoom)) * k)
    engine.centerOn(from.x + (to.x - from.x) * k, from.y + (to.y - from.y) * k, at)
    if (k < 1) frame = requestAnimationFrame(step)
    else clearTimeout(timer)
  }
  const timer = setTimeout(() => {
    cancelAnimationFrame(frame)
    arrive()
  }, duration + LATE_MS)
  frame = requestAnimationFrame(step)
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
}

/** A post in the room right of the posts' column. */
export function viewOf(post: Box): View {
  const { width, height } = canvasSize()
  const zoom = Math.min(
    Math.max(200, width - ASSET_COLUMN - 120) / Math.max(1, post.width),
    Math.max(200, height - 200) / Math.max(1, post.height),
    2,
  )
  return {
    x: post.x + post.width / 2 - ASSET_COLUMN / 2 / zoom,
    y: post.y + post.height / 2,
    zoom,
  }
}

/** All grids, with the free places in them, and the first section's heading; null without any post. */
export function boardView(ed: EditorController): View | null {
  const grids = layoutOfBoard(socialOf(ed).get()).sections.flatMap((section) => section.grids)
  const box = grids.reduce<Box | null>((all, { frame }) => union(all, frame), null)
  return box && headedView(box)
}

/** Part of a board with the heading over it. */
export function headedView(box: Box): View {
  const { width, height } = canvasSize()
  const [top, high] = [box.y - BOARD.sectionHead, box.height + BOARD.sectionHead]
  const zoom = Math.min(
    Math.max(200, width - 120) / Math.max(1, box.width),
    Math.max(200, height - 160) / Math.max(1, high),
    1,
  )
  return { x: box.x + box.width / 2, y: top + high / 2, zoom }
}

/** Whether a post's middle is on the canvas. */
export function shows(view: View, post: Pick<BoardPost, 'x' | 'y' | 'width' | 'height'>): boolean {
  const { width, height } = canvasSize()
  return (
    Math.abs(post.x + post.width / 2 - view.x) <= width / 2 / view.zoom &&
    Math.abs(post.y + post.height / 2 - view.y) <= height / 2 / view.zoom
  )
}

/** Goes to the post shown alone, and back to where one was. */
export function useFocusCamera(focus: string | null): void {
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
    if (engine.destroyed || !onBoard(ed)) return
    if (focus && ed.ui.get().socialAsset !== focus) ed.ui.set({ socialAsset: focus })
    if (focus === camera.focus) return
    camera.stop()
    engine.setFocus(focus)
    if (focus) {
      const post = socialOf(ed).post(focus)
      if (!post) return
      const { zoom }: Camera = engine.getCamera()
      const view = { ...engine.viewCenter(), zoom }
      if (!camera.focus) camera.board = shows(view, post) ? view : null
      camera.stop = glide(ed, viewOf(post), FOCUS_MS)
    } else {
      const back = camera.board ?? boardView(ed)
      if (back) camera.stop = glide(ed, back)
      camera.board = null
    }
    camera.focus = focus
  }, [ed, focus])
  // an animated post shares the room with its timeline
  const timeline = useUi((ui) => ui.socialTimeline === true)
  useEffect(() => {
    const camera = state.current
    const post = focus && camera.focus === focus && socialOf(ed).post(focus)
    if (!post) return
    const frame = requestAnimationFrame(() => {
      camera.stop()
      camera.stop = glide(ed, viewOf(post))
    })
    return () => cancelAnimationFrame(frame)
  }, [ed, timeline])
}
