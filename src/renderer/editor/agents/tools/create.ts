import type { NodeRecord, Status } from '../../../../../engine/index.ts'
import { CREATABLE_TYPES, fieldsOf, newLook } from '../../../../shared/agents/schema/index.ts'
import { tooLong } from '../../../../shared/agents/schema/limits.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import { holdsLayers, isInner } from '../../../../shared/document/kinds.ts'
import { type Box, contains, IDENTITY, type Matrix } from '../../../../shared/geometry/matrix.ts'
import { isObject } from '../../../../shared/json.ts'
import { LARGEST } from '../../../../shared/properties/index.ts'
import { type EngineMessage, type EngineNodeChange, keyAfter } from '../../../../shared/schema/index.ts'
import { svgToMessage } from '../../../../shared/svg/message.ts'
import { clip } from '../../../../shared/text/clip.ts'
import { addLayers, topKey } from '../../controller/create.ts'
import { leftOut } from '../../controller/drawings.ts'
import { must, pageOf, refuse, type ToolEnv } from '../calls/env.ts'
import { brief, kindOf } from './brief.ts'
import { imageOn } from './pictures.ts'
import { type LayerSpec, type LayerWriteResult, unusedArgs, writeResult, writeSpecs } from './write-specs.ts'

export const MOST_LAYERS = 5000
const DEEPEST = 24
/** Between layers that found a place by themselves. */
const GAP = 100
/** Between the edge of what somebody sees and what begins there. */
const MARGIN = 40
const LONGEST_NAME = 60
/** Characters in all SVGs of a call. A single path with more takes seconds in which nobody could draw. */
const LONGEST_DRAWINGS = 500_000

type Spec = Readonly<Record<string, unknown>>

/** A group is a frame as large as what is in it, and has no look of its own. */
const GROUP: EngineNodeChange = { type: 'FRAME', name: 'Group', resizeToFit: true, frameMaskDisabled: true }
const SIZES: Readonly<Record<string, { x: number; y: number }>> = {
  SECTION: { x: 400, y: 400 },
  TEXT: { x: 100, y: 20 },
  LINE: { x: 100, y: 0 },
}
const AREA = { x: 100, y: 100 }

const PLACE = ['x', 'y', 'rotation'] as const
const placeOf = (spec: Spec) => {
  const asked = Object.fromEntries(PLACE.map((name) => [name, spec[name]]))
  return fieldsOf(asked, { type: 'FRAME' }, null).fields.transform ?? IDENTITY
}

/** A size that a file can hold. What it can't is refused later, with its reason. */
const sizeIn = (value: unknown): number | undefined =>
  typeof value === 'number' && value >= 0 && value <= LARGEST ? value : undefined

/** An SVG's layers, which come into a frame of their own. */
interface Drawing {
  id: string
  message: EngineMessage
  parent: string
  position: string
  transform: Matrix
  spec: Spec
  /** What of it didn't become layers, in words. */
  leftOut: string | null
}

interface Plan {
  changes: EngineNodeChange[]
  drawings: Drawing[]
  /** How many layers these have. */
  drawn: number
  /** How many characters their SVGs have. */
  read: number
  queue: LayerSpec[]
  problems: { property: string; reason: string }[]
  /** Frames in others that are white because nobody said anything else. */
  white: string[]
  /** What specs held that no layer can be made with. */
  described: Set<string>
}

