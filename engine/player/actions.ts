import { completeUrl } from '../../src/shared/links.ts'
import { isElseBranch } from '../../src/shared/prototype/actions.ts'
import type { GUID, PrototypeAction, VariableData } from '../../src/shared/schema/index.ts'
import { guidKey, parseGuid } from '../../src/shared/schema/index.ts'
import { evaluateExpression, isTruthy, valueToText } from '../../src/shared/variables/expressions.ts'
import { idText, type Literal, toVariableData, type VarType } from '../../src/shared/variables/values.ts'
import { contentOf } from '../components/assigned.ts'
import { swapTo } from '../components/commands/instances.ts'
import { valuesAt } from '../components/instances.ts'
import { definerOf, familyOf, mainOf } from '../components/mains.ts'
import type { DocNode } from '../doc/node.ts'
import { Refused } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { shelfOf, type Variable } from '../variables/shelf.ts'
import { scrollInto } from './glides.ts'
import { type Move, moveOf } from './moves.ts'
import { chooseModes } from './prepare.ts'
import type { Run } from './run.ts'
import { back, closeOverlay, navigate, openOverlay, swapOverlay, type Undo } from './scenes.ts'
import { designAround } from './screens.ts'
import { designState, type OpenOverlay } from './state.ts'

/**
 * Performs the actions of an interaction in order. Conditions see the changes of earlier actions. An action whose layer
 * or value no longer exists is skipped. `undo` collects functions that revert the changes.
 */
export function perform(run: Run, source: Layer, actions: readonly PrototypeAction[], undo: Undo = null) {
  for (const action of actions) {
    if (run.isOver) return
    performAction(run, source, action, undo)
  }
}

function performAction(run: Run, source: Layer, action: PrototypeAction, undo: Undo) {
  const move = () => moveOf(action, source)
  switch (action.connectionType) {
    case 'INTERNAL_NODE':
      return followConnection(run, source, action, undo)
    case 'BACK':
      return back(run, move(), undo)
    case 'CLOSE':
      return closeOverlay(run, source, move(), undo)
    case 'URL': {
      const url = completeUrl(action.connectionURL ?? '')
      if (url) run.events.push({ type: 'OPEN_URL', url, newTab: !!action.openUrlInNewTab })
      return
    }
    case 'SET_VARIABLE': {
      const variable = shelfOf(run.it.doc).variable(localIdOf(run, action.targetVariable?.id) ?? '')
      const value = variable && convertedValueFor(variable.type, action.targetVariableData, source)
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
        condition ? isTruthy(evaluateExpression(condition, valuesAt(source))) : isElseBranch(blocks, i),
      )
      if (chosen) perform(run, source, chosen.actions ?? [], undo)
      return
    }
    case 'UPDATE_MEDIA_RUNTIME': {
      const { transitionNodeID, connectionURL } = action
      // an action that was pasted without its video has a URL but no layer, so it has no target and does nothing
      const isOther = transitionNodeID || connectionURL
      const target = isOther ? nearestShownCopy(run, run.it.doc.node(transitionNodeID), source) : source
      if (target) run.media.act(target, action)
    }
  }
}

/**
 * Returns the document's own id for a variable or collection. If the reference has a library key instead, returns the
 * id of the local copy.
 */
function localIdOf(run: Run, ref: { guid?: GUID; assetRef?: { key?: string } } | undefined): string | null {
  const own = ref?.guid && guidKey(ref.guid)
  if (own && run.it.doc.node(own)) return own
  const key = ref?.assetRef?.key
  return (key && shelfOf(run.it.doc).copyOf(key)?.key) || null
}

// ---------------------------------------------------------------- navigation and overlays

function followConnection(run: Run, source: Layer, action: PrototypeAction, undo: Undo) {
  const target = run.it.doc.node(action.transitionNodeID)
  if (!target) {
    if (action.transitionNodeID) run.it.doc.lacks(action.transitionNodeID)
    return
  }
  const move = moveOf(action, source)
  switch (action.navigationType ?? 'NAVIGATE') {
    case 'SWAP_STATE':
      return changeVariant(run, source, target, move, undo)
    case 'SCROLL_TO': {
      const layer = nearestShownCopy(run, target, source)
      if (layer) scrollInto(run, layer, action.extraScrollOffset ?? { x: 0, y: 0 }, move)
      return
    }
  }
  const design = target.page && designAround(target)
  if (!design) return
  switch (action.navigationType) {
    case 'OVERLAY':
      return openOverlay(run, positionedOverlay(run, design, source, action), move, undo)
    case 'SWAP':
      return swapOverlay(run, source, positionedOverlay(run, design, source, action), move, undo)
  }
  const flags = {
    preserveScroll: action.transitionPreserveScroll,
    resetScroll: action.transitionResetScrollPosition,
    resetStates: action.transitionResetInteractiveComponents,
    resetMedia: action.transitionResetVideoPosition,
  }
  navigate(run, design.key, move, flags, undo)
}

/**
 * Returns an overlay with its position on the canvas. A manually positioned overlay keeps its distance to the layer
 * that opens it, or to the visible part of the design if the design itself opens it.
 */
