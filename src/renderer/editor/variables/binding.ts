import type { Paint } from '../../../shared/schema/index.ts'
import type { Literal } from '../../../shared/variables/values.ts'
import type { EditorController } from '../controller/controller.ts'
import { tryEngineCommand } from './engine-commands.ts'
import { localAssets } from './variable-index.ts'

const bindOrDetach = (
  ed: EditorController,
  refs: readonly string[],
  target: string,
  variable: string | null,
): boolean =>
  variable
    ? tryEngineCommand(ed, 'BIND_VARIABLE', { refs, target, variable })
    : tryEngineCommand(ed, 'DETACH_VARIABLE', { refs, target })

const undoLabelFor = (variable: string | null) => (variable ? 'Apply variable' : 'Detach variable')

/** Binds fields of layers to a variable, or detaches them if `variableId` is null. This is one undo step. */
export function bindVariable(
  ed: EditorController,
  layerIds: readonly string[],
  fields: string | readonly string[],
  variableId: string | null,
): void {
  ed.batch(undoLabelFor(variableId), () => {
    for (const field of typeof fields === 'string' ? [fields] : fields)
      bindOrDetach(ed, layerIds, field, variableId)
  })
}

const WHITE: Paint = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true }

/**
 * Binds the colour of a paint to a variable, or detaches it if `variableId` is null. With `replacesAllPaints`, all
 * other paints of the layer are removed. If `paintIndex` is after the last paint, a new paint is added.
 */
export function bindPaintColor(
  ed: EditorController,
  layerIds: readonly string[],
  field: 'fillPaints' | 'strokePaints',
  paintIndex: number,
  variableId: string | null,
  replacesAllPaints = false,
): void {
  if (variableId && localAssets(ed).lookup.variable(variableId)?.type !== 'COLOR') return
  ed.batch(undoLabelFor(variableId), () => {
    if (variableId && replacesAllPaints) ed.engine.setProps(layerIds, { [field]: [WHITE] })
    for (const ref of layerIds) {
      const count = ed.engine.readNode(ref, { fields: [field] })?.[field]?.length ?? 0
      const at = replacesAllPaints ? 0 : Math.min(paintIndex, count)
      if (variableId || at < count) bindOrDetach(ed, [ref], `${field}[${at}].color`, variableId)
    }
  })
}

/** Binds a property of an effect to a variable. `property` is "color" or "radius", for example. */
export const bindEffectVariable = (
  ed: EditorController,
  layerIds: readonly string[],
  effectIndex: number,
  property: string,
  variableId: string | null,
): boolean => bindOrDetach(ed, layerIds, `effects[${effectIndex}].${property}`, variableId)

/**
 * Binds a component property of an instance to a variable. If `variableId` is null, removes the binding, so that the
 * property has a fixed value again.
 */
export const bindComponentProperty = (
  ed: EditorController,
  instanceId: string,
  property: string,
  variableId: string | null,
): boolean => bindOrDetach(ed, [instanceId], `componentProperties.${property}`, variableId)

/** Sets the variable mode of layers. If `modeId` is null, they inherit the mode from their parents again. */
export const setVariableMode = (
  ed: EditorController,
  layerIds: readonly string[],
  collectionId: string,
  modeId: string | null,
): boolean =>
  tryEngineCommand(ed, 'SET_VARIABLE_MODE', { refs: layerIds, collection: collectionId, mode: modeId ?? '' })

/**
 * Returns the ids of the collections for which a mode is set directly on at least one of the layers. The modes of all
 * other collections are inherited from the parent.
 */
const explicitModes = ({ engine }: EditorController, refs: readonly string[]): Set<string> =>
  new Set(
    refs.flatMap((ref) =>
      engine.variableModes(ref).flatMap((mode) => (mode.explicitModeId === null ? [] : mode.collectionId)),
    ),
  )

/**
 * Maximum number of layers that `hasExplicitModes` checks. It must be fast, because it is called whenever a menu is
 * opened.
 */
const MAX_CHECKED_LAYERS = 200
export const hasExplicitModes = (ed: EditorController, refs: readonly string[]): boolean =>
  refs.slice(0, MAX_CHECKED_LAYERS).some((ref) => explicitModes(ed, [ref]).size > 0)

/** Makes layers inherit all variable modes from their parents again, as one undo step. */
export function resetVariableModes(ed: EditorController, layerIds: readonly string[]): void {
  ed.batch('Reset variable modes', () => {
    for (const collection of explicitModes(ed, layerIds)) setVariableMode(ed, layerIds, collection, null)
  })
}

/** The variable mode of a layer in one collection. */
export interface LayerMode {
  /** Id of the mode that applies to the layer. */
  mode: string
  /** Whether the mode was chosen for the layer itself, instead of being inherited from its parent. */
  explicit: boolean
  /** Id of the mode that would apply without the layer's own choice. */
  inherited: string
}

export function variableModesOfLayer(ed: EditorController, layerId: string): Map<string, LayerMode> {
  const { engine } = ed
  const node = engine.readNode(layerId, { fields: ['parentIndex'] })
  const parent = node && node.type !== 'CANVAS' ? node.parentIndex?.guid : null
  const above = new Map(
    (parent ? engine.variableModes(parent) : []).map((each) => [each.collectionId, each.resolvedModeId]),
  )
  const { lookup } = localAssets(ed)
  return new Map(
    engine.variableModes(layerId).map(({ collectionId, resolvedModeId, explicitModeId }) => {
      const explicit = explicitModeId !== null
      const usual = lookup.collection(collectionId)?.defaultMode ?? resolvedModeId
      const inherited = explicit ? (above.get(collectionId) ?? usual) : resolvedModeId
      return [collectionId, { mode: resolvedModeId, explicit, inherited }]
    }),
  )
}

/**
 * Returns the value that a variable has in the variable modes of a layer. Without a layer, the first mode of each
 * collection applies.
 */
export const variableValueOnLayer = (ed: EditorController, variable: string, ref?: string): Literal | null =>
  ed.engine.resolveVariable(variable, ref) as Literal | null
