import { memo, type RefObject, useEffect, useMemo, useRef, useState } from 'react'
import type { Camera } from '../../../../../../engine/index.ts'
import { transformedBounds } from '../../../../../shared/geometry/matrix.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import type { PostProblem, ProblemBox } from '../../../../../shared/social/index.ts'
import { Button, Icon, Popover, showToast, tooltipProps, useT } from '../../../../design/index.ts'
import { fixProblemOrAskAgent } from '../../../agents/studio/board-actions.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useEngineSelection, useUi } from '../../../controller/hooks.ts'
import { canvasToPagePoint } from '../../../controller/place-layers.ts'
import { selectOnTheirPage } from '../../../controller/select.ts'
import { type BoardPost, isBoardShown, useSocialBoard } from '../../../social/board.ts'
import { focusPost, useFocusedPostId } from '../../../social/board-camera.ts'
import { fixProblem } from '../../../social/checks/fix-problem.ts'
import {
  canFixProblem,
  layerOfProblem,
  problemText,
  problemTitle,
} from '../../../social/checks/problem-texts.ts'
import { newStepRunner } from '../../../social/post-data.ts'
import { hasAgentsPanel } from '../../../social/post-menu.ts'
import { ignoreProblems } from '../../../social/posts.ts'
import { boxAttribute, useCanvasElementPositioning } from './canvas-boxes.ts'
import { useCanvasForwardingHandlers } from './canvas-events.ts'

/** How far the pointer may move between press and release to count as a click, in px. */
const CLICK_TOLERANCE_PX = 4

/**
 * On a board, shows a badge on each post for opening it. While a single post is open, shows a pin for each problem that
 * was found in it.
 */
export function PostBadgesOrProblemPins() {
  const ed = useEditor()
  const focus = useFocusedPostId()
  const { posts } = useSocialBoard()
  const isBoard = isBoardShown(ed)
  const rows = useMemo(
    () =>
      posts.filter(
        ({ id, data }) => data.problems.some((problem) => problem.box) && (!focus || id === focus),
      ),
    [posts, focus],
  )
  if (isBoard && !focus) return <PostBadges rows={posts} />
  return rows.length > 0 && <ProblemPins rows={rows} />
}

// ---------------------------------------------------------------- badges that open a post

function PostBadges({ rows }: { rows: readonly BoardPost[] }) {
  const t = useT()
  const ed = useEditor()
  const layer = useRef<HTMLDivElement>(null)
  const { refs } = useEngineSelection(ed.store)
  useCanvasElementPositioning(ed, layer, [rows])
  useBadgePointerEvents(ed, layer, rows)
  const selected = new Set(refs)
  const label = t('Open in the asset view')
  return (
    <div ref={layer} className="social-badges">
      {rows.map((post) => (
        <PostBadge key={post.id} ed={ed} post={post} label={label} selected={selected.has(post.id)} />
      ))}
    </div>
  )
}

interface PostBadgeProps {
  ed: EditorController
  post: BoardPost
  label: string
  selected: boolean
}

/** The badge of a post. It's memoised, so that only badges of posts that have changed are rendered again. */
const PostBadge = memo(function PostBadge({ ed, post, label, selected }: PostBadgeProps) {
  const { id, x, y, width, height } = post
  return (
    <div
      data-post={id}
      data-selected={selected ? '' : undefined}
      {...boxAttribute({ x, y, w: width, h: height })}
    >
      <button type="button" aria-label={label} onClick={() => focusPost(ed, id)}>
        <Icon name="24.mode.design" />
      </button>
    </div>
  )
})

const containsPoint = (post: BoardPost, x: number, y: number) =>
  x >= post.x && x <= post.x + post.width && y >= post.y && y <= post.y + post.height

/**
 * Makes the badges react to the pointer. The canvas still receives all pointer events, so this only observes whether
 * they happen over a badge.
 */
