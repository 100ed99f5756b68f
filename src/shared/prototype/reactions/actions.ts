/*
 * Converts the actions of prototype interactions from input records to their stored form and back.
 * On the way in, reactionActionToDocument resolves aliases, checks the type and hands the record
 * to the parser for that type; conditional blocks lead back to it for their nested actions.
 * Problems don't stop the conversion: they are added to the shared errors list with the path of
 * the value, and a fallback is returned, so a caller has to look at errors before using the
 * result. Settings of an overlay belong to the destination frame and are therefore collected in
 * context.overlays, apart from the action. The way back reports no errors and fills gaps with
 * defaults.
 */
import { parseColorValue } from '../../design/tool-colors.ts'
import {
  type EngineConditionalActions,
  type EnginePrototypeAction,
  type GuidText,
  type MediaAction,
  MODEL,
  type NavigationType,
  type OverlayPositionType,
} from '../../schema/index.ts'
import { isScreen } from '../screens.ts'
import {
  type ConversionContext,
  type FoundLayer,
  type InputRecord,
  isInputRecord,
  isProvided,
  normalizeLayerId,
  type OverlaySettingsWrite,
  parseOptionalBoolean,
  parseOptionalVector,
  reportUnknownKeys,
  toJsonText,
  toUpperCaseText,
  variableReference,
  variableReferenceText,
} from './read-values.ts'
import { transitionFromDocument, transitionToDocument } from './transitions.ts'
import { variableDataFromDocument, variableDataToDocument } from './values.ts'

/**
 * CHANGE_TO is stored as SWAP_STATE; the other four have the same name in the document.
 */
type Navigation = 'NAVIGATE' | 'CHANGE_TO' | 'SCROLL_TO' | 'OVERLAY' | 'SWAP'
/**
 * Has to list the same names as the type above, because parseNavigationAction casts to Navigation
 * on the strength of this list.
 */
export const NAVIGATIONS: readonly string[] = ['NAVIGATE', 'CHANGE_TO', 'SCROLL_TO', 'OVERLAY', 'SWAP']
/**
 * Only these two accept overlay settings, and their destination has to be a screen, as for
 * NAVIGATE.
 */
const OPENS_OVERLAY: readonly string[] = ['OVERLAY', 'SWAP']
/**
 * Read from the schema, so the accepted names and the error messages follow it without a second
 * list.
 */
export const MEDIA_ACTIONS = [...MODEL.definition('MediaAction').byName.keys()]
export const OVERLAY_POSITIONS = [...MODEL.definition('OverlayPositionType').byName.keys()]

/**
 * Maps input keys to stored fields and serves both directions. The satisfies clause makes a
 * misspelt field a type error while the exact names stay known.
 */
const FLAGS = {
  preserveScrollPosition: 'transitionPreserveScroll',
  resetScrollPosition: 'transitionResetScrollPosition',
  resetInteractiveComponents: 'transitionResetInteractiveComponents',
  resetVideoPosition: 'transitionResetVideoPosition',
} as const satisfies Record<string, keyof EnginePrototypeAction>

/**
 * Fields shared by all types that lead to a layer. Only NODE also takes navigation, since the
 * other types say it in their name.
 */
const NODE = [
  ...['destinationId', 'transition', ...Object.keys(FLAGS)],
  ...['overlayRelativePosition', 'extraScrollOffset', 'overlay'],
]
/** The fields that each type of action accepts. */
const ACTION_TYPES: Readonly<Record<string, readonly string[]>> = {
  NODE: [...NODE, 'navigation'],
  NAVIGATE: NODE,
  CHANGE_TO: NODE,
  SCROLL_TO: NODE,
  OPEN_OVERLAY: NODE,
  SWAP_OVERLAY: NODE,
  BACK: ['transition'],
  CLOSE: ['transition'],
  URL: ['url', 'openInNewTab'],
  SET_VARIABLE: ['variableId', 'variableValue', 'value'],
  SET_VARIABLE_MODE: ['variableCollectionId', 'variableModeId'],
  CONDITIONAL: ['conditionalBlocks'],
  UPDATE_MEDIA_RUNTIME: ['destinationId', 'mediaAction', 'amountToSkip', 'newTimestamp'],
  // An action whose kind the user hasn't chosen yet.
  NONE: [],
}
/**
 * Each alias has to point to a key of ACTION_TYPES, because the type check runs after the
 * replacement.
 */
