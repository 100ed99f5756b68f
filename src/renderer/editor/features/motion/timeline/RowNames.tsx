/*
 * Draws the names column of the timeline, with one component for each of four kinds of row:
 * layers, animations, tracks and audio. The components read the selection, the current time and
 * the collapsed layers from the shared `TimelineContext`, and send clicks back through its `act`
 * methods and setters. Choosing a layer or an animation also clears the selected track, which is
 * state of the panel, whereas a click on a track sets it. Track rows add buttons that step between
 * keyframes or toggle one at the playhead, and a menu that splits or combines the X and Y axes.
 */
import { type KeyboardEvent, type MouseEvent, useState } from 'react'
import type {
  AnimationClip,
  AudioClip,
  AudioTrack,
  TimelineLayer,
} from '../../../../../shared/motion/timeline-model.ts'
import type { TimelineTrack } from '../../../../../shared/motion/timeline-records.ts'
import { trackValueAt } from '../../../../../shared/motion/track-value.ts'
import { ContextMenu, Icon, IconButton, ToggleIconButton, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { editorLayerIcon, rowWithDetails } from '../../../layers/layer-icons.ts'
import { KeyframeButton } from '../../../panel/motion/MotionField.tsx'
import {
  formatTrackValue,
  isExpandable,
  keyframeAtPlayhead,
  nextKeyframeTime,
} from '../../../timeline/timeline-rows.ts'
import { animationName } from './Lanes.tsx'
import type { TimelineContext } from './types.ts'

/** Indentation of a layer's name for each level of the layer tree, in px. */
const INDENT_PX = 12

/**
 * The row is a tree item that takes keyboard focus. Its indentation grows with the depth of the
 * layer: at depth 2 the padding is 4 + 2 × 12 = 28 px.
 */
export function LayerRowHeader({ layer, at }: { layer: TimelineLayer; at: TimelineContext }) {
  const t = useT()
  const ed = useEditor()
  const { act, view } = at
  const open = !at.collapsed.has(layer.node)
  const expandable = isExpandable(layer)
  // This can be empty, in which case the row falls back to the plain frame icon.
  const look = rowWithDetails(ed.getTree(), layer.node)
  const choose = (additive: boolean) => {
    // The selected track has to be cleared here, because the Delete key in the timeline removes
    // that track before anything else is considered for deletion.
    at.setSelectedTrack(null)
    act.selectLayer(layer.node, additive)
    // Choosing a layer also selects the keyframes of all its tracks, so that they can be handled
    // together.
    act.selectKeyframes(layer.tracks.flatMap(({ keyframes }) => keyframes.map(({ id }) => id)))
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pressed while the chevron button has the focus bubble up to this handler. Without this
    // check, Enter on the chevron would choose the layer as well as toggle it.
    if (event.target !== event.currentTarget) return
    if (event.key === 'Enter') choose(false)
    else if (expandable && event.key === (open ? 'ArrowLeft' : 'ArrowRight')) at.toggleLayer(layer)
    else return
    // The timeline has its own key handler further up, where the left and right arrows move the
    // playhead. A key used here must not reach it. A key that isn't used does: on a layer that is
    // already collapsed, the left arrow steps back in time.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div
      className="timeline-name"
      data-kind={layer.instance ? 'instance' : 'layer'}
      data-selected={view.selectedNodes.has(layer.node) ? '' : undefined}
      style={{ paddingInlineStart: 4 + layer.depth * INDENT_PX }}
      role="treeitem"
      aria-expanded={expandable ? open : undefined}
      tabIndex={0}
      onClick={(event) => choose(event.shiftKey)}
      onKeyDown={onKeyDown}
    >
      {expandable ? (
        <button
          type="button"
          className="timeline-chevron"
          aria-label={open ? t('Collapse') : t('Expand')}
          data-open={open ? '' : undefined}
          tabIndex={-1}
          onClick={(event) => {
            // The chevron lies inside the row, so without this the click would also choose the
            // layer.
            event.stopPropagation()
            at.toggleLayer(layer)
          }}
        >
          <Icon name="16.chevron.right" />
        </button>
      ) : (
        <span className="timeline-chevron" />
      )}
      <Icon name={look ? editorLayerIcon(look) : '16.frame'} />
      <span className="timeline-text">{layer.name}</span>
    </div>
  )
}

/**
 * Starts 36 px further in than its layer's row (40 instead of 4), which makes room for the chevron
 * and icon that this row doesn't have. Disabled animations stay in the list and are marked with
 * `data-dim`.
 */
export function AnimationRowHeader({
  layer,
  clip,
  at,
}: {
  layer: TimelineLayer
  clip: AnimationClip
  at: TimelineContext
}) {
  const t = useT()
  return (
    <div
      className="timeline-name"
      data-kind="clip"
      data-selected={at.view.selectedClip === clip.id ? '' : undefined}
      data-dim={clip.disabled ? '' : undefined}
      style={{ paddingInlineStart: 40 + layer.depth * INDENT_PX }}
      role="treeitem"
      onClick={() => {
        // A track that stayed selected would still be the target of the Delete key, although the
        // highlight has moved to the animation.
        at.setSelectedTrack(null)
        at.act.selectClip(clip.id)
      }}
    >
      <span className="timeline-text">{t(animationName(clip))}</span>
    </div>
  )
}

/**
 * Returns whether a track animates position or scale, and whether it combines X and Y. Null for all other tracks,
 * because they can't be split into one track for each axis or combined again.
 */
function splittableTrackInfo({ field }: TimelineTrack) {
  // For example, `SCALE_XY` gives kind SCALE with `combined` true, and `TRANSLATION_X` gives kind
  // POSITION with `combined` false. The anchors in the pattern keep out longer names that merely
  // contain one of these.
  const match = field.type === 'PROPERTY' ? /^(TRANSLATION|SCALE)_(XY|X|Y)$/.exec(field.name) : null
  return (
    match && ({ kind: match[1] === 'SCALE' ? 'SCALE' : 'POSITION', combined: match[2] === 'XY' } as const)
  )
}

/**
 * Returns the value to show for a position track. The track stores how far the layer has moved, but this is the layer's
 * position, as in the Design tab. Null for other tracks.
 */
function layerPositionForTrack(ed: EditorController, { node }: TimelineLayer, { field }: TimelineTrack) {
  // Tracks for a single axis get null too, so they show the track's own value at the current time.
  if (field.type !== 'PROPERTY' || field.name !== 'TRANSLATION_XY') return null
  const transform = ed.store.readNode(node)?.transform
  return transform ? ({ type: 'VECTOR', value: { x: transform.m02, y: transform.m12 } } as const) : null
}

/**
 * Used on the group of keyframe buttons, so that pressing them neither selects the track's row nor
 * starts an action of an element around it.
 */
const stopEvent = (event: MouseEvent) => event.stopPropagation()

export function TrackRowHeader({
  layer,
  track,
  at,
}: {
  layer: TimelineLayer
  track: TimelineTrack
  at: TimelineContext
}) {
  const t = useT()
  const ed = useEditor()
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null)
  const { act, view } = at
  const { timeUs, readOnly, model } = view
  // The keyframe at the playhead, if there is one. It decides the state of the keyframe button,
  // and its id is passed on when the button is pressed. Without one, null is passed.
  const here = keyframeAtPlayhead(track, timeUs, model.snappingFps)
  // Null means that there is no further keyframe in that direction. The matching button is then
  // disabled, which is why its click handler can assume a time.
  const [before, after] = [nextKeyframeTime(track, timeUs, -1), nextKeyframeTime(track, timeUs, 1)]
  const vector = splittableTrackInfo(track)
  return (
    <div
      className="timeline-name"
      data-kind="track"
      data-selected={at.selectedTrack === track.id ? '' : undefined}
      style={{ paddingInlineStart: 40 + layer.depth * INDENT_PX }}
      role="treeitem"
      onClick={() => {
        // A click selects the keyframes of the whole track and then the track itself, so that
        // Delete removes the track.
        act.selectKeyframes(track.keyframes.map(({ id }) => id))
        at.setSelectedTrack(track.id)
      }}
      onContextMenu={(event) => {
        // Leaves the event alone for tracks that can't be split and for read-only timelines, so
        // `menu` stays null there.
        if (!vector || readOnly) return
        event.preventDefault()
        setMenu({ x: event.clientX, y: event.clientY })
      }}
    >
      <span className="timeline-text">{t(track.label)}</span>
      {view.selectedNodes.has(layer.node) && (
        <span className="timeline-value">
          {formatTrackValue(
            track,
            layerPositionForTrack(ed, layer, track) ?? trackValueAt(track.keyframes, timeUs, track.loop),
          )}
        </span>
      )}
      <span className="timeline-steps" onClick={stopEvent} onPointerDown={stopEvent}>
        <IconButton
          icon="16.chevron.left"
          label={t('Previous keyframe')}
          disabled={before === null}
          tabIndex={-1}
          onClick={() => act.seek(before!)}
        />
        <KeyframeButton
          bare
          state={here ? 'keyframe' : 'track'}
          auto={view.autoKeyframe}
          disabled={readOnly}
          onClick={() => act.toggleKeyframe(layer.node, track.field, here?.id ?? null)}
        />
        <IconButton
          icon="16.chevron.right"
          label={t('Next keyframe')}
          disabled={after === null}
          tabIndex={-1}
          onClick={() => act.seek(after!)}
        />
      </span>
      {menu && vector && (
        <ContextMenu
          at={menu}
          entries={[
            {
              id: 'combine',
              label: vector.combined ? t('Separate into X and Y') : t('Combine X and Y'),
            },
          ]}
          onClose={() => setMenu(null)}
          onSelect={() => act.combineTracks(layer.node, vector.kind, !vector.combined)}
        />
      )}
    </div>
  )
}

/**
 * One row can hold several clips, and it's shown as selected if one of them is. The row itself has
 * no click handler. Muting applies to the whole track, and its button is left out when the
 * timeline is read-only.
 */
export function AudioRowHeader({
  track,
  clips,
  at,
}: {
  track: AudioTrack
  clips: AudioClip[]
  at: TimelineContext
}) {
  const t = useT()
  const { act, view } = at
  return (
    <div
      className="timeline-name"
      data-kind="audio"
      data-selected={clips.some(({ id }) => id === view.selectedAudio) ? '' : undefined}
      data-dim={track.mute ? '' : undefined}
      style={{ paddingInlineStart: 24 }}
      role="treeitem"
    >
      <Icon name="16.audio" />
      <span className="timeline-text">{track.name || t('Audio')}</span>
      {!view.readOnly && (
        <ToggleIconButton
          icon={track.mute ? '16.hidden' : '16.visible'}
          label={track.mute ? t('Unmute audio') : t('Mute audio')}
          pressed={track.mute}
          onClick={() => act.toggleAudioRow(track, !track.mute)}
        />
      )}
    </div>
  )
}