function useBadgePointerEvents(
  ed: EditorController,
  layerRef: RefObject<HTMLDivElement | null>,
  boardPosts: readonly BoardPost[],
) {
  useEffect(() => {
    let press: { x: number; y: number; post: string } | null = null
    let hovered: string | null = null
    let hot: Element | null = null
    const cellOf = (id: string) => layerRef.current?.querySelector<HTMLElement>(`[data-post="${id}"]`)
    const badgeAt = ({ clientX, clientY }: PointerEvent): HTMLElement | null => {
      for (const badge of layerRef.current?.querySelectorAll<HTMLElement>(
        '[data-hovered] > *, [data-selected] > *',
      ) ?? []) {
        const { left, right, top, bottom } = badge.getBoundingClientRect()
        if (clientX >= left && clientX <= right && clientY >= top && clientY <= bottom) return badge
      }
      return null
    }
    const follow = (event: PointerEvent) => {
      // hide the badges while a button is pressed, because they don't move with a post that is being dragged
      layerRef.current?.toggleAttribute('data-pressed', event.buttons !== 0)
      const area = ed.canvas?.getBoundingClientRect()
      if (!area || ed.engine.destroyed) return
      const { x, y } = canvasToPagePoint(ed, event.clientX - area.left, event.clientY - area.top)
      const over =
        event.target === ed.canvas
          ? (boardPosts.findLast((post) => containsPoint(post, x, y))?.id ?? null)
          : null
      if (over !== hovered) {
        if (hovered) cellOf(hovered)?.removeAttribute('data-hovered')
        if (over) cellOf(over)?.setAttribute('data-hovered', '')
        hovered = over
      }
      const next = event.buttons === 0 && over ? badgeAt(event) : null
      if (next === hot) return
      hot?.removeAttribute('data-hot')
      next?.setAttribute('data-hot', '')
      hot = next
    }
    const down = (event: PointerEvent) => {
      // a click with a modifier selects several posts or copies one, so it doesn't open the post
      const isPlain =
        event.button === 0 && !(event.shiftKey || event.altKey || event.ctrlKey || event.metaKey)
      const badge = isPlain && event.target === ed.canvas ? badgeAt(event) : null
      const post = badge?.parentElement?.dataset.post
      press = post ? { x: event.clientX, y: event.clientY, post } : null
    }
    const up = (event: PointerEvent) => {
      const began = press
      press = null
      if (!began || ed.store.tool !== 'MOVE') return
      if (Math.hypot(event.clientX - began.x, event.clientY - began.y) > CLICK_TOLERANCE_PX) return
      // open the post after the canvas has processed the end of the press
      setTimeout(() => !ed.engine.destroyed && focusPost(ed, began.post))
    }
    const end = new AbortController()
    const options = { capture: true, signal: end.signal }
    window.addEventListener('pointermove', follow, options)
    window.addEventListener('pointerdown', down, options)
    window.addEventListener('pointerup', up, options)
    return () => {
      end.abort()
      if (hovered) cellOf(hovered)?.removeAttribute('data-hovered')
      hot?.removeAttribute('data-hot')
    }
  }, [ed, layerRef, boardPosts])
}

// ---------------------------------------------------------------- pins for problems

declare module '../../../controller/ui-state.ts' {
  interface EditorUiState {
    /** The problem whose pin the user has clicked last, or that an agent has been asked to fix. */
    socialProblem?: { post: string; problem: string } | null
  }
}

interface OpenProblemCard {
  post: string
  problem: string
  anchor: HTMLElement
}

/**
 * Moves the pins of a post to their positions on the screen. They are inside an element that moves with the post, so
 * their positions within it only change when the user zooms.
 */
function positionPins(element: HTMLElement, { x, y }: BoardPost, camera: Camera) {
  element.style.transform = `translate(${x * camera.zoom + camera.x}px, ${y * camera.zoom + camera.y}px)`
  for (const pin of element.querySelectorAll<HTMLElement>('[data-x]')) {
    pin.style.left = `${Number(pin.dataset.x) * camera.zoom}px`
    pin.style.top = `${Number(pin.dataset.y) * camera.zoom}px`
  }
}

function useRepositionOnCameraChange(
  ed: EditorController,
  layerRef: RefObject<HTMLElement | null>,
  boardPosts: readonly BoardPost[],
  positionElement: typeof positionPins,
) {
  useEffect(() => {
    const byId = new Map(boardPosts.map((row) => [row.id, row]))
    const placeAll = () => {
      for (const element of layerRef.current?.querySelectorAll<HTMLElement>('[data-post]') ?? []) {
        const row = byId.get(element.dataset.post ?? '')
        if (row) positionElement(element, row, ed.store.camera)
      }
    }
    placeAll()
    return ed.store.subscribe('camera', placeAll)
  }, [ed, layerRef, boardPosts, positionElement])
}