const ACTION_ALIASES: Readonly<Record<string, string>> = {
  OVERLAY: 'OPEN_OVERLAY',
  SWAP: 'SWAP_OVERLAY',
  CLOSE_OVERLAY: 'CLOSE',
  OPEN_URL: 'URL',
}

/**
 * The result has one entry per input, in the same order. An action that fails still takes its
 * place, so the index in a path such as actions[1] fits both lists.
 */
export const reactionActionsToDocument = (
  context: ConversionContext,
  actions: readonly unknown[],
  path: string,
  errors: string[],
): EnginePrototypeAction[] =>
  actions.map((action, i) => reactionActionToDocument(context, action, `${path}[${i}]`, errors))

export function reactionActionToDocument(
  context: ConversionContext,
  action: unknown,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  // Anything but a record counts as a record without fields, so the reads below can't throw on
  // null or a string.
  const given = isInputRecord(action) ? action : {}
  const name = toUpperCaseText(given.type)
  // From here on only the main name is used, so CLOSE_OVERLAY is checked and reported as CLOSE.
  const type = Object.hasOwn(ACTION_ALIASES, name) ? ACTION_ALIASES[name]! : name
  if (!Object.hasOwn(ACTION_TYPES, type)) {
    const types = Object.keys(ACTION_TYPES).join(', ')
    errors.push(`${path}.type: ${toJsonText(given.type)} is not an action (${types})`)
    return { connectionType: 'NONE' }
  }
  // Unknown keys are only reported; the known fields are still converted, so one call can list
  // several problems.
  reportUnknownKeys(given, ['type', ...ACTION_TYPES[type]!], `a ${type} action`, path, errors)
  switch (type) {
    case 'BACK':
    case 'CLOSE':
      return { connectionType: type, ...transitionToDocument(given.transition, `${path}.transition`, errors) }
    case 'URL':
      return parseUrlAction(given, path, errors)
    case 'SET_VARIABLE':
      return parseSetVariableAction(context, given, path, errors)
    case 'SET_VARIABLE_MODE':
      return parseSetVariableModeAction(context, given, path, errors)
    case 'CONDITIONAL':
      return parseConditionalAction(context, given, path, errors)
    case 'UPDATE_MEDIA_RUNTIME':
      return parseVideoAction(context, given, path, errors)
    case 'NONE':
      return { connectionType: 'NONE' }
    case 'NODE':
      // NODE carries its navigation in a field of its own and means NAVIGATE without it.
      return parseNavigationAction(
        context,
        given,
        toUpperCaseText(given.navigation ?? 'NAVIGATE'),
        path,
        errors,
      )
    default:
      // Derives the navigation from the type: OPEN_OVERLAY becomes OVERLAY, SWAP_OVERLAY becomes
      // SWAP, while NAVIGATE, CHANGE_TO and SCROLL_TO match neither pattern and stay. A new type
      // that leads to a layer has to give a name in NAVIGATIONS here.
      return parseNavigationAction(context, given, type.replace(/^OPEN_|_OVERLAY$/, ''), path, errors)
  }
}

// ---------------------------------------------------------------- actions that lead to a layer

