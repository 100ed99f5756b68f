import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import { type KeyframeField, keyframeFieldKey } from '../../../shared/motion/keyframe-fields.ts'
import type { TimelineLayer, TimelineModel } from '../../../shared/motion/timeline-model.ts'
import { toXY, trackValueAt } from '../../../shared/motion/track-value.ts'
import type { EditorController } from '../controller/controller.ts'
import { motionHostOf } from './motion-host.ts'

/** Reads and sets the scale of layers, which only exists in keyframes: a layer has no field for it. */

export interface Scale {
  x: number
  y: number
}
const property = (name: string): KeyframeField => ({ type: 'PROPERTY', name })
const timelineLayer = (model: TimelineModel | null, node: string) =>
  model?.layers.find((layer) => layer.node === node)

export function scaleAt(model: TimelineModel | null, nodeId: string, timeUs: number): Scale {
  const scale = { x: 1, y: 1 }
  for (const track of timelineLayer(model, nodeId)?.tracks ?? []) {
    const key = keyframeFieldKey(track.field)
    if (!/^SCALE_(X|Y|XY)$/.test(key)) continue
    const value = trackValueAt(track.keyframes, timeUs, track.loop)
    const [x, y] = (value && toXY(value)) ?? [1, 1]
    if (key !== 'SCALE_Y') scale.x = x
    if (key !== 'SCALE_X') scale.y = y
  }
  return scale
}

const hasSeparateAxes = (layer: TimelineLayer | undefined) =>
  !!layer?.tracks.some(({ field }) => /^SCALE_[XY]$/.test(keyframeFieldKey(field)))

/**
 * Each layer's scale at the start of a drag. When a drag goes through 0, the proportions can't be calculated from the
 * present values.
 */
const scalesAtDragStart = new WeakMap<EditorController, Map<string, Scale>>()

/** Sets the scale of one axis, and changes the other axis in proportion. If both were 0, they become equal. */
export function scaleInProportion(from: Scale, axis: 'x' | 'y', newScale: number): Scale {
  const other = axis === 'x' ? 'y' : 'x'
  const rest = from.x || from.y ? (newScale * from[other]) / (from[axis] || 1) : newScale
  return { ...from, [axis]: newScale, [other]: rest }
}

/**
 * Sets the scale of layers along one axis, with keyframes at the playhead. With `keepsProportions`, the other axis
 * changes in proportion.
 */
export function setScaleKeyframes(
  ed: EditorController,
  nodeIds: readonly string[],
  axis: 'x' | 'y',
  percent: number,
  keepsProportions: boolean,
  info: Pick<ChangeInfo, 'final'>,
): void {
  const host = motionHostOf(ed)
  const { timeUs } = host.playhead.get()
  const wanted = percent / 100
  const pressed = (ed.isUserDragging && scalesAtDragStart.get(ed)) || new Map<string, Scale>()
  if (info.final) scalesAtDragStart.delete(ed)
  else scalesAtDragStart.set(ed, pressed)
  ed.edit('Scale', info, () => {
    for (const node of nodeIds) {
      const model = host.getModel()
      const now = scaleAt(model, node, timeUs)
      const from = pressed.get(node) ?? now
      pressed.set(node, from)
      const next = keepsProportions ? scaleInProportion(from, axis, wanted) : { ...now, [axis]: wanted }
      const add = (name: string, value: unknown) =>
        host.run('MOTION_ADD_KEYFRAME', { nodes: [node], field: property(name), timeUs, value })
      if (hasSeparateAxes(timelineLayer(model, node))) {
        add('SCALE_X', next.x)
        add('SCALE_Y', next.y)
      } else add('SCALE_XY', next)
    }
  })
}
