/*
 * Reads the stroke settings of a layer and turns choices into engine commands. The readers of
 * dynamic and scatter settings spread a layer's own values over defaults, so a setting that is
 * missing still has a value. The setters pass layer ids and settings to the engine, and apart from
 * `setStrokeKind` they drop the result. The code for sides runs no command: `strokeSideOf` derives
 * the current choice from the weights, and `strokeSideFields` returns the fields that a caller has
 * to write for a new choice.
 */
import {
  type CommandResult,
  E_UNSUPPORTED,
  type NodeRecord,
  type Status,
} from '../../../../../engine/index.ts'
import { valueOrDefault } from '../../../../shared/document/default-values.ts'
import { canBeOpenPath } from '../../../../shared/document/layer-kinds.ts'
import {
  DYNAMIC_STROKE_DEFAULTS,
  type DynamicStroke,
  SCATTER_STROKE_DEFAULTS,
  type ScatterStroke,
} from '../../../../shared/look/option-ranges.ts'
import type { EditorController } from '../../controller/controller.ts'
import { type BrushEntry, lastUsedOrFirstBrush, rememberBrush } from './brushes.ts'

export type StrokeKind = 'BASIC' | 'DYNAMIC' | 'BRUSH'

/**
 * A brush wins over dynamic settings, so a layer that has both counts as `BRUSH`.
 */
export const strokeKindOf = (node: NodeRecord): StrokeKind =>
  node.strokeBrush ? 'BRUSH' : node.dynamicStrokeSettings ? 'DYNAMIC' : 'BASIC'

export const dynamicSettingsOf = (node: NodeRecord): DynamicStroke => ({
  ...DYNAMIC_STROKE_DEFAULTS,
  ...node.dynamicStrokeSettings,
})
/** Returns the scatter settings of a layer's stroke. Settings that the layer doesn't have come from its brush. */
export const scatterSettingsOf = ({ store }: EditorController, node: NodeRecord): ScatterStroke => ({
  ...SCATTER_STROKE_DEFAULTS,
  ...(node.strokeBrush && store.readNode(node.strokeBrush)?.scatterStrokeSettings),
  ...node.scatterStrokeSettings,
})
export const strokeBrushOf = (node: NodeRecord): string | null => node.strokeBrush || null
export const stretchDirectionOf = (node: NodeRecord): 'FORWARD' | 'BACKWARD' =>
  node.stretchStrokeSettings?.orientation === 'REVERSE' ? 'BACKWARD' : 'FORWARD'

/** Runs a command on layers. Inside an open edit, the command becomes part of that edit's undo step. */
const runEngineCommand = (
  ed: EditorController,
  ...args: Parameters<typeof ed.engine.runCommand>
): CommandResult => ed.engine.runCommand(...args)

export function setStrokeKind(ed: EditorController, layerIds: readonly string[], kind: StrokeKind): Status {
  if (kind === 'BRUSH') {
    // The command needs a definite brush, so this takes the one from `lastUsedOrFirstBrush`. If
    // there is none, no command runs and the layers stay as they are.
    const brush = lastUsedOrFirstBrush(ed)
    return brush
      ? runEngineCommand(ed, 'SET_STROKE_BRUSH', { refs: layerIds, brush: brush.guid ?? brush.builtin })
          .status
      : E_UNSUPPORTED
  }
  // A switch to dynamic sends a copy of the full defaults, whereas `setDynamicStrokeSetting` sends
  // a single setting with the same command.
  const dynamic = kind === 'DYNAMIC' ? { dynamic: { ...DYNAMIC_STROKE_DEFAULTS } } : {}
  return runEngineCommand(ed, 'SET_STROKE_KIND', { refs: layerIds, kind, ...dynamic }).status
}

export function applyStrokeBrush(ed: EditorController, refs: readonly string[], entry: BrushEntry): void {
  rememberBrush(ed, entry)
  runEngineCommand(ed, 'SET_STROKE_BRUSH', { refs, brush: entry.guid ?? entry.builtin })
}