function parseNavigationAction(
  context: ConversionContext,
  input: InputRecord,
  navigationName: string,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  if (!NAVIGATIONS.includes(navigationName))
    errors.push(`${path}.navigation: ${toJsonText(input.navigation)} is not one of ${NAVIGATIONS.join(', ')}`)
  // After an unknown name, conversion goes on as NAVIGATE so that the destination, transition and
  // flags are checked too.
  const navigation = (NAVIGATIONS.includes(navigationName) ? navigationName : 'NAVIGATE') as Navigation
  const target = parseDestination(context, input.destinationId, navigation, `${path}.destinationId`, errors)
  // A destination that failed its checks is left out instead of being stored as undefined.
  const result: EnginePrototypeAction = {
    connectionType: 'INTERNAL_NODE',
    navigationType: navigation === 'CHANGE_TO' ? 'SWAP_STATE' : (navigation as NavigationType),
    ...(target && { transitionNodeID: target }),
    ...transitionToDocument(input.transition, `${path}.transition`, errors),
  }
  // Only true is stored. False and a missing flag give the same result, and reading returns only
  // flags that are true.
  for (const [key, field] of Object.entries(FLAGS))
    if (parseOptionalBoolean(input[key], `${path}.${key}`, errors)) result[field] = true
  for (const key of ['overlayRelativePosition', 'extraScrollOffset'] as const) {
    const value = parseOptionalVector(input[key], `${path}.${key}`, errors)
    if (value) result[key] = value
  }
  // Without overlay settings the else branch runs for each navigation, and collectOverlaySettings
  // returns at once.
  if (isProvided(input.overlay) && !OPENS_OVERLAY.includes(navigation))
    errors.push(`${path}.overlay: only for OVERLAY and SWAP`)
  else collectOverlaySettings(context, target, input.overlay, `${path}.overlay`, errors)
  return result
}

const KINDS: Readonly<Record<string, string>> = { SYMBOL: 'component', CANVAS: 'page' }
/**
 * The component set check comes first because such a set can have the type FRAME and would
 * otherwise be called a frame. Types without an entry in KINDS are made readable, so
 * ROUNDED_RECTANGLE becomes "rounded rectangle".
 */
const describeLayerKind = ({ type, isStateGroup }: FoundLayer) =>
  isStateGroup ? 'component set' : (KINDS[type] ?? type.toLowerCase().replaceAll('_', ' '))

/**
 * Returns the id only if all checks for this navigation pass. The first failure adds one error and
 * ends the checks, so a wrong destination is reported once. SCROLL_TO accepts any layer on the
 * page except the source itself.
 */
export function parseDestination(
  { lookup, source }: ConversionContext,
  id: unknown,
  navigation: Navigation,
  path: string,
  errors: string[],
): GuidText | undefined {
  // The void turns the result of push into undefined, so a check can report and return in one
  // statement.
  const problem = (text: string) => void errors.push(`${path}: ${text}`)
  // An empty id counts as a missing one and isn't looked up.
  if (!isProvided(id) || id === '') return problem(`a destination layer id is needed for ${navigation}`)
  const layer = findLayerOnSamePage({ lookup, source }, id, path, errors)
  if (!layer) return undefined
  const named = `"${layer.name}" (${describeLayerKind(layer)})`
  // Runs after the lookup because it needs the parent's type: a frame inside another frame is
  // refused, one in a section is accepted.
  if ((navigation === 'NAVIGATE' || OPENS_OVERLAY.includes(navigation)) && !isScreen(layer, layer.parentType))
    return problem(
      `${named} is not a top-level frame — ${navigation} goes to a frame (or component) directly on the page or in a section`,
    )
  if (navigation === 'CHANGE_TO' && !(layer.type === 'SYMBOL' && layer.parentIsStateGroup))
    return problem(
      `${named} is not a variant — CHANGE_TO goes to a variant of the component set the source belongs to`,
    )
  // Compares with the source layer only, so a button may still lead to the frame that contains it.
  // CHANGE_TO is exempt because a variant may name itself.
  if (layer.id === source.id && navigation !== 'CHANGE_TO')
    return problem(`a layer can't ${navigation === 'SCROLL_TO' ? 'scroll' : 'navigate'} to itself`)
  // Returns the id of the layer found, not the text given, which may be written differently.
  return layer.id
}

function findLayerOnSamePage(
  { lookup, source }: Pick<ConversionContext, 'lookup' | 'source'>,
  id: unknown,
  path: string,
  errors: string[],
): FoundLayer | null {
  // The id is normalised first, so the lookup gets one spelling. Both failures below add their own
  // error, so callers only have to handle null.
  const layer = lookup.node(normalizeLayerId(id))
  if (!layer) {
    errors.push(`${path}: no layer ${toJsonText(id)} in this file (get_metadata / get_prototype list ids)`)
    return null
  }
  if (layer.pageId === source.pageId) return layer
  errors.push(`${path}: "${layer.name}" is on another page — prototypes connect layers on one page`)
  return null
}

