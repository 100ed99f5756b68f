/*
 * Lays out the timeline panel, converts between time and pixels, and handles its pointer,
 * keyboard, wheel and drop input. `Timeline` turns the model into a flat list of rows, draws those
 * near the visible part, and hands them a memoised `TimelineContext` with the scale, the selection
 * and the snapping function. Zoom, scroll position, collapsed layers and the selected track are
 * local state, while changes to the design go out through `act`. During a drag of the end handle,
 * a temporary duration replaces the model's, so that the panel follows the pointer. The playhead
 * has its own subscription, so playback doesn't redraw the rows.
 */
import {
  type DragEvent,
  type KeyboardEvent,
  memo,
  type PointerEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { maxOf } from '../../../../../shared/min-max.ts'
import { animationTimeRange } from '../../../../../shared/motion/timeline-model.ts'
import { MAX_DURATION_US } from '../../../../../shared/motion/timeline-records.ts'
import { cx, ScrollArea, Slider, useT } from '../../../../design/index.ts'
import { isAudioFile } from '../../../timeline/audio/import-sounds.ts'
import { createTimelineRows, type TimelineRow } from '../../../timeline/timeline-rows.ts'
import { frameDurationUs, rulerTicks, snapTime, snapToFrame } from '../../../timeline/timeline-times.ts'
import { CommentMarkers } from './CommentMarkers.tsx'
import { trackDrag } from './follow-drag.ts'
import { AudioLane, ClipLane, LayerLane, TrackLane } from './Lanes.tsx'
import { AnimationRowHeader, AudioRowHeader, LayerRowHeader, TrackRowHeader } from './RowNames.tsx'
import { TimelineHeader } from './TimelineHeader.tsx'
import './timeline.css'
import type { TimelineActions, TimelineContext, TimelineView, TimeScale } from './types.ts'

/**
 * The pointer calculations below subtract this width, so it has to match the width at which the
 * names column is drawn.
 */
const NAMES_WIDTH_PX = 296
const HEADER_HEIGHT_PX = 48
/**
 * Rows are placed by multiplying their index by this height, and the visible rows are found by
 * dividing by it. So every row must have the same height.
 */
const ROW_HEIGHT_PX = 24
/** Height of the line at the top of the panel, in px. */
const BORDER_PX = 1
/** Space before time 0, in px, so that a keyframe at the start isn't cut off. */
const START_PADDING_PX = 16
/** How far the rows extend beyond the end of the timeline, as a fraction of its duration. */
const SHARE_AFTER_END = 0.08
/**
 * How close to a target a dragged time must come to snap to it, in px. It is converted to time
 * with the current scale, so zooming in makes snapping finer.
 */
const SNAP_PX = 6
const MAX_ZOOM = 40
/**
 * Extra rows drawn above and below the visible ones, so that short scrolls don't reveal empty
 * space.
 */
const OVERSCAN_ROWS = 4
/**
 * If the user drags the end of the timeline to within this distance of the panel's right edge, in px, the duration
 * keeps growing without further movement.
 */
const EDGE_ZONE_PX = 12
/** While the pointer stays within `EDGE_ZONE_PX` of the edge, the duration doubles in this time, in ms. */
const DOUBLING_MS = 700

/**
 * `height` is the height of the panel in px. It determines how many rows are drawn, whereas the
 * width is measured.
 */
interface Props {
  view: TimelineView
  act: TimelineActions
  height: number
  className?: string
}

/**
 * The order of the checks matters, because rows of animations and tracks also carry their layer.
 * Checked the other way round, they would get the same key as the layer's own row. Audio rows have
 * `clips` rather than `clip`, so they use the id of their track.
 */
const rowKey = (row: TimelineRow) =>
  'clip' in row ? row.clip.id : 'track' in row ? row.track.id : row.layer.node

/** The timeline of one design. It shows the keyframes, animations and audio clips of each layer over time. */
export function Timeline({ view, act, height, className }: Props) {
  const t = useT()
  const { model, readOnly, timeUs } = view
  const rate = model.snappingFps
  const scroller = useRef<HTMLDivElement | null>(null)
  // Memoised so that the callback stays the same between renders and the viewport isn't released
  // and attached again each time.
  const hold = useCallback((element: HTMLDivElement | null) => {
    scroller.current = element
  }, [])
  // Scrolling is prevented because the browser would otherwise move the focused element into view
  // at the start of a drag.
  const focus = () => scroller.current?.parentElement?.focus({ preventScroll: true })
  // The starting value is used until the observer below reports the real width.
  const [width, setWidth] = useState(800)
  // The scroll offset, rounded down to a whole row: 100 px is stored as 96. Scrolling within a row
  // sets the same value again, so React has nothing new to draw.
  const [top, setTop] = useState(0)
  /** The zoom factor. At 1, the whole timeline fits into the panel. */
  const [zoom, setZoom] = useState(1)
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set())
  const [selectedTrack, setSelectedTrack] = useState<string | null>(null)
  /**
   * Set while the user drags the end of the timeline: the new duration, and the duration that fits into the panel at
   * zoom 1.
   */
  const [dragged, setDragged] = useState<{ endUs: number; wholeUs: number } | null>(null)
  const [marquee, setMarquee] = useState<DOMRect | null>(null)
  // Drawing uses this duration, which follows the drag of the end handle. The End and arrow keys
  // use the model's duration instead.
  const durationUs = dragged?.endUs ?? model.durationUs

  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    const observer = new ResizeObserver(() => setWidth(element.clientWidth))
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  // The width available for the timeline at zoom 1. The minimum keeps the scale positive when the
  // panel is narrower than the names column.
  const room = Math.max(80, width - NAMES_WIDTH_PX - START_PADDING_PX)
  // Pixels per microsecond. At a width of 800, `room` is 800 - 296 - 16 = 488 px. With 10 s at
  // zoom 1 the scale is 488 / 10,800,000, so the end lies about 452 px after time 0 and some 36 px
  // remain behind it.
  const scaleFor = (wholeUs: number) => (zoom * room) / (wholeUs * (1 + SHARE_AFTER_END))
  const pxPerUs = scaleFor(dragged?.wholeUs ?? model.durationUs)
  const scale = useMemo<TimeScale>(
    () => ({
      pxPerUs,
      // `x` and `time` are inverses of each other and both include the padding before time 0.
      // Their pixels count from the left edge of the lanes, not from that of the panel.
      x: (time) => START_PADDING_PX + time * pxPerUs,
      time: (x) => (x - START_PADDING_PX) / pxPerUs,
    }),
    [pxPerUs],
  )
  // there can be keyframes after the end of the timeline, and the user must be able to scroll to them
  const lastUs = useMemo(
    () => Math.max(0, maxOf(model.layers.map((layer) => animationTimeRange(layer)?.endUs ?? 0))),
    [model],
  )
  // The lanes fill the panel at least, grow with the zoom, and reach 40 px past the end or the
  // last keyframe, whichever is later.
  const lanes = Math.max(
    width - NAMES_WIDTH_PX,
    START_PADDING_PX + zoom * room,
    scale.x(Math.max(durationUs, lastUs)) + 40,
  )

  // memoised, so that scrolling doesn't draw the rows again
  const at = useMemo<TimelineContext>(
    () => ({
      view,
      act,
      scale,
      durationUs,
      selectedTrack,
      setSelectedTrack,
      collapsed,
      toggleLayer: ({ node }) =>
        setCollapsed((now) => {
          // A new set is needed, because React and the memos here compare by identity and wouldn't
          // notice a change to the old one.
          const next = new Set(now)
          // `delete` returns whether the layer was in the set, so this one line both expands and
          // collapses.
          if (!next.delete(node)) next.add(node)
          return next
        }),
      // `targets` is a function so that the list is built only when snapping to nearby times is
      // wanted. The distance of 6 px becomes a time: in a scale of 488 px for 10.8 s, it is about
      // 133 ms.
      snap: (time, near, targets) =>
        near ? snapTime(time, rate, targets(), SNAP_PX / scale.pxPerUs) : snapToFrame(time, rate),
    }),
    [view, act, scale, durationUs, selectedTrack, collapsed, rate],
  )

  const rows = useMemo(() => createTimelineRows(model, collapsed), [model, collapsed])
  // Only rows near the visible part are drawn. With `top` at 240 and a height of 300, `first` is
  // 10 - 4 = 6 and 13 + 8 = 21 rows follow, which are rows 6 to 26. Near the top, `first` stays at
  // 0.
  const first = Math.max(0, Math.floor(top / ROW_HEIGHT_PX) - OVERSCAN_ROWS)
  const shown = rows.slice(first, first + Math.ceil(height / ROW_HEIGHT_PX) + 2 * OVERSCAN_ROWS)

  // the row of the selected audio clip or layer, which is scrolled into view
  const chosen = rows.findIndex((row) =>
    row.kind === 'audio'
      ? row.clips.some(({ id }) => id === view.selectedAudio)
      : !view.selectedAudio && row.kind === 'layer' && view.selectedNodes.has(row.layer.node),
  )
  // Runs when the index of the chosen row changes, not on each scroll, so the user can scroll away
  // from the selection without being pulled back.
  useEffect(() => {
    const element = scroller.current
    if (!element || chosen < 0) return
    // `room` is the largest distance from the top at which the row is still fully visible. For row
    // 20 in a viewport of 300 px, `start` is 480 and `room` is 228. Unscrolled, the row is too far
    // down, and the panel scrolls to 480 - 57 = 423.
    const [start, room] = [chosen * ROW_HEIGHT_PX, element.clientHeight - HEADER_HEIGHT_PX - ROW_HEIGHT_PX]
    // leave most of the space below the row, because it's followed by the layer's tracks
    if (start < element.scrollTop || start > element.scrollTop + room) element.scrollTop = start - room / 4
  }, [chosen])

  /** Returns the time at the pointer's position, in microseconds. */
  const timeAt = ({ clientX }: { clientX: number }) => {
    const element = scroller.current!
    // The names column stays in place while the lanes scroll under it, so its width is subtracted
    // and the scroll offset added. The result is neither snapped nor limited; callers do that.
    return scale.time(clientX - element.getBoundingClientRect().left - NAMES_WIDTH_PX + element.scrollLeft)
  }
  const dragPlayhead = (event: PointerEvent) => {
    if (event.button !== 0) return
    event.preventDefault()
    focus()
    // Limited after snapping, so that the playhead can reach the exact end even if that isn't on
    // the grid.
    const seek = (moved: { clientX: number }) =>
      act.seek(Math.min(durationUs, Math.max(0, snapToFrame(timeAt(moved), rate))))
    // Seeks right away, so that a click without movement also places the playhead.
    seek(event)
    trackDrag(event, { threshold: 0, move: seek })
  }
  const dragDuration = (event: PointerEvent) => {
    if (event.button !== 0 || readOnly) return
    event.preventDefault()
    // The end handle lies inside the ruler, which would otherwise start to drag the playhead too.
    event.stopPropagation()
    const element = scroller.current!
    const { left, right } = element.getBoundingClientRect()
    // the duration that fits into the panel; it only grows when the pointer reaches the panel's edge, so the scale
    // stays the same until then
    let wholeUs = model.durationUs
    // Kept up to date by the drag, because the growth at the edge continues between pointer events
    // and needs the last position.
    let { clientX } = event
    // Uses `scaleFor(wholeUs)` instead of `scale`, because this closure keeps the scale of the
    // render in which the drag began, while `wholeUs` can grow during it. The result is at least
    // one frame long and at most `MAX_DURATION_US`.
    const endUs = () => {
      const time =
        (clientX - left - NAMES_WIDTH_PX + element.scrollLeft - START_PADDING_PX) / scaleFor(wholeUs)
      return Math.min(MAX_DURATION_US, Math.max(frameDurationUs(rate), snapToFrame(time, rate)))
    }
    // Updates the local preview and the timeline together. The second argument of `setTimeline` is
    // false during the drag and true once, on release.
    const show = () => {
      setDragged({ endUs: endUs(), wholeUs })
      act.setTimeline({ durationUs: endUs() }, false)
    }
    // The pending animation frame, or 0 if there is none.
    let frame = 0
    let last = 0
    // Repeats in each animation frame while the pointer is held at the edge.
    const growWhileHeld = (now: number) => {
      frame = 0
      // Growth also needs the pointer to be right of where it was pressed. Otherwise a handle that
      // already lies in the edge zone would run away at the first small movement.
      if (clientX < right - EDGE_ZONE_PX || clientX <= event.clientX || !element.isConnected) return
      // Based on elapsed time, so the speed doesn't depend on the refresh rate: after 350 ms, 10 s
      // have become about 14.1 s. The difference is kept from going negative, because a frame's
      // timestamp can be earlier than the `performance.now()` taken in the same frame.
      wholeUs = Math.min(MAX_DURATION_US, wholeUs * 2 ** (Math.max(0, now - last) / DOUBLING_MS))
      last = now
      show()
      frame = requestAnimationFrame(growWhileHeld)
    }
    const stop = () => {
      // Cancelled first, since a frame that still ran would set the preview again after it was
      // cleared.
      cancelAnimationFrame(frame)
      setDragged(null)
    }
    trackDrag(event, {
      threshold: 0,
      move: (moved) => {
        clientX = moved.clientX
        show()
        // The loop is already running, and a second one would make the duration grow too fast.
        if (frame) return
        last = performance.now()
        frame = requestAnimationFrame(growWhileHeld)
      },
      end: (moved) => {
        clientX = moved.clientX
        stop()
        // `endUs` still works after `stop`, because it reads the variables of this closure and not
        // the cleared state.
        act.setTimeline({ durationUs: endUs() }, true)
      },
      cancel() {
        stop()
        act.cancel()
      },
    })
  }

  const startMarquee = (event: PointerEvent) => {
    // Only empty space starts a marquee. A press on a keyframe or clip has another element as its
    // target and is left to that element.
    if (event.button !== 0 || !(event.target as Element).matches('.timeline-lane, .timeline-rest')) return
    event.preventDefault()
    focus()
    // With Shift, the marquee adds to the selection from before the drag. Without it, the
    // selection is emptied at once, so a plain click on empty space deselects the keyframes.
    const base = event.shiftKey ? [...view.selectedKeyframes] : []
    if (!event.shiftKey) act.selectKeyframes([])
    setSelectedTrack(null)
    if (readOnly) return
    const { clientX, clientY } = event
    trackDrag(event, {
      move(moved, dx, dy) {
        // The pointer can move in any direction, so the corner is the smaller of both positions:
        // from (500, 300) to (420, 340), the box starts at (420, 300) and measures 80 × 40.
        const box = new DOMRect(
          Math.min(clientX, moved.clientX),
          Math.min(clientY, moved.clientY),
          Math.abs(dx),
          Math.abs(dy),
        )
        setMarquee(box)
        // Starts again from `base` with each movement, so keyframes that the box no longer touches
        // are released.
        const caught = new Set(base)
        // Compares positions on the screen, which the pointer's coordinates also are. Keyframes
        // are found in the DOM, so those in rows that aren't drawn don't take part. Touching an
        // edge counts.
        for (const key of scroller.current!.querySelectorAll<HTMLElement>('[data-keyframe]')) {
          const own = key.getBoundingClientRect()
          if (
            own.left <= box.right &&
            own.right >= box.left &&
            own.top <= box.bottom &&
            own.bottom >= box.top
          )
            caught.add(key.dataset.keyframe!)
        }
        act.selectKeyframes([...caught])
      },
      end: () => setMarquee(null),
    })
  }

  // Returns whether there was a track to delete. If the stored id no longer belongs to a track in
  // the model, the result is false and the key is left to the editor.
  const deleteSelectedTrack = () => {
    const [track] = model.layers.flatMap((layer) =>
      layer.tracks.filter(({ id }) => id === selectedTrack).map((each) => ({ layer, track: each })),
    )
    setSelectedTrack(null)
    if (track) act.deleteTrack(track.layer.node, track.track)
    return track !== undefined
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Text fields need these keys for editing.
    if ((event.target as Element).closest('input')) return
    // One frame, or ten with Shift. The value is used for the arrow keys only.
    const step = (event.key === 'ArrowLeft' ? -1 : 1) * (event.shiftKey ? 10 : 1) * frameDurationUs(rate)
    if (event.ctrlKey || event.metaKey) return
    switch (event.key) {
      case ' ':
        act.togglePlay()
        break
      case 'Home':
        act.seek(0)
        break
      case 'End':
        act.seek(model.durationUs)
        break
      case 'ArrowLeft':
      case 'ArrowRight':
        // Reads the playhead directly, because it can be ahead of the `view` of the last render.
        // Limited after snapping, as in `dragPlayhead`.
        act.seek(
          Math.min(model.durationUs, Math.max(0, snapToFrame(view.playhead.get().timeUs + step, rate))),
        )
        break
      case 'Delete':
      case 'Backspace':
        // without a selected track, the editor handles the key and deletes other selected items
        if (readOnly || !deleteSelectedTrack()) return
        break
      default:
        return
    }
    event.preventDefault()
    event.stopPropagation()
  }

  const onDrop = (event: DragEvent) => {
    // Files other than audio are ignored. If none remain, the event isn't handled here and passes
    // on to the elements around the panel.
    const files = [...event.dataTransfer.files].filter(isAudioFile)
    if (!files.length || readOnly) return
    event.preventDefault()
    event.stopPropagation()
    const { left } = scroller.current!.getBoundingClientRect()
    // Over the names column, the pointer doesn't stand for a time, so the sound goes to the
    // current time instead.
    const overLanes = event.clientX >= left + NAMES_WIDTH_PX
    act.dropAudio(files, overLanes ? Math.max(0, snapToFrame(timeAt(event), rate)) : timeUs)
  }

  // Sets the zoom factor. The time at `clientX` keeps its position on the screen. Without `clientX`, the time in the
  // middle of the panel does.
  const zoomAt = useCallback(
    (next: number, clientX?: number) => {
      const element = scroller.current
      const held = Math.min(MAX_ZOOM, Math.max(1, next))
      if (!element || held === zoom) return
      const x =
        (clientX ?? element.getBoundingClientRect().left + width / 2) - element.getBoundingClientRect().left
      // Has to be read before the zoom changes, because it depends on the current scale and scroll
      // offset.
      const time = scale.time(x - NAMES_WIDTH_PX + element.scrollLeft)
      setZoom(held)
      // Waits for the next frame, when the content should have its new width; before that, the
      // browser would limit the offset to the old one. The scale is proportional to the zoom,
      // hence `held / zoom`. From zoom 1 to 2 with `x` at 540 and no scrolling, the time lies 228
      // px after the start, then 456, and the offset becomes 16 + 456 - 540 + 296 = 228.
      requestAnimationFrame(() => {
        element.scrollLeft = START_PADDING_PX + time * pxPerUs * (held / zoom) - x + NAMES_WIDTH_PX
      })
    },
    [zoom, scale, pxPerUs, width],
  )
  useEffect(() => {
    const element = scroller.current
    if (!element) return
    /** the wheel zooms while Ctrl or Command is pressed */
    const onWheel = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      event.stopPropagation()
      // The exponential makes equal turns of the wheel change the zoom by equal factors, and
      // opposite turns cancel out. A `deltaY` of -100 multiplies the zoom by about 1.65.
      zoomAt(zoom * Math.exp(-event.deltaY / 200), event.clientX)
    }
    // Added by hand and not as passive, because `preventDefault` has no effect in a passive
    // listener and the browser would zoom the page.
    element.addEventListener('wheel', onWheel, { passive: false })
    return () => element.removeEventListener('wheel', onWheel)
  }, [zoomAt, zoom])

  // Ticks continue past the end of the timeline to the right edge of the lanes.
  const ticks = useMemo(
    () => rulerTicks(Math.max(durationUs, scale.time(lanes)), pxPerUs, view.unit, rate),
    [durationUs, scale, lanes, pxPerUs, view.unit, rate],
  )
  // The zoom slider is logarithmic: 0 stands for zoom 1, 100 for `MAX_ZOOM`, and the middle for
  // the square root of 40, about 6.3. The rows' container has the height of all rows, including
  // those not drawn, so that the scroll bar is right.
  return (
    <div
      className={cx('timeline', className)}
      data-auto={view.autoKeyframe ? '' : undefined}
      onDragOver={(event) =>
        event.dataTransfer.types.includes('Files') && !readOnly && event.preventDefault()
      }
      onDrop={onDrop}
    >
      <div className="timeline-zoom">
        <Slider
          label={t('Zoom')}
          min={0}
          max={100}
          value={Math.round((Math.log(zoom) / Math.log(MAX_ZOOM)) * 100)}
          onChange={(value) => zoomAt(MAX_ZOOM ** (value / 100))}
        />
      </div>
      <ScrollArea
        axis="both"
        viewportRef={hold}
        className="timeline-scroll"
        role="tree"
        aria-label={t('Timeline')}
        tabIndex={0}
        onKeyDown={onKeyDown}
        onScroll={(event) =>
          setTop(Math.floor(event.currentTarget.scrollTop / ROW_HEIGHT_PX) * ROW_HEIGHT_PX)
        }
      >
        <div className="timeline-content" style={{ width: NAMES_WIDTH_PX + lanes }}>
          <div className="timeline-head">
            <TimelineHeader at={at} />
            <div className="timeline-ruler" onPointerDown={dragPlayhead}>
              {ticks.map(({ timeUs: time, x, label }) => (
                <span
                  key={time}
                  data-major={label === null ? undefined : ''}
                  style={{ insetInlineStart: x + START_PADDING_PX }}
                >
                  {label}
                </span>
              ))}
              <CommentMarkers at={at} />
              <i
                className="timeline-end-handle"
                style={{ insetInlineStart: scale.x(durationUs) }}
                title={t('Duration')}
                data-disabled={readOnly ? '' : undefined}
                onPointerDown={dragDuration}
              />
              <Playhead view={view} scale={scale} className="timeline-playhead-handle" />
            </div>
          </div>
          <div
            className="timeline-rows"
            style={{ height: Math.max(rows.length * ROW_HEIGHT_PX, height - HEADER_HEIGHT_PX - BORDER_PX) }}
            onPointerDown={startMarquee}
          >
            {shown.map((row, i) => (
              <RowView key={rowKey(row)} row={row} top={(first + i) * ROW_HEIGHT_PX} at={at} />
            ))}
            <div className="timeline-rest" style={{ top: rows.length * ROW_HEIGHT_PX }}>
              <div className="timeline-rest-names" />
              {rows.length === 0 && (
                <p>{t('Nothing moves here yet. Select a layer and add a keyframe or an animation.')}</p>
              )}
            </div>
          </div>
          <div className="timeline-times" style={{ insetInlineStart: NAMES_WIDTH_PX }}>
            <div className="timeline-behind" style={{ insetInlineStart: scale.x(durationUs) }} />
            <div className="timeline-end" style={{ insetInlineStart: scale.x(durationUs) }} />
            <Playhead view={view} scale={scale} className="timeline-playhead" />
          </div>
        </div>
      </ScrollArea>
      {marquee && (
        <div
          className="timeline-marquee"
          style={{ left: marquee.x, top: marquee.y, width: marquee.width, height: marquee.height }}
        />
      )}
    </div>
  )
}

