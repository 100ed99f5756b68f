import type { NodeRecord, Status } from '../../../../../engine/index.ts'
import {
  CREATABLE_TYPES,
  convertLayerProperties,
  defaultPropertiesOfNewLayer,
} from '../../../../shared/agents/schema/index.ts'
import { findLengthProblem } from '../../../../shared/agents/schema/limits.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import { canContainLayers, isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import { type Box, boxContains, IDENTITY_MATRIX, type Matrix } from '../../../../shared/geometry/matrix.ts'
import { isObject } from '../../../../shared/json.ts'
import { MAX_EXACT_NUMBER } from '../../../../shared/properties/index.ts'
import { type EngineMessage, type EngineNodeChange, keyAfter } from '../../../../shared/schema/index.ts'
import { svgToMessage } from '../../../../shared/svg/message.ts'
import { truncateText } from '../../../../shared/text/truncate.ts'
import { addLayers, sortKeyInFront } from '../../controller/create-layers.ts'
import { skippedContentMessage } from '../../controller/svg-import.ts'
import { agentPageOf, rejectCall, requireLayer, type ToolEnv } from '../calls/tool-env.ts'
import { importedImageOf } from './import-images.ts'
import { layerTypeWithArticle, summarizeLayer } from './summaries.ts'
import {
  createWriteResult,
  findUnknownArgs,
  type LayerSpec,
  type LayerWriteResult,
  writeLayerSpecs,
} from './write-specs.ts'

export const MAX_LAYERS = 5000
const MAX_DEPTH = 24
/** Distance between new layers for which the agent has given no position, in page units. */
const GAP = 100
/** If new layers are larger than the visible area, they start at this distance from its edge, in page units. */
const MARGIN = 40
const MAX_NAME_LENGTH = 60
/**
 * Maximum number of characters in all SVGs of a tool call together. Even a single path that is longer would block the
 * editor for seconds.
 */
const MAX_SVG_CHARS = 500_000

type Spec = Readonly<Record<string, unknown>>

/**
 * Fields of a new group. Groups are stored as frames that are always as large as their contents and have no appearance
 * of their own.
 */
const GROUP_FIELDS: EngineNodeChange = {
  type: 'FRAME',
  name: 'Group',
  resizeToFit: true,
  frameMaskDisabled: true,
}
const DEFAULT_SIZES: Readonly<Record<string, { x: number; y: number }>> = {
  SECTION: { x: 400, y: 400 },
  TEXT: { x: 100, y: 20 },
  LINE: { x: 100, y: 0 },
}
const DEFAULT_SIZE = { x: 100, y: 100 }

const POSITION_PROPERTIES = ['x', 'y', 'rotation'] as const
const transformOf = (spec: Spec) => {
  const asked = Object.fromEntries(POSITION_PROPERTIES.map((name) => [name, spec[name]]))
  return convertLayerProperties(asked, { type: 'FRAME' }, null).fields.transform ?? IDENTITY_MATRIX
}

/** Returns a size if a file can store it. Other values are rejected later, with the reason. */
const validSize = (value: unknown): number | undefined =>
  typeof value === 'number' && value >= 0 && value <= MAX_EXACT_NUMBER ? value : undefined

/** An SVG that was converted into layers. They will be placed into a new frame. */
interface SvgDrawing {
  id: string
  message: EngineMessage
  parent: string
  position: string
  transform: Matrix
  spec: Spec
  /** Describes which parts of the SVG couldn't be converted, such as images. */
  leftOut: string | null
}

interface CreationPlan {
  changes: EngineNodeChange[]
  drawings: SvgDrawing[]
  /** Number of layers in all drawings. */
  drawn: number
  /** Number of characters in the SVGs of all drawings. */
  read: number
  queue: LayerSpec[]
  problems: { property: string; reason: string }[]
  /**
   * Nested frames that were filled with white because the agent didn't specify fills. The response to the agent
   * mentions them.
   */
  white: string[]
  /** Names of properties that the agent has passed but that can't be set when creating a layer. */
  described: Set<string>
}

/**
 * Fields that `get_design_context` returns but `create_nodes` can't set. The value is the tool that can set the field,
 * if any.
 */
const NOT_CREATABLE: Readonly<Record<string, string | null>> = {
  id: null,
  css: null,
  mixedStyles: null,
  textLength: null,
  component: null,
  codeConnect: null,
  childCount: null,
  variantProperties: null,
  componentPropertyDefinitions: null,
  boundVariables: 'bind_variable',
  styles: 'apply_style',
  reactions: 'add_interaction',
  prototype: 'set_prototype_settings',
}

