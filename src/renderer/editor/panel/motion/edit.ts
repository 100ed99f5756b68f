import type { CommandName, NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo, ExitReason } from '../../../../shared/design/interaction.ts'
import { IDENTITY, invert, multiply } from '../../../../shared/geometry/matrix.ts'
import { fieldKey, type KeyframeField } from '../../../../shared/motion/fields.ts'
import { scrubFrom } from '../../../design/numbers/stepping.ts'
import type { EditorController } from '../../controller/controller.ts'
import { groupChain } from '../../controller/geometry.ts'
import { cancelScrub, FINAL, type FieldHandlers, type Fields, readLayers, startsOf } from '../handlers.ts'
import {
  type FieldStates,
  type Keyframe,
  type KeyframeState,
  motionFieldOf,
  movedValue,
  type PanelAxis,
} from './states.ts'

/** Where the playhead stands when no timeline is open. */
export const MOTION_UI_DEFAULT = { timeUs: 0, autoKeyframe: false, playing: false }
export const motionUi = (ed: EditorController) => ed.ui.get().motion ?? MOTION_UI_DEFAULT

/** An engine without motion, or one that is busy, has no states. */
export function readFieldStates(ed: EditorController, refs: readonly string[]): FieldStates {
  try {
    return (ed.engine.motionFieldStates([...refs]) ?? {}) as FieldStates
  } catch {
    return {}
  }
}

interface TimelineModel {
  root?: string
  layers?: {
    node: string
    tracks: { field: KeyframeField; keyframes: (Keyframe & { timeUs: number })[] }[]
  }[]
}
function timelineOf(ed: EditorController, node: string): TimelineModel | null {
  try {
    return ed.engine.motionTimeline(node) as TimelineModel | null
  } catch {
    return null
  }
}

export function keyframeAt(
  ed: EditorController,
  node: string,
  field: KeyframeField,
  timeUs: number,
): Keyframe | null {
  const key = fieldKey(field)
  const layer = timelineOf(ed, node)?.layers?.find((one) => one.node === node)
  const track = layer?.tracks.find((one) => fieldKey(one.field) === key)
  const found = track?.keyframes.find((keyframe) => keyframe.timeUs === timeUs)
  return found ? { id: found.id, value: found.value } : null
}

const run = (ed: EditorController, name: CommandName, args: Record<string, unknown>) =>
  ed.engine.runMotionCommand(name, args)

/** Adds a keyframe at the playhead, or takes those that are there away. */
export function toggleKeyframe(
  ed: EditorController,
  refs: readonly string[],
  field: KeyframeField,
  state: KeyframeState,
  keyframes: readonly Keyframe[],
  timeUs: number,
): void {
  if (state === 'keyframe') run(ed, 'MOTION_DELETE_KEYFRAMES', { ids: keyframes.map(({ id }) => id) })
  else run(ed, 'MOTION_ADD_KEYFRAME', { nodes: [...refs], field, timeUs })
}

/** What a gesture moves, from its first value to its last. */
interface Moved {
  /** What plain layers started from. */
  base: Map<string, number>
  /** The keyframe each layer's change moves; null where there is none to move. */
  keys: Map<string, Keyframe | null>
}
/** By the gesture's starts, and so for no longer than it lasts. */
const gestures = new WeakMap<object, Moved>()

type Get = (node: NodeRecord) => number
type Set = (node: NodeRecord, value: number) => Fields | null | undefined

/** With auto-keyframing every layer of the edited timeline is animated by a change. */
function underRoot(ed: EditorController, node: NodeRecord): boolean {
  const timeline = timelineOf(ed, node.guid)
  return timeline?.layers?.some((layer) => layer.node === node.guid) ?? timeline?.root !== undefined
}

function edit(
  ed: EditorController,
  label: string,
  info: ChangeInfo,
  refs: readonly string[],
  axis: PanelAxis,
  get: Get,
  set: Set,
  next: (start: number) => number,
): void {
  const starts = startsOf(ed, label, info, refs)
  const moved = (starts && gestures.get(starts)) ?? { base: new Map(), keys: new Map() }
  if (starts) gestures.set(starts, moved)
  const { base } = moved
  const { timeUs, autoKeyframe } = motionUi(ed)
  const states = readFieldStates(ed, refs)
  ed.edit(label, info, () => {
    for (const node of readLayers(ed, refs)) {
      const start = get(starts?.get(node.guid) ?? node)
      let change = next(start) - start
      if (axis === 'rotation' && Math.abs(change) > 180) change -= 360 * Math.round(change / 360)
      const name = motionFieldOf(axis, states[node.guid])
      const tracked = (states[node.guid]?.[name]?.state ?? 'none') !== 'none'
      if (tracked || (autoKeyframe && underRoot(ed, node))) {
        moveKeyframe(ed, moved, node, axis, { type: 'PROPERTY', name }, tracked, timeUs, change)
        continue
      }
      if (!base.has(node.guid)) base.set(node.guid, get(node))
      const fields = set(node, (base.get(node.guid) ?? start) + change)
      if (fields) ed.engine.setProps([node.guid], fields)
    }
  })
}

function moveKeyframe(
  ed: EditorController,
  { keys }: Moved,
  node: NodeRecord,
  axis: PanelAxis,
  field: KeyframeField & { type: 'PROPERTY' },
  tracked: boolean,
  timeUs: number,
  change: number,
): void {
  const { guid } = node
  if (!keys.has(guid)) {
    if (!tracked && timeUs > 0) run(ed, 'MOTION_ADD_KEYFRAME', { nodes: [guid], field, timeUs: 0 })
    run(ed, 'MOTION_ADD_KEYFRAME', { nodes: [guid], field, timeUs })
    keys.set(guid, keyframeAt(ed, guid, field, timeUs))
  }
  const first = keys.get(guid)
  if (!first) return
  const value = movedValue(first.value, keyframeDelta(ed, node, axis, field.name, change))
  run(ed, 'MOTION_SET_KEYFRAMES', { edits: [{ id: first.id, value }] })
}

/** A change of the panel in the layer's own frame, which the groups around it may have turned. */
function keyframeDelta(
  ed: EditorController,
  node: NodeRecord,
  axis: PanelAxis,
  field: string,
  change: number,
) {
  if (axis === 'rotation') return { x: change, y: 0 }
  const whole = multiply(groupChain(ed, node), node.transform ?? IDENTITY)
  const { m00, m01, m10, m11 } = invert({ ...whole, m02: 0, m12: 0 })
  const [x, y] = axis === 'x' ? [m00 * change, m10 * change] : [m01 * change, m11 * change]
  return field === 'TRANSLATION_Y' ? { x: y, y: 0 } : { x, y }
}

/** The handlers of a position or rotation field while motion is edited: they move the keyframe at the playhead. */
export function motionPerLayer(
  ed: EditorController,
  label: string,
  refs: readonly string[],
  get: Get,
  set: Set,
  axis: PanelAxis,
  exit: (reason: ExitReason) => void,
): FieldHandlers {
  const write = (info: ChangeInfo, next: (start: number) => number) =>
    edit(ed, label, info, refs, axis, get, set, next)
  return {
    onChange: (value, info) => write(info, () => value),
    onStep: (delta) => write(FINAL('step'), (start) => start + delta),
    onExpression: (rule, info) => write(info, rule),
    onScrubBy: (offset, info) => write(info, (start) => scrubFrom(start, offset)),
    onCancel: () => cancelScrub(ed),
    onExit: exit,
  }
}
