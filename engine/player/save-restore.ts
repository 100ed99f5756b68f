/*
 * Turns the state of a prototype run into JSON, and applies such JSON to a run. Restoring checks
 * the text, resets the run, and then applies variables, modes, the state of each screen, the
 * history and finally the current scene. Values of the wrong shape, or that name a missing screen,
 * variable or mode, are dropped one by one, so the rest still applies. Restoring a screen's state
 * can replace the current screen, which is why the scene comes last.
 */
import { componentSetOf } from '../components/main-components.ts'
import { contentOf } from '../components/property-values.ts'
import type { DocNode } from '../doc/node.ts'
import { E_INVALID, OK, type Status } from '../engine.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { isValueOf, setVariable, showVariant } from './actions.ts'
import type { PrototypeRun } from './run.ts'
import { type OpenOverlay, type Pair, type RunState, type Scene, screenStateOf } from './run-state.ts'

/** Returns the state of a run as text, from which another run can continue. Passwords aren't included. */
export function serializeRun({ it, state }: PrototypeRun): string {
  const { passwordVariables } = assetRegistryOf(it.doc)
  const variables = Object.fromEntries(
    Object.entries(state.variables).filter(([id]) => !passwordVariables.has(id)),
  )
  // `variables` must follow the spread, so that the filtered copy replaces the full one.
  return JSON.stringify({ ...state, variables })
}

/** Restores a saved state. Parts that refer to deleted layers are skipped. Invalid text changes nothing. */
export function restoreRun(run: PrototypeRun, serializedState: string): Status {
  const kept = parseSavedState(serializedState)
  if (!kept) return E_INVALID
  const { doc } = run.it
  // Reset only once the text has been accepted; a rejected text has to leave the run as it was.
  run.reset()
  for (const [id, value] of entriesOrEmpty(kept.variables)) {
    const variable = assetRegistryOf(doc).variable(id)
    // The variable may have been deleted or changed its type since the save, so the value is
    // checked against its present type.
    if (variable && isValueOf(variable.type, value)) setVariable(run, variable, value)
  }
  for (const [id, mode] of entriesOrEmpty(kept.modes)) {
    const collection = assetRegistryOf(doc).collection(id)
    if (collection?.modes.some((each) => each.id === mode)) run.state.modes[id] = mode as string
  }
  // A screen counts only if it is still on the page of this run. The first test keeps a node
  // without a page from matching.
  const lives = (id: unknown): id is string =>
    typeof id === 'string' && !!doc.node(id)?.page && doc.node(id)!.page === run.page
  for (const [id, design] of entriesOrEmpty(kept.designs))
    if (lives(id)) restoreScreenState(run, id, (design ?? {}) as object)
  // Without its screen a scene is dropped as a whole, but a missing overlay is only left out of
  // the list.
  const scene = (from: unknown): Scene | null => {
    const { screen, overlays } = (from ?? {}) as Partial<Scene>
    if (!lives(screen)) return null
    return { screen, overlays: arrayOrEmpty(overlays).flatMap((each) => parseOverlay(each, lives)) }
  }
  run.state.history = arrayOrEmpty(kept.history).flatMap((each) => scene(each) ?? [])
  // If the current screen is gone, the latest remaining history entry takes its place. It is
  // popped, so that going back doesn't lead to the same scene. With history [A, B] and a deleted
  // current screen, B is shown and [A] remains.
  const now = scene(kept) ?? run.state.history.pop() ?? { screen: run.state.start, overlays: [] }
  run.state.screen = now.screen
  run.state.overlays = now.overlays
  run.prepareScene()
  run.media.restoreVideoTimes()
  run.changed()
  return OK
}

function parseSavedState(text: string): Partial<RunState> | null {
  try {
    const kept = JSON.parse(text) as Partial<RunState> | null
    // An array also passes the `typeof` test, but has no `v` and is rejected here.
    return kept && typeof kept === 'object' && kept.v === 1 ? kept : null
  } catch {
    return null
  }
}

const entriesOrEmpty = (from: unknown): [string, unknown][] =>
  from && typeof from === 'object' ? Object.entries(from) : []
const arrayOrEmpty = (from: unknown): unknown[] => (Array.isArray(from) ? from : [])
/**
 * `Number.isFinite` doesn't convert, so `["1", 2]` and `[null, 0]` are both refused.
 */
const isPair = (value: unknown): value is Pair =>
  Array.isArray(value) && value.length === 2 && value.every(Number.isFinite)

/**
 * Returns a list of none or one, which lets `flatMap` drop invalid overlays.
 */
function parseOverlay(savedOverlay: unknown, screenExists: (id: unknown) => boolean): OpenOverlay[] {
  const { id, source, x, y } = (savedOverlay ?? {}) as Partial<OpenOverlay>
  if (!id || !screenExists(id) || !isPair([x, y])) return []
  return [{ id, source: typeof source === 'string' ? source : null, x: x!, y: y! }]
}

/**
 * Restores the variants and typed texts of a screen or overlay. Only visible layers can be changed, so it is briefly
 * made the current screen.
 */
function restoreScreenState(
  run: PrototypeRun,
  screenId: string,
  savedState: Partial<Record<'scrolls' | 'states' | 'texts' | 'media', unknown>>,
) {
  const { doc } = run.it
  const own = screenStateOf(run.state, screenId)
  // Scrolls and media are plain data in the state, so they need no visible screen.
  for (const [layer, at] of entriesOrEmpty(savedState.scrolls)) if (isPair(at)) own.scrolls[layer] = at
  for (const [layer, media] of entriesOrEmpty(savedState.media)) {
    const { time, playing, muted } = (media ?? {}) as Record<string, unknown>
    if (Number.isFinite(time)) own.media[layer] = { time: time as number, playing: !!playing, muted: !!muted }
  }
  const [states, texts] = [entriesOrEmpty(savedState.states), entriesOrEmpty(savedState.texts)]
  // Returns before the current screen is replaced, as nothing is left that needs visible layers.
  if (!states.length && !texts.length) return
  run.state.screen = screenId
  run.state.overlays = []
  run.prepareScene()
  // Variants come before texts, because a typed text may belong to a field that exists only in the
  // restored variant.
  for (const [layer, variant] of states) {
    const instance = doc.layer(layer)
    const target = doc.node(variant as string)
    const shown = instance && contentOf(instance)?.main.node
    if (shown && target && componentSetOf(shown) === componentSetOf(target as DocNode))
      showVariant(run, instance, target, null)
  }
  for (const [layer, text] of texts) {
    const field = doc.layer(layer)
    if (field && run.fields.isField(field) && typeof text === 'string') run.fields.setFieldText(field, text)
  }
}
