/*
 * Draws the rows of the timeline: bars for layers, instances, animations and audio, and diamonds
 * with easing segments for keyframes. Positions come from the scale in the shared `at` context,
 * which converts times in microseconds to pixels. A press selects the item, then `trackDrag`
 * reports the distance moved, which is divided by `pxPerUs` and snapped to other times. The result
 * goes to an action with `final` set to false while dragging and to true at the end. Nothing here
 * changes the document directly, and a cancelled drag is handed to `act.cancel`.
 */
import { type PointerEvent, useState } from 'react'
import { EASING_LABELS } from '../../../../../shared/motion/easing.ts'
import { findPreset } from '../../../../../shared/motion/presets.ts'
import {
  type AnimationClip,
  type AudioClip,
  type AudioTrack,
  animationTimeRange,
  type TimelineLayer,
} from '../../../../../shared/motion/timeline-model.ts'
import type { TimelineKeyframe, TimelineTrack } from '../../../../../shared/motion/timeline-records.ts'
import { ContextMenu, cx, useT } from '../../../../design/index.ts'
import { columnCount, waveformPath } from '../../../timeline/audio/waveform.ts'
import {
  type BarPart,
  dragAudioClip,
  dragClip,
  dragKeyframes,
  dragLayerBar,
} from '../../../timeline/drags.ts'
import { formatTime, frameDurationUs } from '../../../timeline/timeline-times.ts'
import { trackDrag } from './follow-drag.ts'
import type { TimelineContext } from './types.ts'

/**
 * Width of the diamond that represents a keyframe, in px. The bar between two keyframes fills the space between their
 * diamonds.
 */
const DIAMOND_WIDTH_PX = 10
/** The bar between two keyframes shows an icon for its easing if it is at least this wide, in px. */
const MIN_ICON_BAR_PX = 20

/**
 * Collects the times that a drag can snap to. Returning an empty array from `flatMap` drops a
 * keyframe, so the items being dragged can be left out and don't snap to themselves.
 */
const keyframeTimesOf = (
  layers: readonly TimelineLayer[],
  isExcluded: (id: string, layer: string) => boolean,
) =>
  layers.flatMap(({ node, tracks }) =>
    tracks.flatMap(({ keyframes }) =>
      keyframes.flatMap(({ id, timeUs }) => (isExcluded(id, node) ? [] : timeUs)),
    ),
  )

const excludeNone = () => false

/**
 * `ends` adds the handles for stretching. Without it, `onPress` only ever gets the part 'move'.
 */
interface TimelineBarProps {
  className: string
  x: number
  width: number
  label?: string
  title?: string
  selected?: boolean
  dim?: boolean
  ends?: boolean
  onPress?: (event: PointerEvent, part: BarPart) => void
  onMenu?: (at: { x: number; y: number }) => void
  children?: React.ReactNode
}

function TimelineBar({
  className,
  x,
  width,
  label,
  title,
  selected,
  dim,
  ends,
  onPress,
  onMenu,
  children,
}: TimelineBarProps) {
  // The end handles lie inside the bar, which has its own handler for 'move'. Stopping the event
  // keeps a press on a handle from starting a move as well.
  const press = (part: BarPart) => (event: PointerEvent) => {
    // Other buttons are ignored before the event is stopped, so their presses still bubble up.
    if (event.button !== 0) return
    event.stopPropagation()
    onPress?.(event, part)
  }
  return (
    <div
      className={cx('timeline-bar', className)}
      style={{ insetInlineStart: x, width }}
      title={title}
      data-selected={selected ? '' : undefined}
      data-dim={dim ? '' : undefined}
      onPointerDown={press('move')}
      onContextMenu={(event) => {
        // Without a menu of its own, the bar leaves the event alone.
        if (!onMenu) return
        event.preventDefault()
        onMenu({ x: event.clientX, y: event.clientY })
      }}
    >
      {children}
      {label && <span className="timeline-bar-label">{label}</span>}
      {ends && <i data-end="start" onPointerDown={press('start')} />}
      {ends && <i data-end="end" onPointerDown={press('end')} />}
    </div>
  )
}

/**
 * A layer's bar in the timeline, from its first to its last keyframe. Dragging it moves or stretches all of its
 * animations. If the layer is an instance that has a separate timeline, the bar can only be moved.
 */
