import { E_READONLY, type NodeRecord, OK, type WrittenFields } from '../../../../../engine/index.ts'
import {
  convertLayerProperties,
  findUnappliedProperties,
  isEquivalentForAgents,
  readProps,
  type UnappliedProperty,
} from '../../../../shared/agents/schema/index.ts'
import { countUnseenCharactersLost, unseenEndToKeep } from '../../../../shared/agents/schema/layers/texts.ts'
import {
  findLengthProblem,
  MAX_SHOWN_TEXT,
  MAX_SINGLE_SHOWN_TEXT,
} from '../../../../shared/agents/schema/limits.ts'
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { TOOL_BY_NAME } from '../../../../shared/agents/tools/index.ts'
import { isGroup, isSizedByContent, isText } from '../../../../shared/document/layer-kinds.ts'
import { isInFlow } from '../../../../shared/geometry/sizing.ts'
import { isObject } from '../../../../shared/json.ts'
import type { ToolEnv } from '../calls/tool-env.ts'
import { defaultsForNewGrid, movesFromRemovedTracks } from './grids.ts'
import { fillToHugWrites } from './hugging.ts'
import type { PlacedImage } from './import-images.ts'
import { shortenLayerText, shortenText, shortNameOf } from './summaries.ts'

type Spec = Readonly<Record<string, unknown>>
type RejectedProperty = { property: string; reason: string }

/** A layer, and the properties to set on it. */
export interface LayerSpec {
  id: string
  spec: Spec
  image?: PlacedImage
}

/** The result of setting properties on a layer, which is reported to the agent. */
export interface LayerWriteResult {
  nodeId: string
  name?: string
  /** Properties that now have the requested value. */
  applied: string[]
  rejected: RejectedProperty[]
  notApplied: UnappliedProperty[]
  /** Current values of the requested properties. */
  values: Record<string, unknown>
  /** Whether some of the requested component properties were set, even if others were rejected. */
  isPartly?: boolean
  /** By property, how many characters of the old text were kept after the new text. */
  kept?: Record<string, number>
}

/** Properties for size and position. They are set last, when all layers have their layout and their children. */
const GEOMETRY_PROPERTIES: ReadonlySet<string> = new Set([
  ...['width', 'height', 'x', 'y', 'rotation', 'layoutSizingHorizontal', 'layoutSizingVertical'],
])
const isGeometry = (name: string) => GEOMETRY_PROPERTIES.has(name)

const describeRefusal = (status: number) =>
  `the engine refused the change (status ${status}${status === E_READONLY ? ': read-only — a library copy' : ''})`

interface WriteJob extends LayerSpec {
  result: LayerWriteResult
  /** The layer as it should be after the change. */
  expected: NodeRecord
}

type Engine = ToolEnv['ed']['engine']

interface WriteOptions extends Pick<ToolEnv, 'knownTexts'> {
  creating?: boolean
}

/** Reads layers together with their parents. */
function readWithParents(engine: Engine, ids: readonly string[]): Map<string, NodeRecord> {
  const all = new Map(engine.readNodes(ids).map((node) => [node.guid, node]))
  const around = new Set([...all.values()].flatMap(({ parentIndex }) => parentIndex?.guid ?? []))
  for (const id of all.keys()) around.delete(id)
  for (const node of engine.readNodes([...around])) all.set(node.guid, node)
  return all
}

const findParent = (nodes: ReadonlyMap<string, NodeRecord>, { parentIndex }: NodeRecord) =>
  nodes.get(parentIndex?.guid ?? '') ?? null

const emptyResult = (nodeId: string): LayerWriteResult => ({
  nodeId,
  applied: [],
  rejected: [],
  notApplied: [],
  values: {},
})

/**
 * Sets properties on many layers within one change, first on parents and then on their children. Calculates all fields
 * first and writes them together. Otherwise the layout of the whole page would be computed again after each layer.
 */