/** Returns a pin's position relative to the post's bounds on the page, which also works for rotated posts. */
function pinPosition({ x, y, transform }: Pick<BoardPost, 'x' | 'y' | 'transform'>, box: ProblemBox) {
  const seen = transformedBounds(transform, box.x, box.y, box.width, box.height)
  return { 'data-x': seen.x - x, 'data-y': seen.y - y }
}

const isSamePosition = ({ box: a }: PostProblem, { box: b }: PostProblem) => a?.x === b?.x && a?.y === b?.y

function ProblemPins({ rows }: { rows: readonly BoardPost[] }) {
  const t = useT()
  const ed = useEditor()
  const layer = useRef<HTMLDivElement>(null)
  const through = useCanvasForwardingHandlers(ed)
  const [card, setCard] = useState<OpenProblemCard | null>(null)
  useRepositionOnCameraChange(ed, layer, rows, positionPins)
  const press = (post: string, problem: string, anchor: HTMLElement) => {
    const isOpen = card?.post === post && card.problem === problem
    selectOnTheirPage(ed, [layerOfProblem(ed, problem) ?? post])
    ed.ui.set({ socialProblem: { post, problem } })
    setCard(isOpen ? null : { post, problem, anchor })
  }
  const row = rows.find(({ id }) => id === card?.post)
  return (
    <div ref={layer} className="social-pins">
      {rows.map(({ id, data, ...post }) => (
        <div key={id} data-post={id}>
          {data.problems
            .filter((problem) => problem.box)
            .map((problem, index, all) => (
              <button
                key={problem.id}
                type="button"
                className="social-pin"
                {...pinPosition(post, problem.box!)}
                // pins for the same position are shown next to each other
                style={{
                  translate: `${20 * all.slice(0, index).filter((other) => isSamePosition(other, problem)).length}px`,
                }}
                aria-label={t('Problem {n}: {detail}', { n: index + 1, detail: problemText(problem) })}
                aria-expanded={card?.post === id && card.problem === problem.id}
                {...tooltipProps(problemText(problem))}
                {...through}
                onClick={(event) => press(id, problem.id, event.currentTarget)}
              >
                {index + 1}
              </button>
            ))}
        </div>
      ))}
      {card && row && card.anchor.isConnected && (
        <ProblemCard row={row} problemId={card.problem} anchor={card.anchor} onClose={() => setCard(null)} />
      )}
    </div>
  )
}

interface ProblemCardProps {
  row: BoardPost
  problemId: string
  anchor: HTMLElement
  onClose: () => void
}

/**
 * Fixes a problem of a post. If that can't be done automatically, an agent gets the task, or without agents a message
 * asks the user to fix it.
 */
export function fixProblemOrRequestHelp(ed: EditorController, post: BoardPost, problem: PostProblem): void {
  const fix = async () => {
    if (hasAgentsPanel()) return fixProblemOrAskAgent(ed, post, problem)
    if (!fixProblem(ed, post.id, problem.id)) showToast({ message: t('This one needs your own hand') })
  }
  fix().catch((error: Error) => showToast({ kind: 'error', message: error.message }))
}

function ProblemCard({ row, problemId, anchor, onClose }: ProblemCardProps) {
  const t = useT()
  const ed = useEditor()
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  const problem = row.data.problems.find(({ id }) => id === problemId)
  if (!problem) return null
  const isEasy = canFixProblem(ed, row.id, problemId)
  const end = (run: () => void) => () => {
    onClose()
    run()
    ed.focusCanvas()
  }
  return (
    <Popover
      anchor={anchor}
      placement="right-start"
      width={280}
      title={problemTitle(problem)}
      onClose={onClose}
    >
      <div className="social-problem-card">
        <p>{problemText(problem)}</p>
        <footer>
          <Button
            variant="ghost"
            disabled={viewOnly}
            onClick={end(() => ignoreProblems(ed, newStepRunner(ed), row.id, [problemId]))}
          >
            {t('Ignore')}
          </Button>
          {(isEasy || hasAgentsPanel()) && (
            <Button
              variant={isEasy ? 'primary' : 'secondary'}
              disabled={viewOnly}
              onClick={end(() => fixProblemOrRequestHelp(ed, row, problem))}
            >
              {isEasy ? t('Fix') : t('Fix with agent')}
            </Button>
          )}
        </footer>
      </div>
    </Popover>
  )
}