/**
 * Checks the settings and adds at most one write to context.overlays. Applying the collected
 * writes to the frames is up to the code that owns the context.
 */
export function collectOverlaySettings(
  { overlays }: ConversionContext,
  frameId: GuidText | undefined,
  overlay: unknown,
  path: string,
  errors: string[],
): void {
  if (!isProvided(overlay)) return
  if (!isInputRecord(overlay)) {
    errors.push(`${path}: {position, background, closeOnClickOutside}`)
    return
  }
  reportUnknownKeys(overlay, ['position', 'background', 'closeOnClickOutside'], 'overlay', path, errors)
  // Holds only settings that were given and valid, so the write names no others.
  const fields: OverlaySettingsWrite['fields'] = {}
  if (isProvided(overlay.position)) {
    const position = toUpperCaseText(overlay.position)
    if (OVERLAY_POSITIONS.includes(position)) fields.overlayPositionType = position as OverlayPositionType
    else errors.push(`${path}.position: one of ${OVERLAY_POSITIONS.join(', ')}`)
  }
  // Tests for the key and not for a value, because null is meaningful here: it asks for no
  // background, while a missing key says nothing about it.
  if ('background' in overlay) {
    const appearance = parseOverlayBackground(overlay.background)
    if (appearance) fields.overlayBackgroundAppearance = appearance
    else errors.push(`${path}.background: a colour "#RRGGBBAA" (e.g. "#00000066"), or null for none`)
  }
  const closes = parseOptionalBoolean(overlay.closeOnClickOutside, `${path}.closeOnClickOutside`, errors)
  // False is written as NONE, whereas a missing value adds no field.
  if (closes !== undefined) fields.overlayBackgroundInteraction = closes ? 'CLOSE_ON_CLICK_OUTSIDE' : 'NONE'
  // Comes last so that the settings are checked even if the destination failed. Without a frame,
  // or without a valid setting, there is nothing to write.
  if (frameId && Object.keys(fields).length > 0) overlays.push({ frame: frameId, fields })
}

/**
 * Converts a colour to the background behind an overlay. Null and "NONE" mean no background. Returns null if the value
 * isn't a colour.
 */
export function parseOverlayBackground(
  value: unknown,
): OverlaySettingsWrite['fields']['overlayBackgroundAppearance'] | null {
  if (!isProvided(value) || value === 'NONE') return { backgroundType: 'NONE' }
  // Takes a bare colour as well as a record with a color field.
  const backgroundColor = parseColorValue(isInputRecord(value) && 'color' in value ? value.color : value)
  // A failed colour passes through as null, which the caller reports with the path it knows.
  return backgroundColor && { backgroundType: 'SOLID_COLOR', backgroundColor }
}

// ---------------------------------------------------------------- other actions

function parseUrlAction(
  { url, openInNewTab }: InputRecord,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  if (typeof url !== 'string') errors.push(`${path}.url: an address ("https://…")`)
  // A missing openInNewTab means true and is written out, because reactionActionFromDocument reads
  // an absent field as false.
  return {
    connectionType: 'URL',
    connectionURL: typeof url === 'string' ? url : '',
    openUrlInNewTab: parseOptionalBoolean(openInNewTab, `${path}.openInNewTab`, errors) ?? true,
  }
}

function parseSetVariableAction(
  { lookup }: ConversionContext,
  input: InputRecord,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  // A missing id and an unknown one both end as null and share one error.
  const variable = isProvided(input.variableId) ? lookup.variable(normalizeLayerId(input.variableId)) : null
  if (!variable) {
    errors.push(
      `${path}.variableId: no variable ${toJsonText(input.variableId)} (get_variable_defs lists them)`,
    )
    // Stops before the value, which can't be converted without the type of its variable.
    return { connectionType: 'SET_VARIABLE' }
  }
  // Two keys are accepted for the value, and variableValue wins if both are given. The chosen key
  // also goes into the path, so an error names the one that was used.
  const key = isProvided(input.value) && !isProvided(input.variableValue) ? 'value' : 'variableValue'
  // The variable's own type decides how the value is read. If that yields no data, the action
  // keeps its target without a value.
  const data = variableDataToDocument(input[key], variable.resolvedType, `${path}.${key}`, errors, lookup)
  return {
    connectionType: 'SET_VARIABLE',
    targetVariable: { id: variableReference(variable.id) },
    ...(data && { targetVariableData: data }),
  }
}