function positionedOverlay(run: Run, { key }: DocNode, source: Layer, action: PrototypeAction): OpenOverlay {
  const { box, scale } = run.area
  const shown = run.shownAround(source)
  const corner = shown?.node === source ? shown : run.cornerOf(source)
  const { x = 0, y = 0 } = action.overlayRelativePosition ?? {}
  return {
    id: key,
    source: source.id,
    x: (corner.x - box.x) / scale + x,
    y: (corner.y - box.y) / scale + y,
  }
}

/**
 * Returns the layer on show that an action's target stands for. Actions inside an instance refer to layers of the main
 * component; they mean the same layer in the nearest instance around `source`.
 */
function nearestShownCopy(run: Run, target: DocNode | null, source: Layer): Layer | null {
  if (!target) return null
  if (run.shownAround(target)) return target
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

function changeVariant(run: Run, source: Layer, target: DocNode, move: Move | null, undo: Undo) {
  const variant = mainOf(run.it.doc, target.key)
  if (!variant) return
  const set = definerOf(variant)
  let instance: Layer | null = source
  for (; instance; instance = instance.parent) {
    const shown = contentOf(instance)?.main.node
    if (shown && familyOf(shown) === set) break
  }
  if (instance) showVariant(run, instance, variant, move, undo)
}

export function showVariant(
  run: Run,
  instance: Layer,
  variant: DocNode,
  move: Move | null,
  undo: Undo = null,
) {
  const design = run.shownAround(instance)?.id
  const before = contentOf(instance)?.main.node
  if (!design || before === variant) return
  const { states } = designState(run.state, design)
  const stateBefore = states[instance.id]
  const smart = move?.type === 'SMART_ANIMATE'
  const seen = smart ? run.note() : null
  const old = move && !smart ? run.still(instance) : null
  let made: ReturnType<typeof run.writes.write> = null
  try {
    // changes that will be reverted, such as those of a hover, aren't merged with earlier ones
    const key = undo ? undefined : `state ${instance.id}`
    made = run.writes.write({ what: 'state', design, layer: instance.id, key }, () =>
      swapTo(run.it, instance, variant),
    )
  } catch (error) {
    // the variant contains this component, so the instance would contain itself
    if (error instanceof Refused) return
    throw error
  }
  states[instance.id] = variant.key
  run.showsAnew(instance)
  run.changed()
  if (seen) run.morph(seen, move!)
  if (old) run.motions.dissolve(old, instance, move!)
  undo?.push(() => {
    const now = run.it.doc.layer(instance.id)
    if (!made || !now || contentOf(now)?.main.node !== variant) return
    const shown = smart ? run.note() : null
    const last = move && !smart ? run.still(now) : null
    run.writes.takeBack(made)
    if (stateBefore === undefined) delete states[instance.id]
    else states[instance.id] = stateBefore
    run.showsAnew(now)
    run.changed()
    if (shown) run.morph(shown, move!)
    if (last) run.motions.dissolve(last, now, move!)
  })
}

/**
 * Evaluates an action's value for a variable. Text variables also accept numbers and booleans, as readable text. Other
 * mismatches of type return null.
 */
function convertedValueFor(type: VarType, data: VariableData | undefined, source: Layer): Literal | null {
  const value = evaluateExpression(data, valuesAt(source))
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
export function setVariable(run: Run, variable: Variable, value: Literal, undo: Undo = null) {
  const { doc } = run.it
  const { variables } = run.state
  const before = variables[variable.id]
  const shelf = shelfOf(doc)
  const variableData = toVariableData(variable.type, { kind: 'literal', value })
  const modes = shelf.collection(variable.collection)?.modes ?? []
  const key = undo ? undefined : `variable ${variable.id}`
  const made = run.writes.write({ what: 'variable', key }, (write) => {
    const entries = modes.map(({ id }) => ({ modeID: parseGuid(id), variableData }))
    write.set(doc.node(variable.id)!, { variableDataValues: { entries } })
    for (const node of shelf.overridesOf(variable.id)) {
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
    if (made) run.writes.takeBack(made)
    run.changed()
  })
}

function setVariableMode(run: Run, source: Layer, action: PrototypeAction, undo: Undo) {
  const { modes } = run.state
  const set = action.variableSetTargetExtensionId ?? action.targetVariableSetID
  const collection = localIdOf(run, set ?? { assetRef: { key: action.targetVariableSetKey } })
  const mode = idText(action.targetVariableModeID)
  const known = collection && shelfOf(run.it.doc).collection(collection)
  if (!known || !mode || !known.modes.some(({ id }) => id === mode)) return
  const before = modes[collection]
  modes[collection] = mode
  run.prepare()
  // later actions read variables from the design that contains their layer, even if an earlier action has already left
  // it
  const home = designAround(source.node)
  if (home && !run.shownAround(source)) chooseModes(run, run.idOf(home))
  run.changed()
  undo?.push(() => {
    if (modes[collection] !== mode) return
    if (before === undefined) delete modes[collection]
    else modes[collection] = before
    run.prepare()
    run.changed()
  })
}
