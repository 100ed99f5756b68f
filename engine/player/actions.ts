import { normalizeTypedUrl } from '../../src/shared/links.ts'
import { isElseBranch } from '../../src/shared/prototype/actions.ts'
import type { GUID, PrototypeAction, VariableData } from '../../src/shared/schema/index.ts'
import { guidKey, parseGuid } from '../../src/shared/schema/index.ts'
import { evaluateExpression, isTruthy, valueToText } from '../../src/shared/variables/expressions.ts'
import { idText, type Literal, toVariableData, type VarType } from '../../src/shared/variables/values.ts'
import { swapInstanceComponent } from '../components/commands/instances.ts'
import {
  componentSetOf,
  findComponentOrDefaultVariant,
  propertyOwnerOf,
} from '../components/main-components.ts'
import { contentOf } from '../components/property-values.ts'
import { valueContextAt } from '../components/visible-values.ts'
import type { DocNode } from '../doc/node.ts'
import { Refused } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { assetRegistryOf, type Variable } from '../variables/asset-registry.ts'
import {
  closeOverlay,
  goBack,
  navigateToScreen,
  openOverlay,
  swapOverlay,
  type UndoCallbacks,
} from './navigation.ts'
import { applyVariableModes } from './prepare-designs.ts'
import type { PrototypeRun } from './run.ts'
import { type OpenOverlay, screenStateOf } from './run-state.ts'
import { screenContaining } from './screens.ts'
import { scrollIntoView } from './scroll-animations.ts'
import { type TransitionStyle, transitionStyleOf } from './transition-types.ts'

/**
 * Performs the actions of an interaction in order. Conditions see the changes of earlier actions. An action whose layer
 * or value no longer exists is skipped. `undo` collects functions that revert the changes.
 */
export function performActions(
  run: PrototypeRun,
  source: Layer,
  actions: readonly PrototypeAction[],
  undo: UndoCallbacks = null,
) {
  for (const action of actions) {
    if (run.isOver) return
    performAction(run, source, action, undo)
  }
}

function performAction(run: PrototypeRun, source: Layer, action: PrototypeAction, undo: UndoCallbacks) {
  const move = () => transitionStyleOf(action, source)
  switch (action.connectionType) {
    case 'INTERNAL_NODE':
      return followConnection(run, source, action, undo)
    case 'BACK':
      return goBack(run, move(), undo)
    case 'CLOSE':
      return closeOverlay(run, source, move(), undo)
    case 'URL': {
      const url = normalizeTypedUrl(action.connectionURL ?? '')
      if (url) run.events.push({ type: 'OPEN_URL', url, newTab: !!action.openUrlInNewTab })
      return
    }
    case 'SET_VARIABLE': {
      const variable = assetRegistryOf(run.it.doc).variable(localIdOf(run, action.targetVariable?.id) ?? '')
      const value = variable && evaluateVariableValue(variable.type, action.targetVariableData, source)
      if (variable && value !== null && value !== undefined) setVariable(run, variable, value, undo)
      return
    }
    case 'SET_VARIABLE_MODE':
      return setVariableMode(run, source, action, undo)
    case 'CONDITIONAL': {
      const blocks = action.conditionalActions ?? []
      const chosen = blocks.find(({ condition }, i) =>
        // a block without a condition is the "else" branch if it is the last one; elsewhere it is unfinished and is
        // skipped
        condition ? isTruthy(evaluateExpression(condition, valueContextAt(source))) : isElseBranch(blocks, i),
      )
      if (chosen) performActions(run, source, chosen.actions ?? [], undo)
      return
    }
    case 'UPDATE_MEDIA_RUNTIME': {
      const { transitionNodeID, connectionURL } = action
      // an action that was pasted without its video has a URL but no layer, so it has no target and does nothing
      const isOther = transitionNodeID || connectionURL
      const target = isOther ? findNearestVisibleCopy(run, run.it.doc.node(transitionNodeID), source) : source
      if (target) run.media.performMediaAction(target, action)
    }
  }
}

/**
 * Returns the document's own id for a variable or collection. If the reference has a library key instead, returns the
 * id of the local copy.
 */
function localIdOf(
  run: PrototypeRun,
  ref: { guid?: GUID; assetRef?: { key?: string } } | undefined,
): string | null {
  const own = ref?.guid && guidKey(ref.guid)
  if (own && run.it.doc.node(own)) return own
  const key = ref?.assetRef?.key
  return (key && assetRegistryOf(run.it.doc).libraryCopyOf(key)?.key) || null
}

