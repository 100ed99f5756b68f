/*
 * Shows the motion timeline as a panel and turns what the user does there into engine commands,
 * selection changes and saved panel settings. The content reads the model and the motion state
 * from the host, builds a view object from them and passes it to the timeline together with the
 * callbacks. A callback changes the host, the engine or the settings, and the subscriptions bring
 * the result back as a new render. The height, time unit and closed state are kept in React state
 * and copied to local storage.
 */
import { type PointerEvent, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { t as translated } from '../../../../../shared/i18n/index.ts'
import { IconButton, showToast, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useEngineSelection, useUi } from '../../../controller/hooks.ts'
import { applyModeToEngine, isViewOnly } from '../../../controller/modes.ts'
import { isTimelineShown } from '../../../controller/ui-state.ts'
import { videoLimitsOfPost } from '../../../social/export/plan-export.ts'
import { importAudioFiles } from '../../../timeline/audio/import-sounds.ts'
import { audioLibraryOf, type MotionHost, motionHostOf } from '../../../timeline/motion-host.ts'
import type { TimeUnit } from '../../../timeline/timeline-times.ts'
import { NO_TIMELINE_SELECTION } from '../timeline-selection.ts'
import { trackDrag } from './follow-drag.ts'
import { Timeline } from './Timeline.tsx'
import type { TimelineActions } from './types.ts'

const DEFAULT_HEIGHT_PX = 240
const MIN_HEIGHT_PX = 120
const COLLAPSED_HEIGHT_PX = 32
const SETTINGS_KEY = 'motion-timeline'

interface TimelinePanelSettings {
  height: number
  unit: TimeUnit
  closed: boolean
}
/**
 * Stored settings are spread over the defaults, so a missing key keeps its default: a stored
 * `{"height":300}` gives height 300, unit `ms` and `closed` false. If storage can't be read or
 * parsed, the defaults are used alone.
 */
function readPanelSettings(): TimelinePanelSettings {
  const usual: TimelinePanelSettings = { height: DEFAULT_HEIGHT_PX, unit: 'ms', closed: false }
  try {
    return { ...usual, ...JSON.parse(localStorage.getItem(SETTINGS_KEY) ?? '{}') }
  } catch {
    return usual
  }
}

/**
 * Reports failures in a toast instead of throwing, so a caller may ignore the promise, as
 * `dropAudio` does. If some files fail, the ones that were added are still returned. An exception
 * gives an empty list.
 */
export async function addAudioFiles(
  ed: EditorController,
  files: readonly File[],
  frameId: string,
  timeUs: number,
) {
  try {
    const { added, error, failed } = await ed.trackLoading(importAudioFiles(ed, files, frameId, timeUs))
    // if there were several files, list the names of the failed files
    const which = files.length > 1 && failed.length ? `: ${failed.join(', ')}` : ''
    if (error) showToast({ message: translated(error) + which, kind: 'error' })
    return added
  } catch {
    showToast({ message: translated("Couldn't add audio"), kind: 'error' })
    return []
  }
}

/** Returns the timeline's callbacks. They run engine commands and change the editor's UI state. */
function createTimelineActions(
  ed: EditorController,
  host: MotionHost,
  saveSettings: (patch: Partial<TimelinePanelSettings>) => void,
): TimelineActions {
  const library = audioLibraryOf(ed)
  // A function, because the actions outlive a model: each call reads the root of the model at that
  // moment, or undefined if there is none.
  const root = () => host.getModel()?.root
  return {
    seek: host.seek,
    togglePlay: host.toggle,
    toggleAutoKeyframe: host.toggleAutoKeyframe,
    close() {
      // In Dev Mode, closing changes the UI state and leaves the saved `closed` flag alone. The
      // mode is applied to the engine after the flag has changed.
      if (ed.ui.get().mode !== 'dev') return saveSettings({ closed: true })
      ed.ui.set({ devTimeline: false })
      applyModeToEngine(ed)
    },
    setUnit: (unit) => saveSettings({ unit }),
    setTimeline: (patch, final) =>
      host.edit('durationUs' in patch ? 'Change duration' : 'Timeline settings', final, () =>
        host.run('MOTION_SET_TIMELINE', { root: root(), ...patch }),
      ),
    // The empty selection is spread first, so the ids that follow override it and anything else it
    // contains is reset.
    selectKeyframes: (selectedKeyframes) => host.set({ ...NO_TIMELINE_SELECTION, selectedKeyframes }),
    moveKeyframes: (edits, final) =>
      host.edit('Move keyframes', final, () => host.run('MOTION_SET_KEYFRAMES', { edits })),
    cancel: () => ed.cancelEdit(),
    deleteTrack: (node, track) => host.run('MOTION_DELETE_TRACKS', { node, fields: [track.field] }),
    selectLayer(layer, additive) {
      const { selection } = ed
      // An additive click toggles. With [a, b] selected, clicking b leaves [a], which is shorter,
      // so b is removed. Clicking c filters nothing out, so the result is [a, b, c].
      const others = selection.filter((ref) => ref !== layer)
      ed.ui.set({ layersLeft: null })
      if (!additive) ed.engine.setSelection([layer])
      else ed.engine.setSelection(others.length < selection.length ? others : [...others, layer])
    },
    selectSegments(selectedSegments, layer, additive) {
      host.set({ ...NO_TIMELINE_SELECTION, selectedSegments })
      const { selection } = ed
      // The layer selection changes only if the layer isn't in it yet, so picking a segment in one
      // of several selected layers keeps them all selected.
      if (!selection.includes(layer)) ed.engine.setSelection(additive ? [...selection, layer] : [layer])
    },
    toggleKeyframe(layer, field, keyframe) {
      // An existing keyframe is deleted by its id. With null, a new one is added at the playhead's
      // time when the user clicks.
      if (keyframe) host.run('MOTION_DELETE_KEYFRAMES', { ids: [keyframe] })
      else host.run('MOTION_ADD_KEYFRAME', { nodes: [layer], field, timeUs: host.playhead.get().timeUs })
    },
    combineTracks: (node, kind, combine) =>
      host.run(combine ? 'MOTION_COMBINE_TRACKS' : 'MOTION_SPLIT_TRACKS', { node, kind }),
    moveInstance: (node, offsetUs, final) =>
      host.edit('Move instance', final, () => host.run('MOTION_SET_INSTANCE_OFFSET', { node, offsetUs })),
    retimeLayer: (node, change, final) =>
      host.edit('Retime layer', final, () => host.run('MOTION_RETIME_LAYER', { node, ...change })),
    selectClip(selectedClip) {
      host.set({ ...NO_TIMELINE_SELECTION, selectedClip })
      // The callback gets only the clip's id, so its layer is looked up in the model. A null id
      // matches no clip, and the selection on the canvas then stays as it is.
      const layer = host.getModel()?.layers.find(({ clips }) => clips.some(({ id }) => id === selectedClip))
      if (layer && !ed.selection.includes(layer.node)) ed.engine.setSelection([layer.node])
    },
    // An edit that contains `durationUs` is labelled as a trim, even if `startUs` changes with it.
    // Only an edit without a duration is a move.
    editClip: (id, edit, final) =>
      host.edit('durationUs' in edit ? 'Trim animation' : 'Move animation', final, () =>
        host.run('MOTION_SET_ANIMATION', { id, ...edit }),
      ),
    selectAudio: (selectedAudio) => host.set({ ...NO_TIMELINE_SELECTION, selectedAudio }),
    editAudio: (id, edit, final) =>
      host.edit('Edit audio', final, () =>
        host.run('MOTION_SET_AUDIO', { root: root(), edits: [{ id, ...edit }] }),
      ),
    deleteAudio(ids) {
      host.run('MOTION_REMOVE_AUDIO', { root: root(), ids })
      // Clears the selection so that it doesn't keep ids of clips that were just removed.
      host.set(NO_TIMELINE_SELECTION)
    },
    splitAudio({ id }) {
      const atUs = host.playhead.get().timeUs
      // The first id that the command creates is selected. If it creates nothing, the selection
      // doesn't change.
      const [right] = host.runCreateCommand('MOTION_SPLIT_AUDIO', { root: root(), id, atUs })
      if (right) host.set({ selectedAudio: right })
    },
    toggleAudioMute: ({ id, mute }) =>
      host.run('MOTION_SET_AUDIO', { root: root(), edits: [{ id, mute: !mute }] }),
    // `edits` is empty because this mutes the row itself through `tracks`. The clips' own `mute`
    // values aren't part of the command.
    toggleAudioRow: ({ id }, mute) =>
      host.run('MOTION_SET_AUDIO', { root: root(), edits: [], tracks: [{ id, mute }] }),
    dropAudio: (files, timeUs) => void addAudioFiles(ed, files, root() ?? '', timeUs),
    audioLength: (hash) => {
      const buffer = library.buffer(hash)
      // `duration` is in seconds, and the timeline counts in microseconds: 2.5 becomes 2,500,000.
      // A missing buffer is passed on as it is.
      return buffer && Math.round(buffer.duration * 1_000_000)
    },
    audioPeaks: library.peaksOf,
  }
}

const EMPTY: readonly string[] = []

/** The timeline at the bottom of the window. In Dev Mode it is read-only. */
export function TimelinePanel() {
  const shown = useUi(isTimelineShown)
  return shown ? <TimelinePanelContent /> : null
}

/**
 * A component of its own, so that its subscriptions and effects exist only while the timeline is
 * shown. Hiding the timeline unmounts it, which runs the cleanup that gives the space back to the
 * canvas.
 */
function TimelinePanelContent() {
  const t = useT()
  const ed = useEditor()
  const host = motionHostOf(ed)
  const dev = useUi(({ mode }) => mode === 'dev')
  // In Dev Mode the panel starts open whatever was saved. This is decided once, when the component
  // mounts.
  const [kept, setKept] = useState(() =>
    dev ? { ...readPanelSettings(), closed: false } : readPanelSettings(),
  )
  const act = useMemo(() => {
    const keep = (patch: Partial<TimelinePanelSettings>) =>
      setKept((now) => {
        const next = { ...now, ...patch }
        localStorage.setItem(SETTINGS_KEY, JSON.stringify(next))
        return next
      })
    return { ...createTimelineActions(ed, host, keep), keep }
  }, [ed, host])
  // React compares snapshots by identity, so `getModel` must return the same object until the
  // model changes. A new object on each call would make the panel render again and again.
  const model = useSyncExternalStore(host.subscribe, host.getModel)
  const motion = useUi((ui) => ui.motion) ?? host.ui
  const { refs } = useEngineSelection(ed.store)
  const library = audioLibraryOf(ed)
  // The version itself isn't used. The subscription renders the panel again when the library
  // changes, so that lengths and peaks are read anew.
  useSyncExternalStore(library.subscribe, library.getVersion)

  // The minimum is applied last and wins in a low window. A saved 800 becomes 700 if the window is
  // 900 high, and 120 if it is 300 high. The saved value isn't changed by this.
  const height = Math.max(MIN_HEIGHT_PX, Math.min(kept.height, innerHeight - 200))
  const taken = kept.closed || !model ? COLLAPSED_HEIGHT_PX : height
  useEffect(() => {
    const { documentElement, body } = document
    documentElement.style.setProperty('--timeline-height', `${taken}px`)
    body.toggleAttribute('data-timeline', true)
    // when the timeline takes or frees space, keep the same point in the middle of the visible canvas
    const shift = (by: number) => {
      // The cleanup can run after the engine was destroyed, when the camera must no longer be
      // used.
      if (ed.engine.destroyed) return
      const camera = ed.engine.getCamera()
      ed.engine.setCamera({ ...camera, y: camera.y + by / 2 })
    }
    // Each run is undone by the cleanup before the next one. Collapsing from 240 to 32 first adds
    // 120 to the camera's y and then subtracts 16, so the net shift is 104, half of the 208 px
    // that were freed.
    shift(-taken)
    return () => {
      documentElement.style.removeProperty('--timeline-height')
      body.removeAttribute('data-timeline')
      shift(taken)
    }
  }, [ed, taken])
  // show the design as it is at the current time as soon as the panel opens
  useEffect(() => host.seek(host.ui.timeUs), [host])

  const view = useMemo(() => {
    const of = (ids: readonly string[] = EMPTY) => new Set(ids)
    return {
      timeUs: motion.timeUs,
      playing: motion.playing,
      autoKeyframe: motion.autoKeyframe,
      selectedKeyframes: of(motion.selectedKeyframes),
      selectedSegments: of(motion.selectedSegments),
      selectedNodes: of(refs),
      selectedClip: motion.selectedClip ?? null,
      selectedAudio: motion.selectedAudio ?? null,
    }
  }, [motion, refs])

  const resize = (event: PointerEvent) => {
    if (event.button !== 0) return
    event.preventDefault()
    // `height` is the value at the press and `dy` counts from there, so the steps don't add up.
    // Dragging up makes `dy` negative: 240 with a `dy` of -60 gives 300.
    trackDrag(event, { threshold: 0, move: (_, __, dy) => act.keep({ height: height - dy }) })
  }
  return (
    <section
      className="timeline-panel"
      style={{ height: taken }}
      aria-label={t('Timeline')}
      data-panel="timeline"
    >
      {kept.closed || !model ? (
        <div className="timeline-closed">
          <span>{model ? t('Timeline') : t('Draw a frame to animate what lies in it')}</span>
          {model && (
            <IconButton
              icon="24.chevron.up"
              label={t('Open timeline')}
              onClick={() => act.keep({ closed: false })}
            />
          )}
        </div>
      ) : (
        <>
          <div className="timeline-edge" onPointerDown={resize} />
          <Timeline
            view={{
              ...view,
              model,
              playhead: host.playhead,
              unit: kept.unit,
              readOnly: dev || isViewOnly(ed),
              limits: videoLimitsOfPost(ed, model.root),
            }}
            act={act}
            height={height}
          />
        </>
      )}
    </section>
  )
}