function parseSetVariableModeAction(
  { lookup }: ConversionContext,
  input: InputRecord,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  const { variableCollectionId, variableModeId } = input
  const collection = isProvided(variableCollectionId)
    ? lookup.collection(normalizeLayerId(variableCollectionId))
    : null
  if (!collection) {
    errors.push(`${path}.variableCollectionId: no collection ${toJsonText(variableCollectionId)}`)
    return { connectionType: 'SET_VARIABLE_MODE' }
  }
  const ref = normalizeLayerId(variableModeId)
  // An id match goes before a name match, so a mode whose name looks like another mode's id can't
  // take its place. Names are compared exactly as given, without normalising.
  const mode =
    collection.modes.find(({ modeId }) => modeId === ref) ??
    collection.modes.find(({ name }) => name === variableModeId)
  if (!mode) {
    const names = collection.modes.map(({ name }) => name).join(', ')
    errors.push(
      `${path}.variableModeId: ${collection.name} has no mode ${toJsonText(variableModeId)} (has ${names})`,
    )
  }
  // With an unknown mode, the collection is still stored and only the mode is left out.
  return {
    connectionType: 'SET_VARIABLE_MODE',
    targetVariableSetID: variableReference(collection.id),
    ...(mode && { targetVariableModeID: mode.modeId }),
  }
}

function parseConditionalAction(
  context: ConversionContext,
  input: InputRecord,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  const blocks = input.conditionalBlocks
  // An empty list is refused like a missing one, since the action would have nothing to decide.
  if (!Array.isArray(blocks) || blocks.length === 0) {
    errors.push(
      `${path}.conditionalBlocks: a list of {condition, actions}, the last one may have no condition`,
    )
    return { connectionType: 'CONDITIONAL', conditionalActions: [] }
  }
  const conditionalActions = blocks.map((block, i): EngineConditionalActions => {
    const at = `${path}.conditionalBlocks[${i}]`
    if (!isInputRecord(block) || !Array.isArray(block.actions)) {
      errors.push(`${at}: {condition, actions}`)
      // An invalid block becomes an empty one, so the blocks after it keep their index.
      return { actions: [] }
    }
    reportUnknownKeys(block, ['condition', 'actions'], 'a conditional block', at, errors)
    // Only the last block can be the else branch. Of three blocks, the third may lack a condition;
    // an earlier one without it goes through the conversion to BOOLEAN like any other value.
    const isElse = i === blocks.length - 1 && !isProvided(block.condition)
    const condition = isElse
      ? undefined
      : variableDataToDocument(block.condition, 'BOOLEAN', `${at}.condition`, errors, context.lookup)
    // Nested actions take the same way as outer ones and can hold conditions again. The path grows
    // with them, as in actions[0].conditionalBlocks[1].actions[0].
    const actions = reactionActionsToDocument(context, block.actions, `${at}.actions`, errors)
    return { ...(condition && { condition }), actions }
  })
  return { connectionType: 'CONDITIONAL', conditionalActions }
}