// ---------------------------------------------------------------- navigation and overlays

function followConnection(run: PrototypeRun, source: Layer, action: PrototypeAction, undo: UndoCallbacks) {
  const target = run.it.doc.node(action.transitionNodeID)
  if (!target) {
    if (action.transitionNodeID) run.it.doc.noteMissing(action.transitionNodeID)
    return
  }
  const move = transitionStyleOf(action, source)
  switch (action.navigationType ?? 'NAVIGATE') {
    case 'SWAP_STATE':
      return changeVariant(run, source, target, move, undo)
    case 'SCROLL_TO': {
      const layer = findNearestVisibleCopy(run, target, source)
      if (layer) scrollIntoView(run, layer, action.extraScrollOffset ?? { x: 0, y: 0 }, move)
      return
    }
  }
  const design = target.page && screenContaining(target)
  if (!design) return
  switch (action.navigationType) {
    case 'OVERLAY':
      return openOverlay(run, createPositionedOverlay(run, design, source, action), move, undo)
    case 'SWAP':
      return swapOverlay(run, source, createPositionedOverlay(run, design, source, action), move, undo)
  }
  const flags = {
    preserveScroll: action.transitionPreserveScroll,
    resetScroll: action.transitionResetScrollPosition,
    resetStates: action.transitionResetInteractiveComponents,
    resetMedia: action.transitionResetVideoPosition,
  }
  navigateToScreen(run, design.key, move, flags, undo)
}

/**
 * Returns an overlay with its position on the canvas. A manually positioned overlay keeps its distance to the layer
 * that opens it, or to the visible part of the design if the design itself opens it.
 */
function createPositionedOverlay(
  run: PrototypeRun,
  { key }: DocNode,
  source: Layer,
  action: PrototypeAction,
): OpenOverlay {
  const { box, scale } = run.area
  const shown = run.visibleScreenOf(source)
  const corner = shown?.node === source ? shown : run.canvasPositionOf(source)
  const { x = 0, y = 0 } = action.overlayRelativePosition ?? {}
  return {
    id: key,
    source: source.id,
    x: (corner.x - box.x) / scale + x,
    y: (corner.y - box.y) / scale + y,
  }
}

/**
 * Returns the visible layer to which an action's target refers. Actions inside an instance refer to layers of the main
 * component. For them, this returns the corresponding layer in the nearest instance around `source`.
 */
function findNearestVisibleCopy(run: PrototypeRun, target: DocNode | null, source: Layer): Layer | null {
  if (!target) return null
  if (run.visibleScreenOf(target)) return target
  const find = (layer: Layer): Layer | null => {
    if (layer.node === target) return layer
    for (const child of layer.children) {
      const found = find(child)
      if (found) return found
    }
    return null
  }
  for (let up: Layer | null = source; up && up.node.type !== 'CANVAS'; up = up.parent) {
    const found =
      up.node.type === 'INSTANCE' || !up.parent || up.parent.node.type === 'CANVAS' ? find(up) : null
    if (found) return found
  }
  return null
}

// ---------------------------------------------------------------- variants, variables and modes

function changeVariant(
  run: PrototypeRun,
  source: Layer,
  target: DocNode,
  transition: TransitionStyle | null,
  undo: UndoCallbacks,
) {
  const variant = findComponentOrDefaultVariant(run.it.doc, target.key)
  if (!variant) return
  const set = propertyOwnerOf(variant)
  let instance: Layer | null = source
  for (; instance; instance = instance.parent) {
    const shown = contentOf(instance)?.main.node
    if (shown && componentSetOf(shown) === set) break
  }
  if (instance) showVariant(run, instance, variant, transition, undo)
}

