import {
  type ArgumentValues,
  layerRefs,
  list,
  number,
  oneOf,
  optional,
  text,
} from '../../src/shared/calls/arguments.ts'
import { isAutoLayoutMode, isFrame, isGroup, isInstance } from '../../src/shared/document/layer-kinds.ts'
import { boxContains, boxesOverlap, transformedBounds, unionBoxes } from '../../src/shared/geometry/matrix.ts'
import { hugsContent, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import { requireMovableLayers } from '../commands/arrange.ts'
import { defineCommand, defineLayerCommand } from '../commands/command.ts'
import { createLayerNameGenerator, nextLayerName } from '../commands/free-name.ts'
import { UNCLIPPED_FRAME_FIELDS, wrapInContainer } from '../commands/structure.ts'
import { boundingBoxOnPage, withoutDescendants } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { NodeChange } from '../layer.ts'
import { sortByPaintOrder } from '../scene/page-scenes.ts'
import type { Write } from '../steps/write.ts'
import { isVisibleInFlow, isWrappingRow } from './edit-in-layout.ts'
import {
  countLinesAlong,
  DEFAULT_SPACE,
  detectAutoLayout,
  findDirection,
  HUG_SIZING,
  type LayoutItem,
} from './find-layout.ts'
import { selectTracks } from './grid-track-labels.ts'
import {
  commonConstraintsOf,
  filledSidesOf,
  isPositionedByAutoLayout,
  makeFrameFillSides,
  removeAutoLayout,
} from './position-fields.ts'

type Direction = 'HORIZONTAL' | 'VERTICAL'

const hasAutoLayout = (node: DocNode) => isAutoLayoutMode(node.get('stackMode'))
/** Whether auto layout can be removed from a layer. Instances keep the auto layout of their component. */
const canRemoveAutoLayout = (node: DocNode) => hasAutoLayout(node) && !isInstance(node)
/**
 * Whether auto layout can be added to this layer itself, which turns a group into a frame. A layer with a mask in it
 * needs a new frame around it instead, as auto layout would move the masked layers away from the mask.
 */
const canHaveAutoLayout = (node: DocNode) =>
  !isInstance(node) && (isFrame(node) || isGroup(node)) && !node.nodes.some((child) => child.get('mask'))

const lacksAutoLayout = (node: DocNode | null) =>
  !!node?.nodes.length && canHaveAutoLayout(node) && !hasAutoLayout(node)

const fitsItsText = ({ rec }: DocNode, axis: 'x' | 'y') =>
  rec.type === 'TEXT' && hugsContent(rec as SizingNode, axis)
const layoutItemOf = (node: DocNode): LayoutItem => ({
  box: transformedBounds(node.laid.transform, 0, 0, node.laid.size.x, node.laid.size.y),
  isText: node.type === 'TEXT',
  hugs: { x: fitsItsText(node, 'x'), y: fitsItsText(node, 'y') },
})

/** Adds auto layout to a frame, with the direction, gaps and padding that its children already seem to have. */
function addDetectedLayout(write: Write, frame: DocNode, keepsSize: boolean, chosenDirection?: Direction) {
  const children = frame.nodes.filter(isVisibleInFlow)
  if (!children.length) {
    const side = { stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' } as const
    write.set(frame, { stackMode: chosenDirection ?? 'HORIZONTAL', stackSpacing: DEFAULT_SPACE, ...side })
    return
  }
  const found = detectAutoLayout(frame.laid.size, children.map(layoutItemOf), keepsSize, chosenDirection)
  // The frame becomes a row or column last, when its children are in their final order. Otherwise each change of the
  // order would move them
  const ordered = found.order.map((from) => children[from]!)
  const isFirstOnTop = isFirstPaintedOnTop(frame, ordered)
  const moving = new Set<DocNode>()
  // Children that already are in the right order keep their index, and only the others count as moved
  let next = 0
  const placed = new Set<DocNode>()
  for (const child of ordered) {
    while (placed.has(frame.nodes[next]!)) next++
    if (frame.nodes[next] !== child) moving.add(child)
    placed.add(child)
  }
  write.reorderChildren(frame, [...ordered, ...frame.nodes.filter((node) => !placed.has(node))], moving)
  found.order.forEach((from) => {
    if (Object.keys(found.items[from]).length) write.set(children[from], found.items[from])
  })
  write.set(frame, { ...found.container, stackReverseZIndex: isFirstOnTop || undefined })
}

/** Whether layers that overlap in a row or column are painted with the first one in front, as avatars often are. */
function isFirstPaintedOnTop(frame: DocNode, ordered: readonly DocNode[]): boolean {
  const boxes = ordered.map((node) => layoutItemOf(node).box)
  const pairs = ordered
    .slice(1)
    .flatMap((node, i) => (boxesOverlap(boxes[i]!, boxes[i + 1]!) ? [[ordered[i]!, node]] : []))
  return (
    pairs.length > 0 &&
    pairs.every(([before, after]) => frame.nodes.indexOf(before!) > frame.nodes.indexOf(after!))
  )
}

const ADD = { direction: optional(oneOf('HORIZONTAL', 'VERTICAL')) }

function addAutoLayout(
  engine: EngineInstance,
  { direction: chosenDirection }: ArgumentValues<typeof ADD>,
  layerIds: readonly string[],
): string[] {
  const nodes = requireMovableLayers(engine, layerIds)
  if (nodes.some((node) => node.type === 'SECTION')) engine.refuse({ code: 'nothing-to-apply' })
  const write = engine.steps.write!
  const [only] = nodes
  if (nodes.length === 1 && canHaveAutoLayout(only) && !hasAutoLayout(only)) {
    if (isGroup(only))
      write.set(only, { ...UNCLIPPED_FRAME_FIELDS, resizeToFit: undefined, ...commonConstraintsOf([only]) })
    addDetectedLayout(write, only, true, chosenDirection)
    engine.select([only.key])
    return [only.key]
  }
  // The new frame gets padding, as a button needs it around its label. Layers that already are in an auto layout, or on
  // the background of a card, keep their positions instead
  const together = nodes.length > 1 && nodes.some((node) => node.parent && hasAutoLayout(node.parent))
  const filling = filledSidesOf(nodes)
  const isCard = isRearmostLayerBackground(engine, nodes)
  const room = together || isCard ? 0 : DEFAULT_SPACE
  const lines = chosenDirection ? null : findWrappingLayout(nodes)
  const frame = wrapInContainer(
    engine,
    nodes,
    { ...UNCLIPPED_FRAME_FIELDS, name: nextLayerName(engine, 'Frame') },
    room,
  )
  if (lines) {
    write.reorderChildren(
      frame,
      [...nodes].sort((a, b) => lines.order.indexOf(a) - lines.order.indexOf(b)),
      new Set(nodes),
    )
    write.set(frame, lines.layout)
  } else addDetectedLayout(write, frame, isCard, chosenDirection)
  makeFrameFillSides(write, frame, filling)
  engine.select([frame.key])
  return [frame.key]
}

/**
 * Returns the layout fields and the order for a new frame around layers from several lines of a wrapping row, so that
 * the frame keeps these lines. Returns null for other layers.
 */
function findWrappingLayout(nodes: readonly DocNode[]) {
  const { parent } = nodes[0]!
  if (!parent || !isWrappingRow(parent)) return null
  if (nodes.some((node) => node.parent !== parent || !isPositionedByAutoLayout(node))) return null
  if (
    countLinesAlong(
      nodes.map((node) => layoutItemOf(node).box),
      'y',
      'height',
    ) < 2
  )
    return null
  const layout = Object.fromEntries(
    WRAPPING_FIELDS.map((field) => [field, parent.rec[field]]),
  ) as Partial<NodeChange>
  return {
    order: [...parent.nodes],
    layout: { ...layout, stackPrimarySizing: 'FIXED', stackCounterSizing: HUG_SIZING } as const,
  }
}

const WRAPPING_FIELDS = [
  'stackMode',
  'stackWrap',
  'stackSpacing',
  'stackCounterSpacing',
  'stackPrimaryAlignItems',
  'stackCounterAlignItems',
  'stackReverseZIndex',
] as const

/** Whether the rearmost layer is larger than all others and behind them, like the background of a card or a button. */
function isRearmostLayerBackground(engine: EngineInstance, nodes: readonly DocNode[]): boolean {
  const [ground, ...others] = sortByPaintOrder(engine, withoutDescendants(nodes)).map(boundingBoxOnPage)
  const above = unionBoxes(others)
  // a layer of the same size isn't a background: one of the two was probably pasted over the other
  return !!above && boxContains(ground!, above) && !boxContains(above, ground!)
}

/**
 * Adds auto layout to a frame and to the frames in it, innermost first. Rows and columns that it finds among the
 * children get a frame of their own.
 */
function addAutoLayoutRecursively(
  engine: EngineInstance,
  write: Write,
  frame: DocNode,
  nextFrameName: () => string,
) {
  for (const child of [...frame.nodes])
    if (isFrame(child) && canHaveAutoLayout(child) && !hasAutoLayout(child) && child.nodes.length)
      addAutoLayoutRecursively(engine, write, child, nextFrameName)
  const children = frame.nodes.filter((node) => node.get('visible') && !coversFrame(node, frame))
  if (children.length > 2) {
    const down = findDirection(children.map((node) => layoutItemOf(node).box)) === 'VERTICAL'
    for (const line of divideIntoLines(children, down)) {
      if (line.length < 2 || line.length === children.length) continue
      const inner = wrapInContainer(engine, line, { ...UNCLIPPED_FRAME_FIELDS, name: nextFrameName() })
      engine.updateDerivedState()
      addDetectedLayout(write, inner, false, down ? 'HORIZONTAL' : 'VERTICAL')
      engine.updateDerivedState()
    }
  }
  addDetectedLayout(write, frame, true)
}

const coversFrame = (node: DocNode, frame: DocNode) =>
  node.laid.size.x >= frame.laid.size.x - 1 && node.laid.size.y >= frame.laid.size.y - 1

/**
 * Divides layers into lines. Layers are in the same line if their vertical ranges overlap or, if `asRows` is false,
 * their horizontal ranges.
 */
function divideIntoLines(nodes: readonly DocNode[], asRows: boolean): DocNode[][] {
  const [start, length] = asRows ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const sorted = nodes
    .map((node) => ({ node, box: layoutItemOf(node).box }))
    .sort((a, b) => a.box[start] - b.box[start])
  const lines: DocNode[][] = []
  let end = -Infinity
  for (const { node, box } of sorted) {
    if (box[start] >= end - 1) lines.push([])
    lines[lines.length - 1].push(node)
    end = Math.max(end, box[start] + box[length])
  }
  return lines
}

function* framesWithAutoLayout(nodes: Iterable<DocNode>): Iterable<DocNode> {
  for (const node of nodes) {
    if (canRemoveAutoLayout(node)) yield node
    yield* framesWithAutoLayout(node.nodes)
  }
}

/** Returns the layers for which `isSuitable` is true. If there are none, the running command ends with an error. */
function requireSuitableLayers(
  nodes: Iterable<DocNode>,
  engine: EngineInstance,
  isSuitable: (node: DocNode) => unknown,
): DocNode[] {
  const frames = [...nodes].filter(isSuitable)
  if (!frames.length) engine.refuse({ code: 'nothing-to-apply' })
  return frames
}

export const layoutCommands: Record<string, Command> = {
  ADD_AUTO_LAYOUT: defineLayerCommand('Add auto layout', ADD, addAutoLayout),
  REMOVE_AUTO_LAYOUT: defineCommand(
    'Remove auto layout',
    { refs: layerRefs },
    (it, _args, refs) => {
      for (const frame of requireSuitableLayers(requireMovableLayers(it, refs), it, canRemoveAutoLayout))
        removeAutoLayout(it.steps.write!, frame)
    },
    (it, refs) =>
      it.layers(refs).some((layer) => !layer.containingInstance && canRemoveAutoLayout(layer as DocNode)),
  ),
  REMOVE_ALL_AUTO_LAYOUT: defineLayerCommand('Remove auto layout', {}, (it, _args, refs) => {
    const frames = requireSuitableLayers(framesWithAutoLayout(requireMovableLayers(it, refs)), it, () => true)
    for (const frame of frames) removeAutoLayout(it.steps.write!, frame)
  }),
  SUGGEST_AUTO_LAYOUT: defineCommand(
    'Suggest auto layout',
    { refs: layerRefs },
    (it, _args, refs) => {
      const frames = requireSuitableLayers(requireMovableLayers(it, refs), it, lacksAutoLayout)
      const name = createLayerNameGenerator(it, 'Frame')
      for (const frame of frames) addAutoLayoutRecursively(it, it.steps.write!, frame, name)
      it.select(frames.map((frame) => frame.key))
    },
    (it, refs) => refs.some((ref) => lacksAutoLayout(it.doc.node(ref))),
  ),
  SET_STACK_LAYOUT_VERSION: defineLayerCommand(
    'Update layout',
    { version: number() },
    (it, { version }, refs) => {
      for (const node of requireMovableLayers(it, refs))
        it.steps.write!.set(node, { stackLayoutVersion: version })
    },
  ),
  SELECT_GRID_TRACKS: defineCommand(
    undefined,
    {
      frame: optional(text('a grid; else the selected one')),
      axis: oneOf('COLUMNS', 'ROWS'),
      tracks: list(number(), 'their places; [] clears'),
    },
    (it, { frame = it.selection[0] ?? '', axis, tracks }) => selectTracks(it, { frame, axis, tracks }),
  ),
}