export function writeLayerSpecs(
  engine: Engine,
  specs: readonly LayerSpec[],
  options: WriteOptions = {},
): LayerWriteResult[] {
  const { creating = false, knownTexts } = options
  const before = readWithParents(
    engine,
    specs.map(({ id }) => id),
  )
  const jobs = specs.map((each): WriteJob => {
    const node = before.get(each.id)
    const result = emptyResult(each.id)
    if (!node) result.rejected.push({ property: 'nodeId', reason: 'no such layer' })
    return { ...each, result, expected: node ?? { guid: each.id, type: 'NONE' } }
  })
  const found = jobs.filter(({ id }) => before.has(id))
  writeProperties(engine, found, before, options, (name) => !isGeometry(name))
  const placed = found.filter(({ spec }) => Object.keys(spec).some(isGeometry))
  if (placed.length > 0) {
    const now = readWithParents(
      engine,
      placed.map(({ id }) => id),
    )
    writeProperties(engine, placed, now, options, isGeometry)
    if (creating) restoreRequestedGeometry(engine, placed, options)
  }
  for (const job of found)
    if (job.result.applied.includes('componentProperties')) {
      const asked = job.spec.componentProperties
      const refused = setComponentProps(engine, job.id, asked, job.result, knownTexts)
      job.result.rejected.push(...refused)
      job.result.isPartly = isObject(asked) && refused.length < Object.keys(asked).length
    }
  fillWriteResults(engine, found, creating)
  return jobs.map(({ result }) => result)
}

function writeProperties(
  engine: Engine,
  jobs: readonly WriteJob[],
  nodes: Map<string, NodeRecord>,
  { creating = false, knownTexts }: WriteOptions,
  includesProperty: (name: string) => boolean,
) {
  const writes: { job: WriteJob; before: NodeRecord; fields: WrittenFields; applied: string[] }[] = []
  for (const job of jobs) {
    const node = nodes.get(job.id)
    if (!node) continue
    // Pass all properties, even the ones that aren't written now, because they influence each other. A frame without a
    // size, for example, hugs its content.
    const skip = Object.keys(job.spec).filter((name) => !includesProperty(name))
    if ('characters' in job.spec && includesProperty('characters')) {
      const isWritten = engine.textEdit?.ref === job.id
      const reason = isWritten
        ? 'the user is writing in this text; ask them, or try again later'
        : explainUnreadTextLoss(node.textData?.characters, job.spec.characters, knownTexts)
      if (reason) {
        skip.push('characters')
        job.result.rejected.push({ property: 'characters', reason })
      }
    }
    const knowsText = knownTexts?.readInFull.has(node.textData?.characters ?? '')
    const options = { creating, knowsText, skip }
    const { fields, applied, rejected } = convertLayerProperties(
      job.spec,
      node,
      findParent(nodes, node),
      options,
    )
    job.result.rejected.push(...rejected)
    Object.assign(fields, defaultsForNewGrid(job.spec, node, fields as WrittenFields, creating))
    if (job.image && includesProperty('fills')) {
      fields.fillPaints = [job.image.paint]
      applied.push('image')
    }
    if (applied.length === 0) continue
    const { characters } = job.spec
    if (typeof characters === 'string' && fields.textData?.characters)
      recordKeptText(job.result, 'characters', characters, fields.textData.characters, knownTexts)
    const written = { ...node, ...fields } as NodeRecord
    // Children that are handled later need the new layout of this layer.
    nodes.set(job.id, written)
    job.expected = { ...job.expected, ...fields } as NodeRecord
    // A new layer already has its requested position, so don't set it again. A group around the layer has adapted to
    // its contents since, so the same numbers would now mean another position.
    if (creating) delete fields.transform
    // A new text must stay where it is when its characters are written, whatever its alignment.
    if (creating && isText(node.type)) fields.transform = node.transform
    writes.push({ job, before: node, fields: fields as WrittenFields, applied })
  }
  const groups = creating ? [] : extractGroupResizes(writes)
  const all = writes.filter(({ fields }) => Object.keys(fields).length > 0)
  const around = all.flatMap(({ before, fields }) => [
    ...movesFromRemovedTracks({ engine }, before, fields),
    ...(creating ? [] : fillToHugWrites(engine, before, fields)),
  ])
  const status =
    all.length > 0
      ? engine.setEach([...all.map(({ job, fields }) => ({ refs: [job.id], fields })), ...around])
      : OK
  for (const args of groups) engine.command('RESIZE_GROUPS', args)
  for (const { job, fields, applied } of writes) {
    const own = status === OK || Object.keys(fields).length === 0 ? OK : engine.setProps([job.id], fields)
    if (own === OK) job.result.applied.push(...applied)
    else job.result.rejected.push(...applied.map((property) => ({ property, reason: describeRefusal(own) })))
  }
}

