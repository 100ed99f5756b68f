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

function showTimeline(ed: EditorController) {
  if (!isSocialFile(ed)) return setMode(ed, 'motion')
  // in files for social media, the timeline is only shown while a single post is open
  setMode(ed, 'social')
  setSocialView(ed, 'asset')
}

/** Creates a command that opens the timeline and adds a keyframe for a property to the selected layers. */
const addKeyframeCommand = (id: string, label: string, field: KeyframeField): EditorCommand => ({
  id: `motion.add.${id}`,
  label,
  enabled: canAnimateSelection,
  run(ed) {
    const nodes = ed.selection
    showTimeline(ed)
    const host = motionHostOf(ed)
    const { timeUs } = host.playhead.get()
    const made = host.runCreateCommand('MOTION_ADD_KEYFRAME', { nodes, field, timeUs })
    host.set({ selectedKeyframes: made })
  },
})

const applyStyleCommand = ({ key, name, textOnly }: AnimationStyle): EditorCommand => ({
  id: `motion.add-style.${key}`,
  label: name,
  enabled: (ed) =>
    canAnimateSelection(ed) &&
    // layers inside instances can't have animations of their own; they are added in the main component
    !ed.selection.every(isIdInsideInstance) &&
    (!textOnly || firstSelectedLayers(ed).every(({ type }) => type === 'TEXT')),
  run(ed) {
    const nodes = ed.selectedNodes()
    showTimeline(ed)
    applyAnimationStyle(ed, key, idsOf(nodes), nodes.map(presetTargetOf))
  },
})

const timelineAudioOf = (ed: EditorController) => motionHostOf(ed).getModel()?.audio ?? []

export const motionCommands: readonly EditorCommand[] = [
  addKeyframeCommand('position', 'Position', propertyField('TRANSLATION_XY')),
  addKeyframeCommand('scale', 'Scale', propertyField('SCALE_XY')),
  addKeyframeCommand('rotation', 'Rotation', propertyField('ROTATION')),
  addKeyframeCommand('opacity', 'Opacity', propertyField('OPACITY')),
  addKeyframeCommand('corner-radius', 'Corner radius', propertyField('CORNER_RADIUS')),
  addKeyframeCommand('fill', 'Fill', { type: 'INDEXED_ITEM', collection: 'fills', index: 0 }),
  addKeyframeCommand('stroke-paint', 'Stroke', { type: 'INDEXED_ITEM', collection: 'strokes', index: 0 }),
  addKeyframeCommand('stroke-weight', 'Stroke weight', propertyField('STROKE_WEIGHT')),
  addKeyframeCommand('drop-shadow', 'Drop shadow', {
    type: 'INDEXED_ITEM',
    collection: 'effects',
    index: 0,
    field: 'RADIUS',
  }),
  ...ANIMATION_STYLES.map(applyStyleCommand),
  {
    id: 'motion.mute-audio',
    label: 'Mute audio',
    enabled: (ed) => ed.ui.get().mode === 'motion' && timelineAudioOf(ed).length > 0,
    checked: (ed) => timelineAudioOf(ed).every(({ mute }) => mute),
    run(ed) {
      const host = motionHostOf(ed)
      const audio = timelineAudioOf(ed)
      const mute = !audio.every((clip) => clip.mute)
      host.run('MOTION_SET_AUDIO', {
        root: host.getModel()?.root,
        edits: audio.map(({ id }) => ({ id, mute })),
      })
    },
  },
]
