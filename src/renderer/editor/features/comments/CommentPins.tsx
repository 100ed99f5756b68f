/*
 * Draws the comment pins in one layer over the canvas, with a floating card for the open thread or
 * for the comment being written. Threads are filtered for visibility, given page positions by
 * `usePins`, and grouped by `clusterPins` into pins measured in zoomed pixels. The camera's pan is
 * applied once to the whole layer, so pins leave it out, while the cards sit outside the layer and
 * compute full window positions. Clicks, drags and keys on a pin go to the comments controller or
 * the engine, and wheel events are passed on to the canvas.
 */
import { type PointerEvent as PressEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import { Avatar, cx, useT } from '../../../design/index.ts'
import { useCamera, useEditor, useTopic, useUi } from '../../controller/hooks.ts'
import { useFocusedPostId } from '../../social/board-camera.ts'
import { pinPositionOf } from './anchors.ts'
import { CommentField } from './CommentField.tsx'
import { useCommentsController, useCommentsView, usePins } from './hooks.ts'
import { MessageText } from './MessageText.tsx'
import { isPending } from './pending.ts'
import {
  clusterPins,
  limitAvatars,
  PIN_HEIGHT,
  type PinCluster,
  pinWidth,
  sortPinsByProximity,
  threadAuthors,
  zoomForCluster,
} from './pins.ts'
import { commentsOf, createLayerPositionReader } from './service.ts'
import { displayNameOf, FloatingCard, ThreadCard } from './ThreadCard.tsx'
import { PinMenu } from './thread-menu.tsx'
import './comments.css'

/** How far the pointer may move between press and release to count as a click, in px. */
const MAX_CLICK_MOVE = 4

/** The comment pins over the canvas, the open thread and the comment that is being written. */
export function CommentPins() {
  const ed = useEditor()
  const isHidden = useUi((ui) => ui.commentsHidden === true)
  return commentsOf(ed) && !isHidden ? <Pins /> : null
}

function Pins() {
  const ed = useEditor()
  const { store } = ed
  const layer = useRef<HTMLDivElement>(null)
  const { data, open, draft, showResolved } = useCommentsView()
  const zoom = useTopic(store, 'camera', ({ camera }) => camera.zoom)
  // While a single social media post is shown, hide the pins of all other posts.
  const alone = useFocusedPostId()
  // The open thread passes before any other test, so its pin and card stay visible even when it is
  // resolved or belongs to a post that isn't shown.
  const threads = useMemo(
    () =>
      (data?.threads ?? []).filter(
        ({ id, resolvedAt, anchor }) =>
          id === open || ((showResolved || resolvedAt === null) && (!alone || anchor.nodeId === alone)),
      ),
    [data, showResolved, open, alone],
  )
  const pins = usePins(threads)
  // Zoom is a dependency because grouping depends on distances on screen. The open thread's id is
  // passed too, so opening or closing a thread also regroups the pins.
  const clusters = useMemo(() => sortPinsByProximity(clusterPins(pins, zoom, open)), [pins, zoom, open])
  // Panning only moves the element that contains all pins, because rendering them for each frame would be slow.
  useLayoutEffect(() => {
    const follow = () => {
      const { x, y } = store.camera
      if (layer.current) layer.current.style.translate = `${x}px ${y}px`
    }
    // The first call places the layer before the browser paints; without it the pins would sit
    // unshifted until the next camera change.
    follow()
    return store.subscribe('camera', follow)
  }, [store])
  // Searched in `pins` and not in `clusters`, because the card needs the page position, which it
  // scales by the zoom itself.
  const openPin = pins.find(({ thread }) => thread.id === open)
  return (
    <>
      <div ref={layer} className="comment-pins">
        {clusters.map((cluster) =>
          cluster.threads.length === 1 ? (
            <ThreadPin
              key={cluster.threads[0]!.id}
              cluster={cluster}
              isOpen={cluster.threads[0]!.id === open}
            />
          ) : (
            <ClusterPin key={cluster.threads[0]!.id} cluster={cluster} zoom={zoom} />
          ),
        )}
        {draft && <DraftPin />}
      </div>
      {openPin && data && <OpenThreadCard key={openPin.thread.id} pin={openPin} />}
      {draft && <DraftCard />}
    </>
  )
}

/**
 * Counts threads, not messages: a single thread with five replies is still "1 comment".
 */
const commentCountLabel = ({ threads }: PinCluster) => tp(threads.length, '{n} comment', '{n} comments')

function PinAvatars({ cluster }: { cluster: PinCluster }) {
  const { shown, more } = limitAvatars(threadAuthors(cluster.threads))
  return (
    <>
      {shown.map(({ user }) => (
        <Avatar key={user.id} name={displayNameOf(user)} src={user.picture} size={24} />
      ))}
      {more > 0 && <b>+{more}</b>}
    </>
  )
}

/**
 * Sends a copy, because an event that is still being dispatched can't be dispatched again. The
 * native event serves as the init object, so its deltas, pointer position and modifier keys carry
 * over.
 */
const forwardWheelToCanvas = (ed: ReturnType<typeof useEditor>, event: React.WheelEvent) => {
  const { canvas } = ed
  canvas?.dispatchEvent(new WheelEvent('wheel', event.nativeEvent))
}

function ClusterPin({ cluster, zoom }: { cluster: PinCluster; zoom: number }) {
  const ed = useEditor()
  const { x, y, points, threads } = cluster
  const comeCloser = () => {
    // The largest distance from the cluster's centre to one of its points, divided by the zoom to
    // get page units. With a zoom of 2, a point 30 px across and 40 px down is 50 px away, which
    // gives a spread of 25.
    const spread = Math.max(...points.map((point) => Math.hypot(point.x - x, point.y - y))) / zoom
    const view = document.querySelector('[data-canvas-view]') ?? ed.canvas
    // The 1000 by 700 size is used only when neither the view element nor the canvas exists.
    const { width = 1000, height = 700 } = view?.getBoundingClientRect() ?? {}
    ed.engine.centerOn(x / zoom, y / zoom, zoomForCluster(spread, zoom, { width, height }))
  }
  return (
    <button
      type="button"
      className={cx('comment-pin', threads.some(({ unread }) => unread) && 'is-unread')}
      aria-label={commentCountLabel(cluster)}
      style={{ left: x, top: y - PIN_HEIGHT, width: pinWidth(threadAuthors(threads).length) }}
      onPointerDown={(event) => event.stopPropagation()}
      onWheel={(event) => forwardWheelToCanvas(ed, event)}
      onKeyDown={(event) => event.key === 'Escape' && ed.focusCanvas()}
      onClick={comeCloser}
      onContextMenu={(event) => event.preventDefault()}
    >
      <PinAvatars cluster={cluster} />
      {threads.length > 1 && <em>{threads.length}</em>}
    </button>
  )
}

function ThreadPin({ cluster, isOpen }: { cluster: PinCluster; isOpen: boolean }) {
  const t = useT()
  const ed = useEditor()
  const comments = useCommentsController()
  const { people } = useCommentsView()
  // The cast relies on `Pins`, which renders this component only for clusters of exactly one
  // thread.
  const [thread] = cluster.threads as [PinCluster['threads'][number]]
  // Offset in px from the press position while dragging. Null means that the press still counts as
  // a click.
  const [moved, setMoved] = useState<{ x: number; y: number } | null>(null)
  // Where the primary button went down, or null when no press is active. It is a ref because
  // changing it needs no render.
  const pressed = useRef<{ x: number; y: number } | null>(null)
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null)
  const [first] = thread.comments
  // After a drag, the pin stays at its new position until the store returns the updated thread.
  useEffect(() => setMoved(null), [thread])
  // Has to come after the hooks above, since React needs the same hooks to run in each render.
  if (!first) return null
  const distance = (event: PressEvent) => {
    const { x, y } = pressed.current ?? { x: event.clientX, y: event.clientY }
    return { x: event.clientX - x, y: event.clientY - y }
  }
  // Ends a press as either a click or a drag. The offset is measured before `pressed` is cleared,
  // because `distance` would return zero afterwards. A click toggles the thread: null closes it
  // when it is already open.
  const release = (event: PressEvent) => {
    if (!pressed.current) return
    const by = distance(event)
    pressed.current = null
    if (!moved) return comments.openThread(isOpen ? null : thread.id)
    // The camera is read at release, because panning doesn't render this component again. Adding
    // it turns layer pixels into pixels from the canvas corner: a pin at 200 dragged by 30 with
    // the camera at -50 is sent as 180.
    const { camera } = ed.store
    void comments
      .move(thread.id, cluster.x + by.x + camera.x, cluster.y + by.y + camera.y)
      // If the comment can't be moved, its pin returns to the old position.
      .then(() => setMoved(null))
  }
  const pin = (
    <button
      type="button"
      className={cx('comment-pin', thread.unread && 'is-unread')}
      data-open={isOpen ? '' : undefined}
      data-resolved={thread.resolvedAt !== null ? '' : undefined}
      aria-label={`${commentCountLabel(cluster)}: ${displayNameOf(first.user)}`}
      aria-expanded={isOpen}
      style={{ left: cluster.x + (moved?.x ?? 0), top: cluster.y - PIN_HEIGHT + (moved?.y ?? 0) }}
      onPointerDown={(event) => {
        // Runs before the button check, so that presses of other buttons are also kept from the
        // elements around the pin.
        event.stopPropagation()
        if (event.button !== 0) return
        // Capturing the pointer keeps move and release events coming to this pin when the pointer
        // leaves it during a fast drag.
        event.currentTarget.setPointerCapture(event.pointerId)
        pressed.current = { x: event.clientX, y: event.clientY }
      }}
      onPointerMove={(event) => {
        if (!pressed.current) return
        const by = distance(event)
        // An offset of (3, 2) is about 3.6 px and stays a click, while (3, 3) is about 4.2 px and
        // starts a drag. Once started, a drag stays a drag even if the pointer returns to its
        // start.
        if (moved || Math.hypot(by.x, by.y) > MAX_CLICK_MOVE) setMoved(by)
      }}
      onPointerUp={release}
      onPointerCancel={() => {
        // A cancelled press neither opens nor moves the thread, and the pin goes back to its
        // place.
        pressed.current = null
        setMoved(null)
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        // A comment that isn't sent yet has no menu.
        if (!isPending(thread)) setMenu({ x: event.clientX, y: event.clientY })
      }}
      onWheel={(event) => forwardWheelToCanvas(ed, event)}
      onKeyDown={(event) => {
        if (event.key === 'Escape') return ed.focusCanvas()
        if (event.key !== 'Enter' && event.key !== ' ') return
        // The pin opens on pointer release and has no click handler, so Enter and Space must be
        // handled here for the keyboard to work.
        event.preventDefault()
        event.stopPropagation()
        comments.openThread(isOpen ? null : thread.id)
      }}
    >
      <Avatar name={displayNameOf(first.user)} src={first.user.picture} size={24} />
      <span className="comment-peek">
        <b>{displayNameOf(first.user)}</b>
        <span>
          <MessageText comment={first} people={people} />
        </span>
        {thread.comments.length > 1 && (
          <small>{tp(thread.comments.length - 1, '{n} reply', '{n} replies')}</small>
        )}
        {!first.message && first.attachments && <small>{t('Attachment')}</small>}
      </span>
    </button>
  )
  // The menu is a sibling of the button, so events inside it don't bubble through the pin's press
  // and key handlers.
  return (
    <>
      {pin}
      <PinMenu thread={thread} at={menu} onClose={() => setMenu(null)} />
    </>
  )
}