/**
 * Corrects the size and position of new layers with constraints, which have changed because the frames around them were
 * resized.
 */
function restoreRequestedGeometry(engine: Engine, jobs: readonly WriteJob[], options: WriteOptions) {
  const bound = jobs.filter(({ spec }) => spec.constraints !== undefined)
  if (bound.length === 0) return
  const now = readWithParents(
    engine,
    bound.map(({ id }) => id),
  )
  const strayed = bound.filter(({ id, spec }) => {
    const node = now.get(id)
    const parent = node && findParent(now, node)
    if (!parent || isSizedByContent(node) || isSizedByContent(parent) || isInFlow(node, parent)) return false
    const asked = ['x', 'y', 'width', 'height'].filter((name) => typeof spec[name] === 'number')
    const is = readProps(node, parent, asked)
    return asked.some((name) => !isEquivalentForAgents(spec[name], is[name]))
  })
  // The results were already recorded when the properties were first set, so ignore them now.
  const again = strayed.map((job) => ({ ...job, result: emptyResult(job.id) }))
  if (again.length > 0) writeProperties(engine, again, now, { ...options, creating: false }, isGeometry)
}

/**
 * Removes the sizes of groups from the fields to write, and returns them. A group is always as large as its contents,
 * so the caller scales the contents instead.
 */
function extractGroupResizes(writes: readonly { before: NodeRecord; fields: WrittenFields }[]) {
  return writes.flatMap(({ before, fields }) => {
    const { size } = fields
    if (!size || !isSizedByContent(before)) return []
    delete (fields as { size?: unknown }).size
    const old = before.size ?? { x: 0, y: 0 }
    const asked = { ...(size.x !== old.x && { width: size.x }), ...(size.y !== old.y && { height: size.y }) }
    return Object.keys(asked).length > 0 ? [{ refs: [before.guid], ...asked }] : []
  })
}

/** Returns the reason why an agent must not replace a text whose end it hasn't read; null if it may. */
function explainUnreadTextLoss(
  oldValue: unknown,
  newValue: unknown,
  knownTexts: ToolEnv['knownTexts'],
): string | null {
  if (typeof oldValue !== 'string' || typeof newValue !== 'string' || knownTexts?.has(oldValue) !== false)
    return null
  const lost = countUnseenCharactersLost(oldValue, newValue)
  if (lost === 0) return null
  const way =
    oldValue.length <= MAX_SINGLE_SHOWN_TEXT
      ? 'call get_design_context with the id of this text alone, which tells all of it, then write the whole. '
      : ''
  return `the old text goes on for ${lost} characters that you haven't read, and they would be lost: ${way}To drop the old text unread, set it to "" first`
}

/**
 * Records how many characters of the old text were kept after the new text. The agent must know this: it may have
 * wanted to replace the whole text, but has read only its beginning.
 */
function recordKeptText(
  result: LayerWriteResult,
  property: string,
  requestedText: string,
  writtenText: string,
  knownTexts: ToolEnv['knownTexts'],
) {
  const kept = writtenText.length - requestedText.replaceAll('\r\n', '\n').length
  if (kept > 0) result.kept = { ...result.kept, [property]: kept }
  else if (writtenText.length > MAX_SHOWN_TEXT) knownTexts?.add(writtenText)
}

/**
 * Whether a layer's position can differ from the requested one because of a group. Positions in a group are relative to
 * its corner, which depends on the layers in it.
 */
const isMovedByGroup = (property: string, node: NodeRecord, parent: NodeRecord | null) =>
  (property === 'x' || property === 'y') && (isGroup(node) || (parent !== null && isGroup(parent)))

