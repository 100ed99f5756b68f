/*
 * Builds the commands that add keyframes, apply animation styles and mute the audio of the
 * timeline. Two factories turn short descriptions into commands, so that all keyframe and style
 * commands share one test for whether the selection can be animated and one way of bringing up the
 * timeline. Such a command reads the selection first, then switches the mode, and only then writes
 * to the document. The audio command instead needs motion mode to be active already and reads its
 * state from the timeline's model.
 */
import { isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import { ANIMATION_STYLES, type AnimationStyle } from '../../../../shared/motion/animation-styles.ts'
import type { KeyframeField } from '../../../../shared/motion/keyframe-fields.ts'
import { type EditorCommand, firstSelectedLayers } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isSocialFile, setMode } from '../../controller/modes.ts'
import { idsOf } from '../../panel/mixed.ts'
import { setSocialView } from '../../social/board-camera.ts'
import { applyAnimationStyle, presetTargetOf } from '../../timeline/animation-styles.ts'
import { motionHostOf } from '../../timeline/motion-host.ts'

const propertyField = (name: string): KeyframeField => ({ type: 'PROPERTY', name })
/**
 * A single suitable layer is enough, so a mixed selection still passes. A layer counts if it
 * belongs to a timeline whose root is another node; the root itself and layers without a timeline
 * don't count.
 */
const canAnimateSelection = (ed: EditorController) => {
  const { selection } = ed
  return (
    selection.length > 0 &&
    selection.some((ref) => {
      const root = ed.engine.motionTimeline(ref)?.root
      return root !== undefined && root !== ref
    })
  )
}

function switchToTimelineMode(ed: EditorController) {
  if (!isSocialFile(ed)) return setMode(ed, 'motion')
  // in files for social media, the timeline is only shown in the view of a single post, so switch to that view
  setMode(ed, 'social')
  setSocialView(ed, 'asset')
}

/** Creates a command that opens the timeline and adds a keyframe for a property to the selected layers. */
const createAddKeyframeCommand = (idSuffix: string, label: string, field: KeyframeField): EditorCommand => ({
  id: `motion.add.${idSuffix}`,
  label,
  enabled: canAnimateSelection,
  run(ed) {
    // Read before the mode switch, so that the keyframes go to the layers the command was started
    // for, whatever the switch does to the selection.
    const nodes = ed.selection
    switchToTimelineMode(ed)
    const host = motionHostOf(ed)
    // The keyframes are added at the playhead's current time, and what the command created becomes
    // the keyframe selection.
    const { timeUs } = host.playhead.get()
    const made = host.runCreateCommand('MOTION_ADD_KEYFRAME', { nodes, field, timeUs })
    host.set({ selectedKeyframes: made })
  },
})

const createApplyStyleCommand = ({ key, name, textOnly }: AnimationStyle): EditorCommand => ({
  id: `motion.add-style.${key}`,
  label: name,
  // One layer outside an instance keeps the command enabled, while a style for text only is ruled
  // out by a single layer of another type.
  enabled: (ed) =>
    canAnimateSelection(ed) &&
    // layers inside instances can't have animations of their own, only those of their main component
    !ed.selection.every(isIdInsideInstance) &&
    (!textOnly || firstSelectedLayers(ed).every(({ type }) => type === 'TEXT')),
  run(ed) {
    const nodes = ed.selectedNodes()
    switchToTimelineMode(ed)
    applyAnimationStyle(ed, key, idsOf(nodes), nodes.map(presetTargetOf))
  },
})

const timelineAudioOf = (ed: EditorController) => motionHostOf(ed).getModel()?.audio ?? []

export const motionCommands: readonly EditorCommand[] = [
  createAddKeyframeCommand('position', 'Position', propertyField('TRANSLATION_XY')),
  createAddKeyframeCommand('scale', 'Scale', propertyField('SCALE_XY')),
  createAddKeyframeCommand('rotation', 'Rotation', propertyField('ROTATION')),
  createAddKeyframeCommand('opacity', 'Opacity', propertyField('OPACITY')),
  createAddKeyframeCommand('corner-radius', 'Corner radius', propertyField('CORNER_RADIUS')),
  createAddKeyframeCommand('fill', 'Fill', { type: 'INDEXED_ITEM', collection: 'fills', index: 0 }),
  createAddKeyframeCommand('stroke-paint', 'Stroke', {
    type: 'INDEXED_ITEM',
    collection: 'strokes',
    index: 0,
  }),
  createAddKeyframeCommand('stroke-weight', 'Stroke weight', propertyField('STROKE_WEIGHT')),
  createAddKeyframeCommand('drop-shadow', 'Drop shadow', {
    type: 'INDEXED_ITEM',
    collection: 'effects',
    index: 0,
    field: 'RADIUS',
  }),
  ...ANIMATION_STYLES.map(createApplyStyleCommand),
  {
    id: 'motion.mute-audio',
    label: 'Mute audio',
    // Muting is only offered while the timeline is open in motion mode and has at least one audio
    // clip.
    enabled: (ed) => ed.ui.get().mode === 'motion' && timelineAudioOf(ed).length > 0,
    // Checked only if no clip is audible. Without audio, `every` returns true, but `enabled` is
    // false then.
    checked: (ed) => timelineAudioOf(ed).every(({ mute }) => mute),
    run(ed) {
      const host = motionHostOf(ed)
      const audio = timelineAudioOf(ed)
      // A mixed state is muted first: with one muted and one audible clip, `every` is false, so
      // `mute` is true and both end up muted. Running the command again then unmutes both.
      const mute = !audio.every((clip) => clip.mute)
      host.run('MOTION_SET_AUDIO', {
        root: host.getModel()?.root,
        edits: audio.map(({ id }) => ({ id, mute })),
      })
    },
  },
]