export const setStretchBrushDirection = (
  ed: EditorController,
  layerIds: readonly string[],
  direction: 'FORWARD' | 'BACKWARD',
): void => void runEngineCommand(ed, 'SET_BRUSH_SETTINGS', { refs: layerIds, stretch: { direction } })

export const setScatterBrushSetting = (
  ed: EditorController,
  layerIds: readonly string[],
  setting: keyof ScatterStroke,
  value: number,
): void => void runEngineCommand(ed, 'SET_BRUSH_SETTINGS', { refs: layerIds, scatter: { [setting]: value } })

export const setDynamicStrokeSetting = (
  ed: EditorController,
  layerIds: readonly string[],
  setting: keyof DynamicStroke,
  value: number,
): void =>
  void runEngineCommand(ed, 'SET_STROKE_KIND', {
    refs: layerIds,
    kind: 'DYNAMIC',
    dynamic: { [setting]: value },
  })

// ---------------------------------------------------------------- stroke per side

export type StrokeSide = 'ALL' | 'TOP' | 'RIGHT' | 'BOTTOM' | 'LEFT' | 'CUSTOM'
const SIDES = ['TOP', 'RIGHT', 'BOTTOM', 'LEFT'] as const
export const SIDE_FIELD = {
  TOP: 'borderTopWeight',
  RIGHT: 'borderRightWeight',
  BOTTOM: 'borderBottomWeight',
  LEFT: 'borderLeftWeight',
} as const

export const sideWeight = (node: NodeRecord, side: keyof typeof SIDE_FIELD): number =>
  valueOrDefault(node, SIDE_FIELD[side])

/**
 * Gives a single side only if exactly one weight is above zero. Weights of 2, 0, 0, 0 give `TOP`;
 * 2, 0, 2, 0 give `CUSTOM`, and so do four zeros, because `first` is undefined then.
 */
export function strokeSideOf(node: NodeRecord): StrokeSide {
  if (!node.borderStrokeWeightsIndependent) return 'ALL'
  const [first, ...others] = SIDES.filter((side) => sideWeight(node, side) > 0)
  return first && others.length === 0 ? first : 'CUSTOM'
}

/**
 * Carries the visible weight over to the new choice. With side weights 2, 0, 4, 0, `ALL` gives a
 * `strokeWeight` of 4, `LEFT` gives 0, 0, 0, 4, and `CUSTOM` keeps the four weights.
 */
export function strokeSideFields(node: NodeRecord, side: StrokeSide): Record<string, unknown> {
  // the sides have weights of their own only if `borderStrokeWeightsIndependent` is set, otherwise `strokeWeight`
  // applies to all
  const ofSides = node.borderStrokeWeightsIndependent
    ? Math.max(...SIDES.map((each) => sideWeight(node, each)))
    : 0
  // If the four side weights are 0, the maximum is 0 too and `strokeWeight` is used instead, so
  // that choosing a side doesn't carry over a weight of 0 from the sides.
  const weight = ofSides || valueOrDefault(node, 'strokeWeight')
  if (side === 'ALL') return { borderStrokeWeightsIndependent: false, strokeWeight: weight }
  const weights = SIDES.map((each) => {
    // Side weights that are left on a layer without independent sides are ignored. A side without
    // a stored weight gets the common one, but a stored 0 stays 0.
    const own = node.borderStrokeWeightsIndependent ? (node[SIDE_FIELD[each]] ?? weight) : weight
    return [SIDE_FIELD[each], side === 'CUSTOM' ? own : each === side ? weight : 0]
  })
  return { borderStrokeWeightsIndependent: true, strokeWeight: weight, ...Object.fromEntries(weights) }
}

/** Whether a layer is a line or a vector path, which can have end points. */
export const canHaveEndPoints = (node: NodeRecord): boolean => canBeOpenPath(node.type)
export const isDashed = (node: NodeRecord): boolean => (node.dashPattern?.length ?? 0) > 0