/**
 * Returns only the properties that can be set when creating a layer. Agents often pass on a whole description that they
 * have read. The names of the other properties are added to `removedNames`.
 */
function pickSettableProperties(
  { type, children, svg, ...rest }: Record<string, unknown>,
  removedNames: Set<string>,
): Spec {
  for (const name of Object.keys(NOT_CREATABLE))
    if (Object.hasOwn(rest, name)) {
      delete rest[name]
      removedNames.add(name)
    }
  return rest
}

/** Matches the SVG elements that become layers. */
const SVG_SHAPES = /<(?:[\w-]+:)?(?:path|rect|circle|ellipse|line|polyline|polygon|use)\b/g

/**
 * Converts an SVG into layers. Returns null if it draws nothing. Rejects the tool call if it would create too many
 * layers in total.
 */
function convertSvg({ ed: { engine } }: ToolEnv, svg: string, argPath: string, creationPlan: CreationPlan) {
  const needRoom = (layers: number) => {
    if (creationPlan.changes.length + creationPlan.drawn + layers > MAX_LAYERS)
      rejectCall(
        `${argPath}: a call makes at most ${MAX_LAYERS} layers, and this SVG adds ${layers}. Draw it with fewer shapes, or use place_image.`,
      )
  }
  // Count the shapes first, because reading an SVG that is far too large would take seconds.
  needRoom(svg.match(SVG_SHAPES)?.length ?? 0)
  creationPlan.read += svg.length
  if (creationPlan.read > MAX_SVG_CHARS)
    rejectCall(
      `${argPath}: the SVGs of a call have at most ${MAX_SVG_CHARS} characters. Draw with fewer points, or use place_image.`,
    )
  const { message, layers, skipped, tooLarge } = svgToMessage(svg, undefined, {
    frame: true,
    colorProfile: engine.colorProfile,
  })
  if (tooLarge)
    rejectCall(`${argPath}: too large or too complex. Draw it with fewer shapes, or use place_image.`)
  needRoom(layers)
  creationPlan.drawn += layers
  return message && { message, leftOut: skippedContentMessage(skipped) }
}

/** Adds a layer and everything inside it to the plan. Returns the layer's id, or null if it can't be created. */
function planLayer(
  env: ToolEnv,
  spec: unknown,
  parentId: string,
  sortKey: string,
  argPath: string,
  creationPlan: CreationPlan,
  depth = 1,
): string | null {
  const problem = (property: string, reason: string) => {
    creationPlan.problems.push({ property, reason })
    return null
  }
  if (!isObject(spec)) return problem(argPath, 'an object {type, …}')
  if (creationPlan.changes.length + creationPlan.drawn >= MAX_LAYERS)
    rejectCall(`nodes: a call makes at most ${MAX_LAYERS} layers. Make the rest with another one.`)
  if (depth > MAX_DEPTH) return problem(argPath, `layers lie at most ${MAX_DEPTH} deep`)
  const { engine } = env.ed
  const id = engine.newGuid()
  const transform = transformOf(spec)
  const rest = pickSettableProperties(spec, creationPlan.described)
  const image = importedImageOf(spec)
  if (typeof spec.svg === 'string') {
    const drawing = convertSvg(env, spec.svg, `${argPath}.svg`, creationPlan)
    if (!drawing)
      return problem(`${argPath}.svg`, 'the SVG draws nothing (paths, shapes; text and images are left out)')
    creationPlan.drawings.push({ ...drawing, id, parent: parentId, position: sortKey, transform, spec: rest })
    return id
  }
  const { type } = spec
  if (!CREATABLE_TYPES.includes(type as never))
    return problem(
      `${argPath}.type`,
      `${JSON.stringify(type) ?? 'nothing'}: one of ${CREATABLE_TYPES.join(', ')} (components, instances, vectors: run_command; svg: {svg: "<svg …>"})`,
    )
  const children = Array.isArray(spec.children) ? (spec.children as unknown[]) : []
  if (type === 'GROUP' && children.length === 0) return problem(`${argPath}.children`, 'GROUP needs children')
  const look = type === 'GROUP' ? GROUP_FIELDS : defaultPropertiesOfNewLayer(type as string)!
  const usual = DEFAULT_SIZES[type as string] ?? DEFAULT_SIZE
  const [width, height] = [validSize(spec.width), validSize(spec.height)]
  const size =
    type === 'TEXT'
      ? usual
      : {
          x: width || usual.x,
          y: height ?? usual.y,
        }
  const said =
    typeof spec.characters === 'string' ? truncateText(spec.characters.trim(), MAX_NAME_LENGTH) : ''
  creationPlan.changes.push({
    ...look,
    guid: id,
    phase: 'CREATED',
    name:
      typeof spec.name === 'string' && !findLengthProblem(spec.name, true)
        ? spec.name
        : (type === 'TEXT' && said) || look.name,
    size,
    transform,
    parentIndex: { guid: parentId, position: sortKey },
  })
  creationPlan.queue.push({ id, spec: rest, ...(image && { image }) })
  if (type === 'FRAME' && depth > 1 && children.length > 0 && !image && spec.fills === undefined)
    creationPlan.white.push(id)
  let last = ''
  for (const [i, child] of children.entries())
    planLayer(env, child, id, (last = keyAfter(last)), `${argPath}.children[${i}]`, creationPlan, depth + 1)
  return id
}