function fillWriteResults(engine: Engine, jobs: readonly WriteJob[], isCreating: boolean) {
  const now = readWithParents(
    engine,
    jobs.map(({ id }) => id),
  )
  const expected = new Map([...now, ...jobs.map((job) => [job.id, job.expected] as const)])
  for (const { id, spec, image, result, expected: wanted } of jobs) {
    const node = now.get(id)
    if (!node) continue
    const parent = findParent(now, node)
    result.name = shortNameOf(node)
    result.notApplied = findUnappliedProperties(
      result.applied,
      wanted,
      findParent(expected, wanted),
      node,
      parent,
    )
      .filter(({ property }) => !isCreating || !isMovedByGroup(property, node, parent))
      .map((each) => ({ ...each, requested: shortenText(each.requested), actual: shortenText(each.actual) }))
    const asked = [...result.applied, ...result.rejected.map(({ property }) => property)]
    result.values = shortenLayerText(readProps(node, parent, [...new Set(asked)]))
    if (image && result.applied.includes('image')) {
      const { hash, width, height, scaleMode } = image
      if (image.isOn(node)) result.values.image = { imageHash: hash, width, height, scaleMode }
      else {
        result.applied = result.applied.filter((name) => name !== 'image')
        result.rejected.push({ property: 'image', reason: 'the layer took no image fill' })
      }
    }
    if (spec.componentProperties !== undefined && result.applied.includes('componentProperties'))
      result.values.componentProperties = componentValues(engine, id)
    const isWhole = (name: string) =>
      !result.notApplied.some(({ property }) => property === name) &&
      !result.rejected.some(({ property }) => property.startsWith(`${name}.`))
    result.applied = result.applied.filter(isWhole)
  }
}

// ---------------------------------------------------------------- instances

const componentValues = (engine: Engine, id: string) =>
  Object.fromEntries(
    (engine.componentInfo(id)?.properties ?? []).map(({ name, value }) => [name, shortenText(value)]),
  )

function setComponentProps(
  engine: Engine,
  instanceId: string,
  values: unknown,
  result: LayerWriteResult,
  knownTexts: ToolEnv['knownTexts'],
): RejectedProperty[] {
  if (!isObject(values)) return [{ property: 'componentProperties', reason: 'an object {name: value}' }]
  const properties = engine.componentInfo(instanceId)?.properties ?? []
  return Object.entries(values).flatMap(([key, value]) => {
    const refusal = (reason: string) => ({ property: `componentProperties.${key}`, reason })
    const property = properties.find(({ name, apiName, id }) => [name, apiName, id].includes(key))
    if (!property)
      return refusal(`no such property (has ${properties.map(({ name }) => name).join(', ') || 'none'})`)
    const { id: prop, type, variantOptions, value: old } = property
    const reason =
      (typeof value === 'string' && findLengthProblem(value)) || explainUnreadTextLoss(old, value, knownTexts)
    if (reason) return refusal(reason)
    const isText = type === 'TEXT' && typeof value === 'string' && typeof old === 'string'
    const whole = isText && !knownTexts?.readInFull.has(old) ? value + unseenEndToKeep(old, value) : value
    const status = engine.command('SET_COMPONENT_PROPERTY', { ref: instanceId, prop, value: whole })
    if (status === OK) {
      if (isText) recordKeptText(result, `componentProperties.${key}`, value, whole as string, knownTexts)
      return []
    }
    const options = variantOptions ? `: ${variantOptions.join(', ')}` : ''
    return refusal(`the engine refused ${JSON.stringify(value)} (status ${status}; ${type}${options})`)
  })
}

// ---------------------------------------------------------------- results

/**
 * Returns arguments that the tool doesn't have, in the form of rejected properties. Agents often try the arguments of
 * similar tools.
 */
export function findUnknownArgs(toolName: string, args: object): RejectedProperty[] {
  const takes = Object.keys(TOOL_BY_NAME.get(toolName)?.inputSchema.properties ?? {})
  const unused = Object.keys(args).filter((name) => !takes.includes(name))
  const reason = `${toolName} has no such argument (it takes ${takes.join(', ')})`
  return unused.map((property) => ({ property, reason }))
}