/** What get_design_context says of layers beside their properties, and the tools that set it. */
const DESCRIBED: Readonly<Record<string, string | null>> = {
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

/** The properties alone. Somebody who makes layers of what they have read hears once what else was in it. */
function strip({ type, children, svg, ...rest }: Record<string, unknown>, described: Set<string>): Spec {
  for (const name of Object.keys(DESCRIBED))
    if (Object.hasOwn(rest, name)) {
      delete rest[name]
      described.add(name)
    }
  return rest
}

/** Elements that become layers. */
const SHAPES = /<(?:[\w-]+:)?(?:path|rect|circle|ellipse|line|polyline|polygon|use)\b/g

/** The layers of an SVG; null when it draws nothing. Refuses the call when they would be too many with all the others. */
function readSvg({ ed: { engine } }: ToolEnv, svg: string, path: string, to: Plan) {
  const needRoom = (layers: number) => {
    if (to.changes.length + to.drawn + layers > MOST_LAYERS)
      refuse(
        `${path}: a call makes at most ${MOST_LAYERS} layers, and this SVG adds ${layers}. Draw it with fewer shapes, or use place_image.`,
      )
  }
  // what is far too much takes seconds just to be read
  needRoom(svg.match(SHAPES)?.length ?? 0)
  to.read += svg.length
  if (to.read > LONGEST_DRAWINGS)
    refuse(
      `${path}: the SVGs of a call have at most ${LONGEST_DRAWINGS} characters. Draw with fewer points, or use place_image.`,
    )
  const { message, layers, skipped, tooLarge } = svgToMessage(svg, undefined, {
    frame: true,
    colorProfile: engine.colorProfile,
  })
  if (tooLarge) refuse(`${path}: too large or too complex. Draw it with fewer shapes, or use place_image.`)
  needRoom(layers)
  to.drawn += layers
  return message && { message, leftOut: leftOut(skipped) }
}

/** Notes a layer and all that lies in it; answers its id, or null for one that can't be made. */
function plan(
  env: ToolEnv,
  spec: unknown,
  parent: string,
  position: string,
  path: string,
  to: Plan,
  depth = 1,
): string | null {
  const problem = (property: string, reason: string) => {
    to.problems.push({ property, reason })
    return null
  }
  if (!isObject(spec)) return problem(path, 'an object {type, …}')
  if (to.changes.length + to.drawn >= MOST_LAYERS)
    refuse(`nodes: a call makes at most ${MOST_LAYERS} layers. Make the rest with another one.`)
  if (depth > DEEPEST) return problem(path, `layers lie at most ${DEEPEST} deep`)
  const { engine } = env.ed
  const id = engine.newGuid()
  const transform = placeOf(spec)
  const rest = strip(spec, to.described)
  const image = imageOn(spec)
  if (typeof spec.svg === 'string') {
    const drawing = readSvg(env, spec.svg, `${path}.svg`, to)
    if (!drawing)
      return problem(`${path}.svg`, 'the SVG draws nothing (paths, shapes; text and images are left out)')
    to.drawings.push({ ...drawing, id, parent, position, transform, spec: rest })
    return id
  }
  const { type } = spec
  if (!CREATABLE_TYPES.includes(type as never))
    return problem(
      `${path}.type`,
      `${JSON.stringify(type) ?? 'nothing'}: one of ${CREATABLE_TYPES.join(', ')} (components, instances, vectors: run_command; svg: {svg: "<svg …>"})`,
    )
  const children = Array.isArray(spec.children) ? (spec.children as unknown[]) : []
  if (type === 'GROUP' && children.length === 0) return problem(`${path}.children`, 'GROUP needs children')
  const look = type === 'GROUP' ? GROUP : newLook(type as string)!
  const usual = SIZES[type as string] ?? AREA
  const [width, height] = [sizeIn(spec.width), sizeIn(spec.height)]
  const size =
    type === 'TEXT'
      ? usual
      : {
          x: width || usual.x,
          y: height ?? usual.y,
        }
  const said = typeof spec.characters === 'string' ? clip(spec.characters.trim(), LONGEST_NAME) : ''
  to.changes.push({
    ...look,
    guid: id,
    phase: 'CREATED',
    name:
      typeof spec.name === 'string' && !tooLong(spec.name, true)
        ? spec.name
        : (type === 'TEXT' && said) || look.name,
    size,
    transform,
    parentIndex: { guid: parent, position },
  })
  to.queue.push({ id, spec: rest, ...(image && { image }) })
  if (type === 'FRAME' && depth > 1 && children.length > 0 && !image && spec.fills === undefined)
    to.white.push(id)
  let last = ''
  for (const [i, child] of children.entries())
    plan(env, child, id, (last = keyAfter(last)), `${path}.children[${i}]`, to, depth + 1)
  return id
}

type Engine = ToolEnv['ed']['engine']

const refused = (status: Status) => refuse(`The engine refused the layers (status ${status}).`)

/** Right of everything on a page, as high as what lies furthest there. */
function freeSpot({ engine }: Pick<ToolEnv['ed'], 'engine'>, page: string): { x: number; y: number } {
  const { childIds = [] } = engine.readNode(page, { fields: [], childIds: true }) ?? {}
  let [right, top] = [Number.NEGATIVE_INFINITY, 0]
  for (const { size, transform = IDENTITY } of engine.readNodes(childIds, {
    fields: ['size', 'transform'],
  })) {
    const end = transform.m02 + (size?.x ?? 0)
    if (end > right) [right, top] = [end, transform.m12]
  }
  return right === Number.NEGATIVE_INFINITY
    ? { x: 0, y: 0 }
    : { x: Math.round(right + GAP), y: Math.round(top) }
}

/** Puts a drawing into the file as a frame that holds its paths. */
function createDrawing({ ed }: ToolEnv, { id, message, parent, position, transform }: Drawing): void {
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
  addLayers(ed, { nodeChanges, blobs: message.blobs }, refused)
}

/** Where layers begin that come first on the page in view: in its middle, or at its edges when they are larger. */
function spotInView({ x, y, width, height }: Box, sizes: readonly { x: number; y: number }[]) {
  const row = sizes.reduce((sum, size) => sum + size.x + GAP, -GAP)
  const tallest = Math.max(...sizes.map((size) => size.y))
  return {
    x: Math.round(x + Math.max(MARGIN, (width - row) / 2)),
    y: Math.round(y + Math.max(MARGIN, (height - tallest) / 2)),
  }
}

/** Gives those that have no place of their own one beside the other. */
function spreadOut(
  engine: Engine,
  ids: readonly string[],
  spot: { x: number; y: number },
  view: Box | null,
): void {
  const sizes = new Map(
    engine.readNodes(ids, { fields: ['size', 'transform'] }).map((node) => [node.guid, node]),
  )
  const known = [...sizes.values()].flatMap(({ size }) => size ?? [])
  const from = view && known.length > 0 ? spotInView(view, known) : spot
  let { x } = from
  const writes = ids.flatMap((id) => {
    const node = sizes.get(id)
    if (!node) return []
    const transform = { ...(node.transform ?? IDENTITY), m02: x, m12: from.y }
    x = Math.round(x + (node.size?.x ?? 0) + GAP)
    return { refs: [id], fields: { transform } }
  })
  engine.setEach(writes)
}

const MOST_NAMED = 20

const whiteNote = (ids: readonly string[]) =>
  `White, since they have no fills: ${ids.slice(0, MOST_NAMED).join(', ')}${ids.length > MOST_NAMED ? ' …' : ''}. With fills [] what is behind them shows.`

const describedNote = (names: ReadonlySet<string>) =>
  `Left out, since it isn't made here: ${[...names].map((name) => (DESCRIBED[name] ? `${name} (${DESCRIBED[name]})` : name)).join(', ')}.`

const hasPlace = (spec: unknown) => isObject(spec) && (spec.x !== undefined || spec.y !== undefined)

/** Makes layers with all that lies in them, in one write. Their pictures are in the file already. */
export function createNodes(
  env: ToolEnv,
  args: { parentId?: unknown; nodes?: unknown; missingFonts?: string[] },
): ToolResult {
  const { nodes: specs, parentId, missingFonts = [], ...others } = args
  if (!Array.isArray(specs) || specs.length === 0) return refuse('nodes: give at least one spec')
  const { engine } = env.ed
  const wanted = parentId === undefined || parentId === null || parentId === '' ? pageOf(env) : parentId
  if (!wanted) return refuse('No page to create on.')
  const parent: NodeRecord = must(env, wanted, ['resizeToFit', 'isStateGroup'])
  if (!holdsLayers(parent.type))
    refuse(
      `parentId: ${parent.guid} is ${kindOf(parent)} and can't hold layers (use a frame, group, section or page).`,
    )
  const isPage = parent.type === 'CANVAS'
  // inside the write, page and selection are the agent's
  const isSeen = isPage && env.ed.store.page === parent.guid
  const isEmpty = !engine.readNode(parent.guid, { fields: [], childIds: true })?.childIds?.length
  const view = isSeen && isEmpty && specs.every((spec) => !hasPlace(spec)) ? engine.viewBox() : null

  return env.write('Create layers', () => {
    const to: Plan = {
      changes: [],
      drawings: [],
      drawn: 0,
      read: 0,
      queue: [],
      problems: unusedArgs('create_nodes', others),
      white: [],
      described: new Set(),
    }
    const spot = isPage ? freeSpot(env.ed, parent.guid) : null
    const home = isInner(parent.guid) ? engine.slotContent(parent.guid) : parent.guid
    if (!home) return refuse(`parentId: ${parent.guid} lies in an instance, where only slots take layers`)
    let position = topKey(env.ed, home)
    const top = specs.map((spec: unknown, i) => {
      const id = plan(env, spec, home, position, `nodes[${i}]`, to)
      position = keyAfter(position)
      return id
    })
    if (to.changes.length > 0) addLayers(env.ed, { nodeChanges: to.changes }, refused)
    for (const drawing of to.drawings) {
      const { id, spec } = drawing
      const image = imageOn(spec)
      createDrawing(env, drawing)
      to.queue.push({ id, spec, ...(image && { image }) })
    }
    const results: LayerWriteResult[] = writeSpecs(engine, to.queue, {
      creating: true,
      knownTexts: env.knownTexts,
    })
    for (const { id, leftOut } of to.drawings)
      if (leftOut)
        results.find(({ nodeId }) => nodeId === id)?.rejected.push({ property: 'svg', reason: leftOut })
    const made = top.flatMap((id, i) => (id ? [{ id, isFree: !hasPlace(specs[i]) }] : []))
    const free = made.filter(({ isFree }) => isFree).map(({ id }) => id)
    if (spot && free.length > 0) spreadOut(engine, free, spot, view)
    if (to.problems.length > 0)
      results.push({
        nodeId: '(not created)',
        applied: [],
        rejected: to.problems,
        notApplied: [],
        values: {},
      })
    const notes = [
      ...(to.white.length > 0 ? [whiteNote(to.white)] : []),
      ...(to.described.size > 0 ? [describedNote(to.described)] : []),
    ]
    const created = engine.readNodes(made.map(({ id }) => id)).map((node) => brief(node))
    return writeResult('create_nodes', results, {
      created,
      ...(missingFonts.length > 0 && { missingFonts }),
      ...(notes.length > 0 && { note: notes.join(' ') }),
    })
  })
}

/**
 * Runs what may bring a page its first layers. Agents like to begin at 0, 0, which may lie under a panel: whoever looks at
 * an empty page sees what comes.
 */
export function showingFirst(
  { ed }: Pick<ToolEnv, 'ed'>,
  specs: unknown,
  create: () => ToolResult,
): ToolResult {
  const { engine, store } = ed
  const inside = () => engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []
  const wasEmpty = inside().length === 0
  const result = create()
  if (!wasEmpty || !Array.isArray(specs) || !specs.some(hasPlace)) return result
  const [made, view] = [engine.pageBox(inside()), engine.viewBox()]
  if (made && view && !contains(view, made)) engine.command('ZOOM_TO_FIT')
  return result
}