export function LayerLane({ layer, at }: { layer: TimelineLayer; at: TimelineContext }) {
  const { scale, view, act, snap } = at
  const { instance, node } = layer
  const { readOnly, model, timeUs } = view
  // The layer's own keyframes are left out because they move along with the bar. The list is
  // passed as a function, so it is built only when `snap` calls it.
  const others = () => [timeUs, ...keyframeTimesOf(model.layers, (_, each) => each === node)]
  // A bar can't be stretched to less than this, which is one frame at the snapping frame rate.
  const minimum = frameDurationUs(model.snappingFps)
  if (instance) {
    const onPress = (event: PointerEvent) => {
      // Selecting comes before the check for read-only, so a layer can still be selected when it
      // can't be moved.
      act.selectLayer(node, false)
      if (readOnly) return
      const move = (final: boolean) => (moved: globalThis.PointerEvent, dx: number) => {
        // The offset is the one from the time of the press, so the distance isn't added up over
        // several moves. At 0.0001 px per µs, dragging by 50 px adds 500000 µs.
        const time = instance.offsetUs + dx / scale.pxPerUs
        act.moveInstance(node, Math.round(snap(time, moved.shiftKey, others)), final)
      }
      trackDrag(event, { move: move(false), end: move(true), cancel: act.cancel })
    }
    return (
      <TimelineBar
        className="timeline-instance"
        x={scale.x(instance.offsetUs)}
        width={Math.max(4, instance.durationUs * scale.pxPerUs)}
        title={layer.name}
        onPress={onPress}
      />
    )
  }
  // There is no range if the layer has nothing to show a bar for.
  const extent = animationTimeRange(layer)
  if (!extent) return null
  const length = extent.endUs - extent.startUs
  const onPress = (event: PointerEvent, part: BarPart) => {
    act.selectLayer(node, false)
    if (readOnly) return
    const move = (final: boolean) => (moved: globalThis.PointerEvent, dx: number) => {
      const near = (time: number) => snap(time, moved.shiftKey, others)
      const next = dragLayerBar(extent, part, dx / scale.pxPerUs, near, minimum)
      // A range from 1 s to 3 s whose end is dragged to 4 s gives (4 - 1) / (3 - 1) = 1.5. A range
      // without length gives 1, which avoids a division by zero.
      const factor = length ? (next.endUs - next.startUs) / length : 1
      // Scaling keeps the edge opposite to the dragged one in place, so dragging the end pivots on
      // the start and the other way round.
      const pivotUs = part === 'end' ? extent.startUs : extent.endUs
      act.retimeLayer(
        node,
        part === 'move'
          ? { deltaUs: Math.round(next.startUs - extent.startUs) }
          : { scale: { factor, pivotUs } },
        final,
      )
    }
    trackDrag(event, { move: move(false), end: move(true), cancel: act.cancel })
  }
  return (
    <TimelineBar
      className="timeline-extent"
      x={scale.x(extent.startUs)}
      width={Math.max(2, length * scale.pxPerUs)}
      selected={view.selectedNodes.has(node)}
      ends={!readOnly && length > 0}
      onPress={onPress}
    />
  )
}

/**
 * The name of a known preset wins over the name stored in the clip, which is the fallback.
 */
export const animationName = (clip: AnimationClip) => findPreset(clip.preset)?.name ?? clip.name

export function ClipLane({ clip, at }: { clip: AnimationClip; at: TimelineContext }) {
  const t = useT()
  const { scale, view, act, snap } = at
  const { readOnly, model, timeUs } = view
  const name = t(animationName(clip))
  const onPress = (event: PointerEvent, part: BarPart) => {
    if (readOnly) return
    act.selectClip(clip.id)
    const move = (final: boolean) => (moved: globalThis.PointerEvent, dx: number) => {
      // Unlike a layer's bar, a clip can snap to the keyframes of all layers, including its own.
      const near = (time: number) =>
        snap(time, moved.shiftKey, () => [timeUs, ...keyframeTimesOf(model.layers, excludeNone)])
      // `dragClip` gets the distance as a time, not a new position, and applies it to the clip as
      // it was at the press.
      act.editClip(
        clip.id,
        dragClip(clip, part, dx / scale.pxPerUs, near, frameDurationUs(model.snappingFps)),
        final,
      )
    }
    trackDrag(event, { move: move(false), end: move(true), cancel: act.cancel })
  }
  return (
    <TimelineBar
      className="timeline-clip"
      x={scale.x(clip.startUs)}
      width={Math.max(6, clip.durationUs * scale.pxPerUs)}
      label={name}
      title={name}
      selected={view.selectedClip === clip.id}
      dim={clip.disabled}
      ends={!readOnly}
      onPress={onPress}
    />
  )
}

export function AudioLane({
  track,
  clips,
  at,
}: {
  track: AudioTrack
  clips: AudioClip[]
  at: TimelineContext
}) {
  return clips.map((clip) => <AudioClipBar key={clip.id} track={track} clip={clip} at={at} />)
}