function parseVideoAction(
  context: ConversionContext,
  input: InputRecord,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  // Without a mediaAction the video plays; reading uses the same default.
  const name = toUpperCaseText(input.mediaAction ?? 'PLAY')
  if (!MEDIA_ACTIONS.includes(name))
    errors.push(
      `${path}.mediaAction: ${toJsonText(input.mediaAction)} is not one of ${MEDIA_ACTIONS.join(', ')}`,
    )
  // Without a destination, the action controls the video of the layer that has the interaction.
  const layer = isProvided(input.destinationId)
    ? findLayerOnSamePage(context, input.destinationId, `${path}.destinationId`, errors)
    : null
  // Number.isFinite doesn't convert, so "5", NaN and Infinity are reported, as are negative
  // numbers. After an error the function ends without a value, the same result as for a missing
  // field.
  const seconds = (key: 'amountToSkip' | 'newTimestamp') => {
    const value = input[key]
    if (!isProvided(value)) return undefined
    if (Number.isFinite(value) && (value as number) >= 0) return value as number
    errors.push(`${path}.${key}: seconds ≥ 0`)
  }
  const [amount, time] = [seconds('amountToSkip'), seconds('newTimestamp')]
  // The times are compared with undefined because 0 is valid: a plain truth test would drop
  // newTimestamp 0, the start of the video.
  return {
    connectionType: 'UPDATE_MEDIA_RUNTIME',
    ...(layer && { transitionNodeID: layer.id }),
    mediaAction: name as MediaAction,
    ...(amount !== undefined && { mediaSkipByAmount: amount }),
    ...(time !== undefined && { mediaSkipToTime: time }),
  }
}

// ---------------------------------------------------------------- reading from the document

export function reactionActionFromDocument(action: EnginePrototypeAction): InputRecord {
  // The defaults keep incomplete stored actions readable: no type means NONE, and a missing
  // destination becomes null, so the key still appears in JSON.
  const { connectionType: type = 'NONE', transitionNodeID: destinationId = null } = action
  switch (type) {
    case 'INTERNAL_NODE': {
      const navigation = action.navigationType ?? 'NAVIGATE'
      const { overlayRelativePosition, extraScrollOffset } = action
      // The same table as on the way in, read from stored field to input key.
      const flags = Object.entries(FLAGS).filter(([, field]) => action[field] === true)
      // Always the general NODE form: an action given as OPEN_OVERLAY comes back as NODE with
      // navigation OVERLAY. Overlay settings aren't included because they are written to the
      // frame.
      return {
        type: 'NODE',
        destinationId,
        navigation: navigation === 'SWAP_STATE' ? 'CHANGE_TO' : navigation,
        transition: transitionFromDocument(action),
        ...Object.fromEntries(flags.map(([key]) => [key, true])),
        ...(overlayRelativePosition && { overlayRelativePosition }),
        ...(extraScrollOffset && { extraScrollOffset }),
      }
    }
    case 'BACK':
    case 'CLOSE': {
      const transition = transitionFromDocument(action)
      // The transition key is left out when there is none, whereas NODE has it in each case.
      return { type, ...(transition && { transition }) }
    }
    case 'URL':
      return { type, url: action.connectionURL ?? '', openInNewTab: action.openUrlInNewTab ?? false }
    case 'SET_VARIABLE': {
      const variableValue = variableDataFromDocument(action.targetVariableData)
      return { type, variableId: variableReferenceText(action.targetVariable?.id), variableValue }
    }
    case 'SET_VARIABLE_MODE': {
      const variableCollectionId = variableReferenceText(action.targetVariableSetID)
      return { type, variableCollectionId, variableModeId: action.targetVariableModeID ?? null }
    }
    case 'CONDITIONAL': {
      // A block without a condition stays without one and so remains the else branch. A block
      // stored without actions gets an empty list, and nested actions are converted by this same
      // function.
      const blocks = (action.conditionalActions ?? []).map(({ condition, actions = [] }) => ({
        ...(condition && { condition: variableDataFromDocument(condition) }),
        actions: actions.map(reactionActionFromDocument),
      }))
      return { type, conditionalBlocks: blocks }
    }
    case 'UPDATE_MEDIA_RUNTIME': {
      const { mediaAction = 'PLAY', mediaSkipByAmount, mediaSkipToTime } = action
      // Comparing with undefined keeps a stored 0, as on the way in.
      return {
        type,
        destinationId,
        mediaAction,
        ...(mediaSkipByAmount !== undefined && { amountToSkip: mediaSkipByAmount }),
        ...(mediaSkipToTime !== undefined && { newTimestamp: mediaSkipToTime }),
      }
    }
    // Connection types without a case above also come back as NONE, so they lose their details but
    // don't stop the reading of the other actions.
    default:
      return { type: 'NONE' }
  }
}