/**
 * Also true for the animations and tracks below a selected layer, so the whole group is lit. Audio
 * rows have no layer.
 */
const isLayerSelected = (row: TimelineRow, { selectedNodes }: TimelineView) =>
  row.kind !== 'audio' && selectedNodes.has(row.layer.node)

/**
 * Memoised on `row`, `top` and `at`. While these keep their identity, scrolling draws just the
 * rows that newly come into range, so nothing created anew in each render should be passed in.
 */
const RowView = memo(function RowView({
  row,
  top,
  at,
}: {
  row: TimelineRow
  top: number
  at: TimelineContext
}) {
  const isSelected = row.kind === 'track' && row.track.id === at.selectedTrack
  return (
    <div className="timeline-row" style={{ top }}>
      <RowHeader row={row} at={at} />
      <div
        className="timeline-lane"
        data-kind={row.kind}
        data-lit={isLayerSelected(row, at.view) ? '' : undefined}
        data-selected={isSelected ? '' : undefined}
      >
        <Lane row={row} at={at} />
      </div>
    </div>
  )
})

/**
 * Audio is the remaining case and isn't checked for. A new kind of row needs its own branch here
 * and in `Lane`.
 */
function RowHeader({ row, at }: { row: TimelineRow; at: TimelineContext }) {
  if (row.kind === 'layer') return <LayerRowHeader layer={row.layer} at={at} />
  if (row.kind === 'clip') return <AnimationRowHeader layer={row.layer} clip={row.clip} at={at} />
  if (row.kind === 'track') return <TrackRowHeader layer={row.layer} track={row.track} at={at} />
  return <AudioRowHeader track={row.track} clips={row.clips} at={at} />
}

function Lane({ row, at }: { row: TimelineRow; at: TimelineContext }) {
  if (row.kind === 'layer') return <LayerLane layer={row.layer} at={at} />
  if (row.kind === 'clip') return <ClipLane clip={row.clip} at={at} />
  if (row.kind === 'track') return <TrackLane layer={row.layer} track={row.track} at={at} />
  return <AudioLane track={row.track} clips={row.clips} at={at} />
}

/**
 * A line at the current time. It's a separate component because it is drawn in each frame while the animation plays.
 */
function Playhead({ view, scale, className }: { view: TimelineView; scale: TimeScale; className: string }) {
  // Redraws this line alone when the playhead changes. `get` must return the same object until
  // then, as `useSyncExternalStore` requires.
  const { timeUs } = useSyncExternalStore(view.playhead.subscribe, view.playhead.get)
  return <div className={className} style={{ transform: `translateX(${scale.x(timeUs)}px)` }} />
}
