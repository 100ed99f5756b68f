import { isInner } from '../../../../shared/document/kinds.ts'
import type { KeyframeField } from '../../../../shared/motion/fields.ts'
import { ANIMATION_STYLES, type AnimationStyle } from '../../../../shared/motion/styles.ts'
import { chosen, type EditorCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isSocialFile, setMode } from '../../controller/modes.ts'
import { refsOf } from '../../panel/mixed.ts'
import { setSocialView } from '../../social/camera.ts'
import { motionHostOf } from '../../timeline/host.ts'
import { applyStyle, targetOf } from '../../timeline/styles.ts'

const property = (name: string): KeyframeField => ({ type: 'PROPERTY', name })
const isAnimatable = (ed: EditorController) => {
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
const add = (id: string, label: string, field: KeyframeField): EditorCommand => ({
  id: `motion.add.${id}`,
  label,
  enabled: isAnimatable,
  run(ed) {
    const nodes = ed.selection
    showTimeline(ed)
    const host = motionHostOf(ed)
    const { timeUs } = host.playhead.get()
    const made = host.create('MOTION_ADD_KEYFRAME', { nodes, field, timeUs })
    host.set({ selectedKeyframes: made })
  },
})

const addStyle = ({ key, name, textOnly }: AnimationStyle): EditorCommand => ({
  id: `motion.add-style.${key}`,
  label: name,
  enabled: (ed) =>
    isAnimatable(ed) &&
    // layers inside instances can't have animations of their own; they are added in the main component
    !ed.selection.every(isInner) &&
    (!textOnly || chosen(ed).every(({ type }) => type === 'TEXT')),
  run(ed) {
    const nodes = ed.selectedNodes()
    showTimeline(ed)
    applyStyle(ed, key, refsOf(nodes), nodes.map(targetOf))
  },
})

const audioOf = (ed: EditorController) => motionHostOf(ed).getModel()?.audio ?? []

export const motionCommands: readonly EditorCommand[] = [
  add('position', 'Position', property('TRANSLATION_XY')),
  add('scale', 'Scale', property('SCALE_XY')),
  add('rotation', 'Rotation', property('ROTATION')),
  add('opacity', 'Opacity', property('OPACITY')),
  add('corner-radius', 'Corner radius', property('CORNER_RADIUS')),
  add('fill', 'Fill', { type: 'INDEXED_ITEM', collection: 'fills', index: 0 }),
  add('stroke-paint', 'Stroke', { type: 'INDEXED_ITEM', collection: 'strokes', index: 0 }),
  add('stroke-weight', 'Stroke weight', property('STROKE_WEIGHT')),
  add('drop-shadow', 'Drop shadow', {
    type: 'INDEXED_ITEM',
    collection: 'effects',
    index: 0,
    field: 'RADIUS',
  }),
  ...ANIMATION_STYLES.map(addStyle),
  {
    id: 'motion.mute-audio',
    label: 'Mute audio',
    enabled: (ed) => ed.ui.get().mode === 'motion' && audioOf(ed).length > 0,
    checked: (ed) => audioOf(ed).every(({ mute }) => mute),
    run(ed) {
      const host = motionHostOf(ed)
      const audio = audioOf(ed)
      const mute = !audio.every((clip) => clip.mute)
      host.run('MOTION_SET_AUDIO', {
        root: host.getModel()?.root,
        edits: audio.map(({ id }) => ({ id, mute })),
      })
    },
  },
]