/** Returns the position in the window of a point on the page, and follows panning and zooming. */
function usePositionInWindow(pageX: number, pageY: number) {
  // Reads the whole camera, unlike the pins, so a card using this hook renders again while
  // panning. With the canvas at 200, `camera.x` at 50 and a zoom of 2, page position 100 gives 200
  // + 50 + 200 = 450.
  const ed = useEditor()
  const camera = useCamera(ed.store)
  const { left = 0, top = 0 } = ed.canvas?.getBoundingClientRect() ?? {}
  return { left: left + camera.x + pageX * camera.zoom, top: top + camera.y + pageY * camera.zoom }
}

function OpenThreadCard({ pin }: { pin: ReturnType<typeof usePins>[number] }) {
  const { data } = useCommentsView()
  // The point is the pin's bottom left corner, so subtracting `PIN_HEIGHT` aligns the card with
  // the pin's top, and adding it plus 8 puts the card to the right.
  const { left, top } = usePositionInWindow(pin.x, pin.y)
  return (
    data && <ThreadCard thread={pin.thread} data={data} left={left + PIN_HEIGHT + 8} top={top - PIN_HEIGHT} />
  )
}

function useDraftPosition() {
  const ed = useEditor()
  const { draft } = useCommentsView()
  // The zero position only satisfies the callers' types, as both are mounted only while there is a
  // draft.
  return draft ? pinPositionOf(draft.anchor, createLayerPositionReader(ed)) : { x: 0, y: 0, page: '' }
}

