import type { NodeRecord } from '../../../../engine/index.ts'
import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import { type KeyframeField, keyframeFieldKey } from '../../../shared/motion/keyframe-fields.ts'
import { trackValueAt } from '../../../shared/motion/track-value.ts'
import type { EditorController } from '../controller/controller.ts'
import { normalizeDegrees, rotationOf, transformAfterRotation } from '../panel/position/layer-position.ts'
import { motionHostOf } from './motion-host.ts'

const ROTATION: KeyframeField = { type: 'PROPERTY', name: 'ROTATION' }

/**
 * Returns the rotation that keyframes give a layer at the playhead, in degrees and including full turns. Null if no
 * keyframes rotate the layer.
 */
function rotationFromKeyframes(ed: EditorController, nodeId: string): number | null {
  const host = motionHostOf(ed)
  const layer = host.getModel()?.layers.find((one) => one.node === nodeId)
  const track = layer?.tracks.find(({ field }) => keyframeFieldKey(field) === 'ROTATION')
  const value = track && trackValueAt(track.keyframes, host.ui.timeUs, track.loop)
  return value?.type === 'FLOAT' ? value.value : null
}

/** Returns the rotation of a layer on the canvas, in degrees and including the full turns from its keyframes. */
export function rotationWithTurns(ed: EditorController, node: NodeRecord): number {
  const shown = rotationOf(ed, node)
  const keyed = rotationFromKeyframes(ed, node.guid)
  return keyed === null ? shown : normalizeDegrees(shown - keyed) + keyed
}

/**
 * Changes the rotation of layers. If keyframes rotate a layer, it gets a new keyframe, because only keyframes can have
 * full turns.
 */
export function rotateLayers(
  ed: EditorController,
  layerIds: readonly string[],
  info: Pick<ChangeInfo, 'final'>,
  computeRotation: (old: number) => number,
) {
  ed.edit('Rotation', info, () => {
    const host = motionHostOf(ed)
    for (const node of ed.store.readNodes(layerIds)) {
      if (!node) continue
      const keyed = rotationFromKeyframes(ed, node.guid)
      const now = rotationWithTurns(ed, node)
      const wanted = computeRotation(now)
      const { timeUs, autoKeyframe } = host.ui
      const key = (at: number, value: number) =>
        host.run('MOTION_ADD_KEYFRAME', { nodes: [node.guid], field: ROTATION, timeUs: at, value })
      const isRound = wanted !== normalizeDegrees(wanted) && node.guid !== host.getModel()?.root
      if (keyed !== null) key(timeUs, keyed + wanted - now)
      else if (isRound && autoKeyframe && timeUs > 0 && key(0, 0)) key(timeUs, wanted - now)
      else ed.engine.setProps([node.guid], transformAfterRotation(ed, node, normalizeDegrees(wanted)))
    }
  })
}