export function showVariant(
  run: PrototypeRun,
  instance: Layer,
  variant: DocNode,
  transition: TransitionStyle | null,
  undo: UndoCallbacks = null,
) {
  const design = run.visibleScreenOf(instance)?.id
  const before = contentOf(instance)?.main.node
  if (!design || before === variant) return
  const { states } = screenStateOf(run.state, design)
  const stateBefore = states[instance.id]
  const smart = transition?.type === 'SMART_ANIMATE'
  const seen = smart ? run.takeSceneSnapshot() : null
  const old = transition && !smart ? run.snapshotOf(instance) : null
  let made: ReturnType<typeof run.runChanges.write> = null
  try {
    // changes that will be reverted, such as those of a hover, must stay separate, so they aren't merged with earlier
    // ones
    const key = undo ? undefined : `state ${instance.id}`
    made = run.runChanges.write({ what: 'state', design, layer: instance.id, key }, () =>
      swapInstanceComponent(run.it, instance, variant),
    )
  } catch (error) {
    // the variant contains this component, so the instance would contain itself
    if (error instanceof Refused) return
    throw error
  }
  states[instance.id] = variant.key
  run.onVariantShown(instance)
  run.changed()
  if (seen) run.animateChangesSince(seen, transition!)
  if (old) run.layerAnimations.crossfadeLayer(old, instance, transition!)
  undo?.push(() => {
    const now = run.it.doc.layer(instance.id)
    if (!made || !now || contentOf(now)?.main.node !== variant) return
    const shown = smart ? run.takeSceneSnapshot() : null
    const last = transition && !smart ? run.snapshotOf(now) : null
    run.runChanges.revertChange(made)
    if (stateBefore === undefined) delete states[instance.id]
    else states[instance.id] = stateBefore
    run.onVariantShown(now)
    run.changed()
    if (shown) run.animateChangesSince(shown, transition!)
    if (last) run.layerAnimations.crossfadeLayer(last, now, transition!)
  })
}

/**
 * Evaluates an action's value for a variable. Text variables also accept numbers and booleans, as readable text. Other
 * mismatches of type return null.
 */
function evaluateVariableValue(type: VarType, data: VariableData | undefined, source: Layer): Literal | null {
  const value = evaluateExpression(data, valueContextAt(source))
  if (type === 'STRING')
    return value === null ? null : typeof value === 'string' ? value : valueToText(value) || null
  return isValueOf(type, value) ? value : null
}

const KINDS: Readonly<Record<VarType, string>> = {
  STRING: 'string',
  BOOLEAN: 'boolean',
  FLOAT: 'number',
  TIMING: 'number',
  COLOR: 'object',
  EASING: 'object',
}
export const isValueOf = (type: VarType, value: unknown): value is Literal =>
  value !== null && typeof value === KINDS[type]

/**
 * Sets a variable for the rest of the run. The value is set in every mode, so that switching modes doesn't reset a
 * counter.
 */
export function setVariable(
  run: PrototypeRun,
  variable: Variable,
  value: Literal,
  undo: UndoCallbacks = null,
) {
  const { doc } = run.it
  const { variables } = run.state
  const before = variables[variable.id]
  const registry = assetRegistryOf(doc)
  const variableData = toVariableData(variable.type, { kind: 'literal', value })
  const modes = registry.collection(variable.collection)?.modes ?? []
  const key = undo ? undefined : `variable ${variable.id}`
  const made = run.runChanges.write({ what: 'variable', key }, (write) => {
    const entries = modes.map(({ id }) => ({ modeID: parseGuid(id), variableData }))
    write.set(doc.node(variable.id)!, { variableDataValues: { entries } })
    for (const node of registry.overridesOf(variable.id)) {
      const own = node.rec.variableDataValues?.entries ?? []
      write.set(node, { variableDataValues: { entries: own.map((entry) => ({ ...entry, variableData })) } })
    }
  })
  variables[variable.id] = value
  run.changed()
  undo?.push(() => {
    if (variables[variable.id] !== value) return
    if (before === undefined) delete variables[variable.id]
    else variables[variable.id] = before
    if (made) run.runChanges.revertChange(made)
    run.changed()
  })
}

function setVariableMode(run: PrototypeRun, source: Layer, action: PrototypeAction, undo: UndoCallbacks) {
  const { modes } = run.state
  const set = action.variableSetTargetExtensionId ?? action.targetVariableSetID
  const collection = localIdOf(run, set ?? { assetRef: { key: action.targetVariableSetKey } })
  const mode = idText(action.targetVariableModeID)
  const known = collection && assetRegistryOf(run.it.doc).collection(collection)
  if (!known || !mode || !known.modes.some(({ id }) => id === mode)) return
  const before = modes[collection]
  modes[collection] = mode
  run.prepareScene()
  // Later actions read variables from the design that contains their layer. If an earlier action has already left that
  // design, its variable modes must be updated here.
  const home = screenContaining(source.node)
  if (home && !run.visibleScreenOf(source)) applyVariableModes(run, run.screenIdOf(home))
  run.changed()
  undo?.push(() => {
    if (modes[collection] !== mode) return
    if (before === undefined) delete modes[collection]
    else modes[collection] = before
    run.prepareScene()
    run.changed()
  })
}