function AudioClipBar({ track, clip, at }: { track: AudioTrack; clip: AudioClip; at: TimelineContext }) {
  const t = useT()
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null)
  const { scale, view, act, snap } = at
  const { readOnly, model, timeUs } = view
  // Short clips stay at least 6 px wide so that they can still be seen and grabbed. The waveform
  // is computed for this drawn width.
  const width = Math.max(6, clip.durationUs * scale.pxPerUs)
  const columns = columnCount(width)
  // The waveform is left out as long as this returns nothing.
  const peaks = act.audioPeaks(clip.mediaHash)
  const onPress = (event: PointerEvent, part: BarPart) => {
    if (readOnly) return
    act.selectAudio(clip.id)
    // The edge that snaps is the right one when the end is dragged, otherwise the left one. For a
    // clip at 2 s that lasts 3 s, that is 5 s or 2 s.
    const edge = part === 'end' ? clip.offsetUs + clip.durationUs : clip.offsetUs
    const move = (final: boolean) => (moved: globalThis.PointerEvent, dx: number) => {
      const time = snap(edge + dx / scale.pxPerUs, moved.shiftKey, () => [
        timeUs,
        ...keyframeTimesOf(model.layers, excludeNone),
      ])
      const length = act.audioLength(clip.mediaHash)
      // Takes the snapped time of the edge, not a distance as `dragClip` does. The length of the
      // audio file is passed too, since a clip can show just a part of it.
      act.editAudio(
        clip.id,
        dragAudioClip(clip, part, time, length, frameDurationUs(model.snappingFps)),
        final,
      )
    }
    trackDrag(event, { move: move(false), end: move(true), cancel: act.cancel })
  }
  const name = clip.name || t('Audio')
  return (
    <>
      <TimelineBar
        className="timeline-audio"
        x={scale.x(clip.offsetUs)}
        width={width}
        label={name}
        title={name}
        selected={view.selectedAudio === clip.id}
        dim={clip.mute || track.mute}
        ends={!readOnly}
        onPress={onPress}
        onMenu={(point) => {
          if (readOnly) return
          act.selectAudio(clip.id)
          setMenu(point)
        }}
      >
        {peaks && (
          <svg viewBox={`0 0 ${columns} 16`} preserveAspectRatio="none" aria-hidden>
            <path d={waveformPath(peaks, clip.startUs, clip.durationUs, columns, 16)} />
          </svg>
        )}
      </TimelineBar>
      {menu && (
        <ContextMenu
          at={menu}
          entries={[
            { id: 'split', label: t('Split at playhead') },
            { id: 'mute', label: clip.mute ? t('Unmute audio') : t('Mute audio') },
            '-',
            { id: 'delete', label: t('Delete') },
          ]}
          onClose={() => setMenu(null)}
          onSelect={(id) => {
            // The last branch stands for 'delete', so a new menu entry needs a branch of its own
            // before it.
            if (id === 'split') act.splitAudio(clip)
            else if (id === 'mute') act.toggleAudioMute(clip)
            else act.deleteAudio([clip.id])
          }}
        />
      )}
    </>
  )
}

export function TrackLane({
  layer,
  track,
  at,
}: {
  layer: TimelineLayer
  track: TimelineTrack
  at: TimelineContext
}) {
  const { keyframes } = track
  // A segment is drawn with the later of its two keyframes, because that one holds the easing.
  // Three keyframes therefore give two segments, and the first has none before it. The keyframes
  // must be in order of time, since each one is joined to its predecessor in the list.
  return keyframes.map((keyframe, i) => (
    <span key={keyframe.id} className="timeline-key">
      {i > 0 && <EasingSegment layer={layer} at={at} keyframe={keyframe} from={keyframes[i - 1]!} />}
      <KeyframeHandle layer={layer} at={at} keyframe={keyframe} />
    </span>
  ))
}

interface KeyframeProps {
  layer: TimelineLayer
  keyframe: TimelineKeyframe
  at: TimelineContext
}

const STEP = 'M4.5 11.5H11.5V4.5'
const CURVE = 'M4.5 11.5C8 11.5 8 4.5 11.5 4.5'