type Engine = ToolEnv['ed']['engine']

const throwRefused = (status: Status) => rejectCall(`The engine refused the layers (status ${status}).`)

/** Returns a free position on a page: to the right of all its layers, at the height of the rightmost one. */
function findFreePosition(
  { engine }: Pick<ToolEnv['ed'], 'engine'>,
  pageId: string,
): { x: number; y: number } {
  const { childIds = [] } = engine.readNode(pageId, { fields: [], childIds: true }) ?? {}
  let [right, top] = [Number.NEGATIVE_INFINITY, 0]
  for (const { size, transform = IDENTITY_MATRIX } of engine.readNodes(childIds, {
    fields: ['size', 'transform'],
  })) {
    const end = transform.m02 + (size?.x ?? 0)
    if (end > right) [right, top] = [end, transform.m12]
  }
  return right === Number.NEGATIVE_INFINITY
    ? { x: 0, y: 0 }
    : { x: Math.round(right + GAP), y: Math.round(top) }
}

/** Adds an SVG's layers to the document, in a new frame. */
function createSvgLayers({ ed }: ToolEnv, { id, message, parent, position, transform }: SvgDrawing): void {
  const { engine } = ed
  const [top, ...inside] = message.nodeChanges
  const ids = new Map([[top?.guid, id]])
  for (const { guid } of inside) if (guid) ids.set(guid, engine.newGuid())
  const nodeChanges = [
    {
      ...top,
      guid: id,
      phase: 'CREATED' as const,
      transform,
      parentIndex: { guid: parent, position },
    },
    ...inside.map((change) => ({
      ...change,
      guid: ids.get(change.guid ?? '') ?? engine.newGuid(),
      phase: 'CREATED' as const,
      parentIndex: { ...change.parentIndex, guid: ids.get(change.parentIndex?.guid ?? '') ?? id },
    })),
  ] as EngineNodeChange[]
  addLayers(ed, { nodeChanges, blobs: message.blobs }, throwRefused)
}

/**
 * Returns where to place the first layers on a page that the user sees: in the centre of the view, or near its corner
 * if they are larger than the view.
 */
function centeredRowPosition({ x, y, width, height }: Box, sizes: readonly { x: number; y: number }[]) {
  const row = sizes.reduce((sum, size) => sum + size.x + GAP, -GAP)
  const tallest = Math.max(...sizes.map((size) => size.y))
  return {
    x: Math.round(x + Math.max(MARGIN, (width - row) / 2)),
    y: Math.round(y + Math.max(MARGIN, (height - tallest) / 2)),
  }
}

/** Places new layers that have no position next to each other. */
function placeSideBySide(
  engine: Engine,
  ids: readonly string[],
  startPosition: { x: number; y: number },
  view: Box | null,
): void {
  const sizes = new Map(
    engine.readNodes(ids, { fields: ['size', 'transform'] }).map((node) => [node.guid, node]),
  )
  const known = [...sizes.values()].flatMap(({ size }) => size ?? [])
  const from = view && known.length > 0 ? centeredRowPosition(view, known) : startPosition
  let { x } = from
  const writes = ids.flatMap((id) => {
    const node = sizes.get(id)
    if (!node) return []
    const transform = { ...(node.transform ?? IDENTITY_MATRIX), m02: x, m12: from.y }
    x = Math.round(x + (node.size?.x ?? 0) + GAP)
    return { refs: [id], fields: { transform } }
  })
  engine.setEach(writes)
}

const MAX_NAMED = 20

const describeWhiteFrames = (ids: readonly string[]) =>
  `White, since they have no fills: ${ids.slice(0, MAX_NAMED).join(', ')}${ids.length > MAX_NAMED ? ' …' : ''}. With fills [] what is behind them shows.`

const describeIgnored = (names: ReadonlySet<string>) =>
  `Left out, since it isn't made here: ${[...names].map((name) => (NOT_CREATABLE[name] ? `${name} (${NOT_CREATABLE[name]})` : name)).join(', ')}.`