/** Returns a tool's unknown arguments as an additional entry for its list of results. */
export function createUnknownArgsResults(toolName: string, args: object): LayerWriteResult[] {
  const rejected = findUnknownArgs(toolName, args)
  if (rejected.length === 0) return []
  return [{ nodeId: '(arguments)', applied: [], rejected, notApplied: [], values: {} }]
}

/** Returns a tool's unknown arguments as an additional field, for tools that don't return a list of layers. */
export function unknownArgsNote(tool: string, args: object): { notApplied?: string[] } {
  const notApplied = findUnknownArgs(tool, args).map(({ property, reason }) => `${property}: ${reason}`)
  return notApplied.length > 0 ? { notApplied } : {}
}

const MAX_PROBLEMS = 12
/** Maximum number of layers that a result describes. Thousands of them would fill the agent's context. */
export const MAX_DESCRIBED = 100
const MAX_NAMED = 500
/** If more layers than this were changed, the result leaves out properties that were set as requested. */
const MAX_REPEATED = 12

const hasNoProblems = ({ rejected, notApplied }: LayerWriteResult) => !rejected.length && !notApplied.length

/**
 * Limits the number of layers in a result. Layers with problems are kept first, without changing the order of the list.
 */
function selectResultsToReport(results: readonly LayerWriteResult[]): readonly LayerWriteResult[] {
  if (results.length <= MAX_DESCRIBED) return results
  const partly = results.filter((each) => !hasNoProblems(each)).slice(0, MAX_DESCRIBED)
  const told = new Set([...partly, ...results.filter(hasNoProblems).slice(0, MAX_NAMED - partly.length)])
  return results.filter((each) => told.has(each))
}

/**
 * Returns the result of a tool that changes layers. `created` contains the new layers, which count as changed even if
 * all their properties were rejected.
 */
export function createWriteResult(
  toolName: string,
  results: readonly LayerWriteResult[],
  extra: { created?: readonly { id: string }[]; [more: string]: unknown } = {},
): ToolResult {
  const problems = results.flatMap(({ nodeId, rejected, notApplied }) => [
    ...rejected.map(({ property, reason }) => `${nodeId} ${property}: ${reason}`),
    ...notApplied.map(
      ({ property, requested, actual, reason }) =>
        `${nodeId} ${property}: asked ${JSON.stringify(requested)}, is ${JSON.stringify(actual)} — ${reason}`,
    ),
  ])
  const n = problems.length
  const what = n === 1 ? '1 property was' : `${n} properties were`
  const listed = problems.slice(0, MAX_PROBLEMS).join('; ') + (n > MAX_PROBLEMS ? ' …' : '')
  const summary =
    n === 0 ? `${toolName}: everything applied.` : `${toolName}: ${what} NOT applied — ${listed}`
  const kept = results.flatMap(({ nodeId, kept = {} }) =>
    Object.entries(kept).map(([property, count]) => `${nodeId} ${property} (${count} characters)`),
  )
  const told = kept.slice(0, MAX_PROBLEMS).join(', ') + (kept.length > MAX_PROBLEMS ? ' …' : '')
  const note = `What you weren't told of the old text stays behind the new one: ${told}. To shorten it, set it to "" first, then to the new text.`
  const made = new Set(extra.created?.map(({ id }) => id))
  const touched = results.filter(
    ({ nodeId, applied, isPartly }) => applied.length > 0 || isPartly || made.has(nodeId),
  )
  const shown = selectResultsToReport(results)
  const untold = results.length - shown.length
  const nodes = shown.map((result) => {
    const { rejected, notApplied, isPartly, kept: _, ...rest } = result
    if (results.length > MAX_REPEATED && hasNoProblems(result))
      return { nodeId: rest.nodeId, name: rest.name }
    return {
      ...rest,
      ...(rejected.length > 0 && { rejected }),
      ...(notApplied.length > 0 && { notApplied }),
    }
  })
  return {
    ...createTextResult(
      { summary, ...(kept.length > 0 && { kept: note }), ...extra, nodes, ...(untold > 0 && { untold }) },
      n > 0 && touched.length === 0,
    ),
    touched: touched.map(({ nodeId }) => nodeId),
  }
}