function DraftPin() {
  const zoom = useTopic(useEditor().store, 'camera', ({ camera }) => camera.zoom)
  const { x, y } = useDraftPosition()
  // Scaled by the zoom but without the camera offset, because this pin is inside the layer that
  // already moves with the camera.
  return <span className="comment-pin" data-draft style={{ left: x * zoom, top: y * zoom - PIN_HEIGHT }} />
}

function DraftCard() {
  const t = useT()
  const ed = useEditor()
  const comments = useCommentsController()
  const { draft, people, data } = useCommentsView()
  const { x, y } = useDraftPosition()
  const { left, top } = usePositionInWindow(x, y)
  const close = () => {
    comments.closeDraft()
    ed.focusCanvas()
  }
  // The field's key is the draft's written message, so React builds a new field when that text
  // changes. Files are accepted unless the data is marked as shared, which includes the time
  // before data is available.
  return (
    <FloatingCard
      left={left + PIN_HEIGHT + 8}
      top={top - PIN_HEIGHT}
      width={300}
      label={t('New comment')}
      onClose={close}
    >
      <CommentField
        key={draft?.written?.message ?? ''}
        label={t('Add a comment')}
        people={people}
        written={draft?.written}
        takesFiles={!data?.shared}
        autoFocus
        place={draft?.anchor}
        onChange={comments.setDraftText}
        onSubmit={(written) => comments.post(written)}
        onCancel={close}
      />
    </FloatingCard>
  )
}
