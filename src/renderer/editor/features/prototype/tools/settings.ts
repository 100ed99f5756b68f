/*
 * Reads the prototype of a page for agents, and sets its device, its background color and the
 * settings of layers. Both tools pick the page with `requestedPageId` and answer with
 * `describePagePrototype`, so a change is answered with the state after it. The setter parses its
 * arguments first and gathers problems in one `errors` list, so that a single refusal can name
 * several mistakes. Only with an empty list does it write, with the page and the layers in one
 * `env.write`.
 */
import { OK, type WrittenFields } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { colorToHex, parseColorValue } from '../../../../../shared/design/tool-colors.ts'
import { isObject } from '../../../../../shared/json.ts'
import { findDevicePreset } from '../../../../../shared/prototype/devices.ts'
import {
  PROTOTYPE_SETTING_KEYS,
  prototypeSettingsToFields,
  readPrototypeSettings,
} from '../../../../../shared/prototype/reactions/index.ts'
import type { PrototypeDevice } from '../../../../../shared/schema/index.ts'
import { agentPageOf, normalizeLayerId, rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { describeFlows, describeInteractions } from '../../../agents/tools/prototype.ts'
import { createDocumentLookup } from './interactions.ts'

type Args = Readonly<Record<string, unknown>>

/**
 * Returns the id of the page that an agent has requested by its id or name. By default, this is the agent's current
 * page.
 */
function requestedPageId(env: ToolEnv, pageId: unknown): string {
  if (pageId === undefined || pageId === null || pageId === '')
    return agentPageOf(env) || rejectCall('No current page.')
  // Names needn't be unique for this: the first page whose id or exact name matches is taken.
  const pages = env.ed.engine.pages()
  return (
    pages.find(({ guid, name }) => guid === normalizeLayerId(pageId) || name === pageId)?.guid ??
    rejectCall(
      `pageId: no page ${String(pageId)} (has ${pages.map(({ guid, name }) => `${name} (${guid})`).join(', ')}).`,
    )
  )
}

const DEVICE_FORMS =
  'device: null, "PRESENTATION", a preset id, or {type: PRESET | CUSTOM | PRESENTATION | NONE, presetIdentifier, size, rotation}'
const DEVICE_PRESET_NAMES =
  'IPHONE_16, IPHONE_16_PRO, IPHONE_16_PRO_MAX, IPHONE_SE, GOOGLE_PIXEL_8, SAMSUNG_GALAXY_S24, ANDROID_COMPACT, IPAD_MINI, IPAD_PRO_11, IPAD_PRO_13, MACBOOK_AIR, MACBOOK_PRO_14, MACBOOK_PRO_16, DESKTOP, APPLE_WATCH …'

/**
 * Converts a tool's argument into the device to store, where null means no device. Returns undefined if the argument is
 * missing or invalid. If it is invalid, also adds a message to `errors`.
 */
export function parseDeviceArg(value: unknown, errors: string[]): PrototypeDevice | null | undefined {
  // Returns undefined, which is also the result for an invalid argument, so callers can report and
  // return in one statement.
  const problem = (text: string) => void errors.push(text)
  if (value === undefined) return undefined
  if (value === null || value === 'NONE') return null
  if (value === 'PRESENTATION') return { type: 'PRESENTATION' }
  // A string that isn't one of the words above is taken as a preset id. Other values that aren't
  // objects, such as 5, leave all parts undefined and end at the general message below.
  const given = typeof value === 'string' ? { type: 'PRESET', presetIdentifier: value } : value
  const { type: named, presetIdentifier, size, rotation: turned }: Args = isObject(given) ? given : {}
  // Without a type, the parts decide: `{size: {width: 390, height: 844}}` becomes CUSTOM, and if
  // there is a preset id as well, PRESET wins. Upper-casing lets 'none' match 'NONE'.
  const type = String(named ?? (presetIdentifier ? 'PRESET' : size ? 'CUSTOM' : '')).toUpperCase()
  const asked = String(turned ?? 'NONE').toUpperCase()
  // 'landscape' is another word for the stored value: it becomes 'LANDSCAPE' and then 'CCW_90'.
  // This is checked before the type, so a wrong rotation is refused even for types that don't
  // store one.
  const rotation = asked === 'LANDSCAPE' ? 'CCW_90' : asked
  if (rotation !== 'NONE' && rotation !== 'CCW_90')
    return problem('device.rotation: NONE or CCW_90 (landscape)') as undefined
  switch (type) {
    case 'NONE':
      return null
    case 'PRESENTATION':
      return { type }
    case 'PRESET': {
      const preset = findDevicePreset(String(presetIdentifier ?? ''))?.preset
      if (!preset)
        return problem(
          `device.presetIdentifier: ${String(presetIdentifier)} is not a preset (${DEVICE_PRESET_NAMES})`,
        ) as undefined
      // The size is taken from the third and fourth entries of the preset, and a size in the
      // argument is ignored. For 'IPHONE_16' they are 393 and 852.
      const [, , x, y] = preset
      return { type, presetIdentifier: String(presetIdentifier), size: { x, y }, rotation }
    }
    case 'CUSTOM': {
      const { x, y, width, height }: Args = isObject(size) ? size : {}
      // `x` and `y` win over `width` and `height`. A missing side turns into NaN and fails the
      // check below, while a numeric string such as "390" is accepted as 390.
      const sides = [x ?? width, y ?? height].map(Number) as [number, number]
      if (!sides.every((side) => Number.isFinite(side) && side > 0))
        return problem('device.size: {x, y} (or {width, height}) above 0') as undefined
      return { type, size: { x: sides[0], y: sides[1] }, rotation }
    }
  }
  return problem(`${DEVICE_FORMS} (got ${JSON.stringify(value)})`) as undefined
}

const PROTOTYPE_FIELDS = [
  ...['name', 'prototypeInteractions', 'prototypeStartingPoint', 'scrollDirection', 'scrollBehavior'],
  ...['overlayPositionType', 'overlayBackgroundAppearance', 'overlayBackgroundInteraction'],
  ...['prototypeTextInput', 'prototypeCursor', 'overlayEdgeBehavior', 'overlayStack', 'overlayFitWindow'],
  ...['prototypeScrollbar', 'prototypeScrollbarColor', 'prototypeScrollbarWidth'],
]

/** Returns a page's whole prototype: its device, its flows, and the interactions and settings of its layers. */
function describePagePrototype({ ed: { engine } }: ToolEnv, pageId: string) {
  const {
    name = '',
    prototypeDevice = null,
    prototypeBackgroundColor: background,
  } = engine.readNode(pageId, { fields: ['name', 'prototypeDevice', 'prototypeBackgroundColor'] }) ?? {}
  // The subtree includes the page itself, which is described separately and must not show up among
  // its layers.
  const nodes = engine
    .readNodes([pageId], { fields: PROTOTYPE_FIELDS, subtree: true })
    .filter(({ guid }) => guid !== pageId)
  return {
    page: { id: pageId, name },
    device: prototypeDevice,
    ...(background && { backgroundColor: colorToHex(background) }),
    flows: describeFlows(nodes),
    interactions: describeInteractions(nodes),
    settings: nodes.flatMap((node) => {
      // Flows have a list of their own in the answer, so the starting point is dropped here. A
      // layer that has nothing else set is left out altogether.
      const { flowStartingPoint: _, ...settings } = readPrototypeSettings(node)
      return Object.keys(settings).length > 0
        ? [{ nodeId: node.guid, name: node.name ?? '', ...settings }]
        : []
    }),
  }
}

export const getPrototypeTool = (env: ToolEnv, { pageId }: Args): ToolResult =>
  createTextResult(describePagePrototype(env, requestedPageId(env, pageId)))

type Fields = Record<string, unknown>

/**
 * Goes on after a wrong entry so that the mistakes of later ones are reported too, each with a
 * path such as `nodes[1].nodeId`. The returned list may therefore be incomplete, and must not be
 * written unless `errors` is empty.
 */
function parseLayerSettings(
  env: ToolEnv,
  nodesArg: unknown,
  errors: string[],
): { id: string; fields: Fields }[] {
  if (nodesArg === undefined) return []
  if (!Array.isArray(nodesArg)) {
    errors.push('nodes: a list of {nodeId, …settings}')
    return []
  }
  const lookup = createDocumentLookup(env)
  return nodesArg.flatMap((each: unknown, i) => {
    const path = `nodes[${i}]`
    if (!isObject(each)) {
      errors.push(`${path}: {nodeId, …settings}`)
      return []
    }
    const { nodeId, ...settings } = each
    for (const key of Object.keys(settings))
      if (!PROTOTYPE_SETTING_KEYS.includes(key))
        errors.push(`${path}.${key}: unknown setting (takes ${PROTOTYPE_SETTING_KEYS.join(', ')})`)
    const found = lookup.node(normalizeLayerId(nodeId))
    if (!found) errors.push(`${path}.nodeId: no layer ${String(nodeId ?? '(none given)')}`)
    // Parsed even if the layer wasn't found, so that wrong values are reported in the same answer.
    // An entry without any settings is valid and is dropped.
    const fields = prototypeSettingsToFields(settings, path, errors) as Fields
    return found && Object.keys(fields).length > 0 ? [{ id: found.id, fields }] : []
  })
}

export function setPrototypeSettingsTool(env: ToolEnv, args: Args): ToolResult {
  const page = requestedPageId(env, args.pageId)
  const errors: string[] = []
  // Holds just the fields to change: a key with null clears the field, and an absent key leaves it
  // as it is.
  const ofPage: Fields = {}
  const device = parseDeviceArg(args.device, errors)
  if (device !== undefined) ofPage.prototypeDevice = device
  const { backgroundColor } = args
  if (backgroundColor !== undefined) {
    // Null has two meanings here: as the argument it removes the color, and as the result of
    // parsing it means that the text isn't a color. The next condition checks both to tell them
    // apart.
    const color = backgroundColor === null ? null : parseColorValue(backgroundColor)
    if (color === null && backgroundColor !== null)
      errors.push(`backgroundColor: a colour "#RRGGBB" (got ${JSON.stringify(backgroundColor)})`)
    ofPage.prototypeBackgroundColor = color
  }
  const layers = parseLayerSettings(env, args.nodes, errors)
  // Has to come before the check for nothing to set. Otherwise a call whose only setting is
  // invalid would be told that it set nothing.
  if (errors.length > 0) rejectCall(errors.join('; '))
  const isOfPage = Object.keys(ofPage).length > 0
  if (!isOfPage && layers.length === 0) rejectCall('Nothing to set: device, backgroundColor or nodes.')
  const { engine } = env.ed
  env.write('Prototype settings', () => {
    // The engine isn't called if only layers change, and OK lets the shared check pass.
    const status = isOfPage ? engine.setProps([page], ofPage as WrittenFields) : OK
    if (status !== OK) rejectCall(`The engine refused the page settings (status ${status}).`)
    for (const { id, fields } of layers) {
      const written = engine.setProps([id], fields as WrittenFields)
      // Refusing within `env.write` also reverts the page settings and the layers written before
      // this one.
      if (written !== OK) rejectCall(`The engine refused the settings of ${id} (status ${written}).`)
    }
  })
  // Lists only layers, so it is empty if just the page has changed.
  return { ...createTextResult(describePagePrototype(env, page)), touched: layers.map(({ id }) => id) }
}