function EasingSegment({ layer, keyframe, from, at }: KeyframeProps & { from: TimelineKeyframe }) {
  const t = useT()
  const { scale, view, act } = at
  // The bar starts and ends half a diamond away from the keyframes. With keyframes at 100 and 160
  // px, it starts at 105 and is 50 px wide.
  const x = scale.x(from.timeUs) + DIAMOND_WIDTH_PX / 2
  const width = scale.x(keyframe.timeUs) - DIAMOND_WIDTH_PX / 2 - x
  // Diamonds that touch or overlap leave no room: keyframes at 100 and 108 px would give a width
  // of -2.
  if (width <= 0) return null
  const { selectedSegments, selectedKeyframes, selectedNodes } = view
  const chosen = selectedSegments.has(keyframe.id)
  // A segment is highlighted if it is selected itself, if its layer is selected or if both of its
  // keyframes are. `chosen` covers only the first case and decides what a click with Shift does.
  const lit =
    chosen ||
    selectedNodes.has(layer.node) ||
    (selectedKeyframes.has(from.id) && selectedKeyframes.has(keyframe.id))
  const hold = keyframe.easing.type === 'HOLD'
  const name = keyframe.easingVariable ? t('Easing variable') : t(EASING_LABELS[keyframe.easing.type])
  return (
    <button
      type="button"
      className="timeline-segment"
      style={{ insetInlineStart: x, width }}
      aria-label={t('Easing: {name}', { name })}
      data-selected={lit ? '' : undefined}
      data-chosen={chosen ? '' : undefined}
      data-hold={hold ? '' : undefined}
      data-variable={keyframe.easingVariable ? '' : undefined}
      tabIndex={-1}
      disabled={view.readOnly}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        const rest = [...selectedSegments].filter((id) => id !== keyframe.id)
        // Shift adds the segment or takes it out again, while a plain click leaves only this one.
        // With a and b selected, a click on a gives [a], and with Shift it gives [b].
        const next = event.shiftKey ? (chosen ? rest : [...rest, keyframe.id]) : [keyframe.id]
        at.setSelectedTrack(null)
        act.selectSegments(next, layer.node, event.shiftKey)
      }}
    >
      {width >= MIN_ICON_BAR_PX && (
        <svg viewBox="0 0 16 16" width="16" height="16" aria-hidden>
          <path d={hold ? STEP : CURVE} />
        </svg>
      )}
    </button>
  )
}

function KeyframeHandle({ layer, keyframe, at }: KeyframeProps) {
  const t = useT()
  const [dragged, setDragged] = useState(false)
  const { scale, view, act, snap, durationUs } = at
  const { model, readOnly, selectedKeyframes, unit } = view
  const selected = selectedKeyframes.has(keyframe.id)
  const time = formatTime(keyframe.timeUs, unit, model.snappingFps)
  const onPointerDown = (event: PointerEvent) => {
    event.stopPropagation()
    if (event.button !== 0 || readOnly) return
    const toggled = selected
      ? [...selectedKeyframes].filter((id) => id !== keyframe.id)
      : [...selectedKeyframes, keyframe.id]
    // A plain press on a selected keyframe keeps the whole selection, so that several keyframes
    // can be dragged together. On any other keyframe it replaces the selection.
    const chosen = event.shiftKey ? toggled : selected ? [...selectedKeyframes] : [keyframe.id]
    at.setSelectedTrack(null)
    act.selectKeyframes(chosen)
    // Shift may just have deselected the pressed keyframe, but it still has to follow the pointer,
    // so it is added back for the drag.
    const moving = new Set([...chosen, keyframe.id])
    // The times are recorded at the press, and each move is computed from them rather than from
    // the result of the previous move.
    const items = model.layers.flatMap(({ tracks }) =>
      tracks.flatMap(({ keyframes }) =>
        keyframes.filter(({ id }) => moving.has(id)).map(({ id, timeUs }) => ({ id, timeUs })),
      ),
    )
    // The playhead is read from its store when snapping, not taken from the last render. Keyframes
    // that are moving are left out.
    const others = () => [
      view.playhead.get().timeUs,
      ...keyframeTimesOf(model.layers, (id) => moving.has(id)),
    ]
    const move = (final: boolean) => (moved: globalThis.PointerEvent, dx: number) => {
      setDragged(!final)
      const near = (each: number) => snap(each, moved.shiftKey, others)
      act.moveKeyframes(dragKeyframes(items, dx / scale.pxPerUs, near), final)
    }
    // A cancelled drag has to clear the mark itself, which otherwise only the final move does.
    const cancel = () => {
      setDragged(false)
      act.cancel()
    }
    trackDrag(event, { move: move(false), end: move(true), cancel })
  }
  // A keyframe later than `durationUs` keeps its place and can still be dragged, but is dimmed.
  return (
    <button
      type="button"
      className="timeline-diamond"
      style={{ insetInlineStart: scale.x(keyframe.timeUs) }}
      aria-label={t('Keyframe at {time}', { time })}
      data-keyframe={keyframe.id}
      data-selected={selected || view.selectedNodes.has(layer.node) ? '' : undefined}
      data-chosen={selected ? '' : undefined}
      data-dragged={dragged ? '' : undefined}
      data-dim={keyframe.timeUs > durationUs ? '' : undefined}
      tabIndex={-1}
      onPointerDown={onPointerDown}
      onDoubleClick={() => {
        // Double-clicking also works in read-only mode, as it moves only the playhead and the
        // selection.
        act.seek(keyframe.timeUs)
        act.selectLayer(layer.node, false)
      }}
    />
  )
}
