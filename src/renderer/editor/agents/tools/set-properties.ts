/*
 * Writes document fields to named layers and tells the agent, for each layer and property, what
 * took effect. The request is first converted for every layer, then written, and finally each
 * layer is read back and compared with what was asked, all within one env.write. Targets,
 * converted requests and statuses are matched by index, so their order has to stay the same.
 */
import {
  E_READONLY,
  type NodeRecord,
  OK,
  type Status,
  type WrittenFields,
} from '../../../../../engine/index.ts'
import {
  convertForAgents,
  convertWritableField,
  isEquivalentForAgents,
  isWritableField,
  keepUnseenParts,
  nodeFieldType,
  propertyNameForField,
} from '../../../../shared/agents/schema/index.ts'
import { isListField, parseAndMergeList } from '../../../../shared/agents/schema/layers/lists.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../shared/json.ts'
import type { OverlaySettingsWrite } from '../../../../shared/prototype/reactions/index.ts'
import { rejectCall, requireNamedLayerIds, type ToolEnv } from '../calls/tool-env.ts'
import { parseInteractions } from './prototype.ts'
import { createUnknownArgsResults, createWriteResult, type LayerWriteResult } from './write-specs.ts'

const FLOW_PROPERTIES: readonly string[] = ['flowStartingPoints', 'flowStartingPoint']
const INTERACTION_PROPERTIES: readonly string[] = ['reactions', 'prototypeInteractions']

interface ParsedFields {
  fields: Record<string, unknown>
  problems: string[]
  /**
   * Writes for the frame that each entry names. They can't be merged into `fields`, which go to
   * the requested layer.
   */
  overlays: OverlaySettingsWrite[]
}

/**
 * Converts the requested properties for one layer into document fields. Properties that can't be set are listed in
 * `problems`.
 */
function parseProperties(engine: ToolEnv['ed']['engine'], requested: object, node: NodeRecord): ParsedFields {
  const to: ParsedFields = { fields: {}, problems: [], overlays: [] }
  const { fields, problems } = to
  // Keeps a value only if its conversion has added no problem, which `before` shows. A partly
  // valid value is dropped whole, while the other keys still go through.
  const put = (field: string, value: unknown, before: number) => {
    if (problems.length === before && value !== undefined) fields[field] = value
  }
  for (const [key, value] of Object.entries(requested)) {
    const before = problems.length
    if (FLOW_PROPERTIES.includes(key))
      problems.push(
        `${key}: flows are written with set_flow_starting_point {nodeId, name} / remove_flow_starting_point (or set_properties prototypeStartingPoint {name, description} on a top-level frame)`,
      )
    else if (INTERACTION_PROPERTIES.includes(key)) {
      const read = parseInteractions(engine, value, node, problems)
      to.overlays.push(...read.overlays)
      put('prototypeInteractions', read.value, before)
    } else if (!isWritableField(key)) {
      const named = propertyNameForField(key)
      problems.push(
        `${key}: not a settable document field${named ? ` (update_nodes calls it ${named})` : ''} — describe_schema {field} gives a field's shape`,
      )
    } else if (value !== null && isListField(key))
      put(key, parseAndMergeList(key, value, key, problems, node), before)
    else
      put(
        key,
        keepUnseenParts(key, node[key as keyof NodeRecord], convertWritableField(key, value, problems)),
        before,
      )
  }
  return to
}

/**
 * The field must be one that nodeFieldType knows, since its result is taken apart without a check.
 */
const toAgentValue = (field: string, value: unknown) => {
  const { type = '', isArray } = nodeFieldType(field)!
  return convertForAgents(type, isArray, value)
}

const KEPT_REASON = "the engine kept another value (layout, an instance's main, or a value it normalises)"

export function setPropertiesTool(env: ToolEnv, args: Readonly<Record<string, unknown>>): ToolResult {
  // A layer that is named twice is written once and gets one entry in the answer.
  const targets = [...new Set(requireNamedLayerIds(env, args, 'set_properties'))]
  const { properties } = args
  if (!isObject(properties))
    return rejectCall(
      'properties: an object of document fields (schema/document names), e.g. {stackSpacing: 8, effects: [...]}',
    )
  const { engine } = env.ed
  const results = env.write('Edit layers', () => {
    // The conversion takes the layer's current values into account, so the same properties can
    // give different fields for two layers. That is why each layer is converted and written
    // separately.
    const asked = targets.map((id) => parseProperties(engine, properties, engine.readNode(id)!))
    const statuses = asked.map(({ fields }, i): Status => {
      const isEmpty = Object.keys(fields).length === 0
      return isEmpty ? OK : engine.setProps([targets[i]!], fields as WrittenFields)
    })
    // Overlay settings wait until every layer's own write has returned OK. The first layer's list
    // is enough to go through, as all layers were given the same properties.
    if (statuses.every((status) => status === OK))
      for (const { frame, fields } of asked[0]?.overlays ?? [])
        engine.setProps([frame], fields as WrittenFields)
    return targets.map((nodeId, i): LayerWriteResult => {
      const node = engine.readNode(nodeId)
      const { fields, problems } = asked[i]!
      // A problem reads "key: reason" and is split at its first colon, so further colons stay in
      // the reason.
      const rejected = problems.map((problem) => {
        const colon = problem.indexOf(':')
        return { property: problem.slice(0, colon), reason: problem.slice(colon + 1).trim() }
      })
      const values = Object.fromEntries(
        Object.keys(properties).flatMap((key) => {
          // The value is returned under the name that the agent used: `reactions` is read from
          // prototypeInteractions but stays `reactions` in the answer.
          const field = INTERACTION_PROPERTIES.includes(key) ? 'prototypeInteractions' : key
          return isWritableField(field)
            ? [[key, toAgentValue(field, node?.[field as keyof typeof node]) ?? null]]
            : []
        }),
      )
      const result: LayerWriteResult = {
        nodeId,
        name: node?.name ?? '',
        applied: [],
        rejected,
        notApplied: [],
        values,
      }
      // An OK status alone isn't enough for `applied`, because the engine may keep another value.
      // What was read back must match the wanted value, either as stored or as agents see it.
      for (const [property, wanted] of Object.entries(fields)) {
        const now = node?.[property as keyof typeof node]
        const [requested, actual] = [toAgentValue(property, wanted), toAgentValue(property, now)]
        if (
          statuses[i] === OK &&
          (isEquivalentForAgents(wanted, now, true) || isEquivalentForAgents(requested, actual, true))
        )
          result.applied.push(property)
        else {
          const status = `${statuses[i]}${statuses[i] === E_READONLY ? ': read-only — a library copy' : ''}`
          const reason = statuses[i] === OK ? KEPT_REASON : `the engine refused (status ${status})`
          result.notApplied.push({ property, requested, actual, reason })
        }
      }
      return result
    })
  })
  return createWriteResult('set_properties', [
    ...results,
    ...createUnknownArgsResults('set_properties', args),
  ])
}