const hasPosition = (spec: unknown) => isObject(spec) && (spec.x !== undefined || spec.y !== undefined)

/** Creates layers with everything inside them, as one change. Images in the descriptions must already be imported. */
export function createNodes(
  env: ToolEnv,
  args: { parentId?: unknown; nodes?: unknown; missingFonts?: string[] },
): ToolResult {
  const { nodes: specs, parentId, missingFonts = [], ...others } = args
  if (!Array.isArray(specs) || specs.length === 0) return rejectCall('nodes: give at least one spec')
  const { engine } = env.ed
  const wanted = parentId === undefined || parentId === null || parentId === '' ? agentPageOf(env) : parentId
  if (!wanted) return rejectCall('No page to create on.')
  const parent: NodeRecord = requireLayer(env, wanted, ['resizeToFit', 'isStateGroup'])
  if (!canContainLayers(parent.type))
    rejectCall(
      `parentId: ${parent.guid} is ${layerTypeWithArticle(parent)} and can't hold layers (use a frame, group, section or page).`,
    )
  const isPage = parent.type === 'CANVAS'
  // Read these now. During the change, the current page and the selection are those of the agent, not of the user.
  const isSeen = isPage && env.ed.store.page === parent.guid
  const isEmpty = !engine.readNode(parent.guid, { fields: [], childIds: true })?.childIds?.length
  const view = isSeen && isEmpty && specs.every((spec) => !hasPosition(spec)) ? engine.viewBox() : null

  return env.write('Create layers', () => {
    const to: CreationPlan = {
      changes: [],
      drawings: [],
      drawn: 0,
      read: 0,
      queue: [],
      problems: findUnknownArgs('create_nodes', others),
      white: [],
      described: new Set(),
    }
    const spot = isPage ? findFreePosition(env.ed, parent.guid) : null
    const home = isIdInsideInstance(parent.guid) ? engine.slotContent(parent.guid) : parent.guid
    if (!home) return rejectCall(`parentId: ${parent.guid} lies in an instance, where only slots take layers`)
    let position = sortKeyInFront(env.ed, home)
    const top = specs.map((spec: unknown, i) => {
      const id = planLayer(env, spec, home, position, `nodes[${i}]`, to)
      position = keyAfter(position)
      return id
    })
    if (to.changes.length > 0) addLayers(env.ed, { nodeChanges: to.changes }, throwRefused)
    for (const drawing of to.drawings) {
      const { id, spec } = drawing
      const image = importedImageOf(spec)
      createSvgLayers(env, drawing)
      to.queue.push({ id, spec, ...(image && { image }) })
    }
    const results: LayerWriteResult[] = writeLayerSpecs(engine, to.queue, {
      creating: true,
      knownTexts: env.knownTexts,
    })
    for (const { id, leftOut } of to.drawings)
      if (leftOut)
        results.find(({ nodeId }) => nodeId === id)?.rejected.push({ property: 'svg', reason: leftOut })
    const made = top.flatMap((id, i) => (id ? [{ id, isFree: !hasPosition(specs[i]) }] : []))
    const free = made.filter(({ isFree }) => isFree).map(({ id }) => id)
    if (spot && free.length > 0) placeSideBySide(engine, free, spot, view)
    if (to.problems.length > 0)
      results.push({
        nodeId: '(not created)',
        applied: [],
        rejected: to.problems,
        notApplied: [],
        values: {},
      })
    const notes = [
      ...(to.white.length > 0 ? [describeWhiteFrames(to.white)] : []),
      ...(to.described.size > 0 ? [describeIgnored(to.described)] : []),
    ]
    const created = engine.readNodes(made.map(({ id }) => id)).map((node) => summarizeLayer(node))
    return createWriteResult('create_nodes', results, {
      created,
      ...(missingFonts.length > 0 && { missingFonts }),
      ...(notes.length > 0 && { note: notes.join(' ') }),
    })
  })
}

/**
 * Runs `create`. If this adds the first layers of a page outside the user's view, zooms out to show them. Agents like
 * to start at 0, 0, which may be behind a panel.
 */
export function createAndRevealFirstLayers(
  { ed }: Pick<ToolEnv, 'ed'>,
  specs: unknown,
  create: () => ToolResult,
): ToolResult {
  const { engine, store } = ed
  const inside = () => engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []
  const wasEmpty = inside().length === 0
  const result = create()
  if (!wasEmpty || !Array.isArray(specs) || !specs.some(hasPosition)) return result
  const [made, view] = [engine.pageBox(inside()), engine.viewBox()]
  if (made && view && !boxContains(view, made)) engine.command('ZOOM_TO_FIT')
  return result
}
