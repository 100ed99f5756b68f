import { isFlow, isFrame, isGroup, isInstance } from '../../src/shared/document/kinds.ts'
import { boundsOf } from '../../src/shared/geometry/matrix.ts'
import { needSome } from '../commands/arrange.ts'
import { freeName } from '../commands/freeName.ts'
import { FRAME_ROUND, wrap } from '../commands/structure.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { selectTracks } from './gridTracks.ts'
import { DEFAULT_SPACE, directionOf, findLayout, type Item } from './infer.ts'

type Direction = 'HORIZONTAL' | 'VERTICAL'

const hasLayout = (node: DocNode) => isFlow(node.get('stackMode'))
/** Groups become frames by it. */
const takesLayout = (node: DocNode) => !isInstance(node) && (isFrame(node) || isGroup(node))

const itemOf = (node: DocNode): Item => ({
  box: boundsOf(node.laid.transform, 0, 0, node.laid.size.x, node.laid.size.y),
  isText: node.type === 'TEXT',
})

/** Turns what stands in a frame into the row or column it already looks like. */
function arrange(write: Write, frame: DocNode, keepsSize: boolean, asked?: Direction) {
  const children = frame.nodes.filter((node) => node.get('visible'))
  if (!children.length) {
    const side = { stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' } as const
    write.set(frame, { stackMode: asked ?? 'HORIZONTAL', stackSpacing: DEFAULT_SPACE, ...side })
    return
  }
  const found = findLayout(frame.laid.size, children.map(itemOf), keepsSize, asked)
  // Written before anything moves: the frame stays a plain one until everything stands in order
  found.order.forEach((from, to) => {
    const child = children[from]
    if (frame.nodes.indexOf(child) !== to) write.move(child, frame, to, { keepLocal: true })
    if (Object.keys(found.items[from]).length) write.set(child, found.items[from])
  })
  write.set(frame, found.container)
}

function add(it: EngineInstance, args: Record<string, unknown>, refs: readonly string[]): string[] {
  const nodes = needSome(it, refs)
  if (nodes.some((node) => node.type === 'SECTION')) it.refuse({ code: 'nothing-to-apply' })
  const asked = args.direction === 'VERTICAL' || args.direction === 'HORIZONTAL' ? args.direction : undefined
  const write = it.steps.write!
  const [only] = nodes
  if (nodes.length === 1 && takesLayout(only) && !hasLayout(only)) {
    if (isGroup(only)) write.set(only, { ...FRAME_ROUND, resizeToFit: undefined })
    arrange(write, only, true, asked)
    it.select([only.key])
    return [only.key]
  }
  // Rows taken together inside a layout keep their places; anything else gets room around it, as a button needs
  const together = nodes.length > 1 && nodes.some((node) => node.parent && hasLayout(node.parent))
  const frame = wrap(it, nodes, { ...FRAME_ROUND, name: freeName(it, 'Frame') }, together ? 0 : DEFAULT_SPACE)
  arrange(write, frame, false, asked)
  it.select([frame.key])
  return [frame.key]
}

/** Children stay where the layout put them. */
function removeFrom(write: Write, frame: DocNode) {
  for (const child of frame.nodes)
    write.set(child, { size: child.laid.size, transform: child.laid.transform }, true)
  write.set(frame, { stackMode: undefined, size: frame.laid.size }, true)
}

/** Rows and columns inside a frame get frames and layouts of their own, from the inside out. */
function suggest(it: EngineInstance, write: Write, frame: DocNode) {
  for (const child of [...frame.nodes])
    if (isFrame(child) && !isInstance(child) && !hasLayout(child) && child.nodes.length)
      suggest(it, write, child)
  const children = frame.nodes.filter((node) => node.get('visible') && !covers(node, frame))
  if (children.length > 2) {
    const down = directionOf(children.map((node) => itemOf(node).box)) === 'VERTICAL'
    for (const line of overlapping(children, down)) {
      if (line.length < 2 || line.length === children.length) continue
      const inner = wrap(it, line, { ...FRAME_ROUND, name: freeName(it, 'Frame') })
      it.settle()
      arrange(write, inner, false, down ? 'HORIZONTAL' : 'VERTICAL')
      it.settle()
    }
  }
  arrange(write, frame, true)
}

const covers = (node: DocNode, frame: DocNode) =>
  node.laid.size.x >= frame.laid.size.x - 1 && node.laid.size.y >= frame.laid.size.y - 1

/** Layers whose places along the direction overlap stand in one line across it. */
function overlapping(nodes: readonly DocNode[], down: boolean): DocNode[][] {
  const [start, length] = down ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const sorted = nodes
    .map((node) => ({ node, box: itemOf(node).box }))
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

function* withLayout(nodes: Iterable<DocNode>): Iterable<DocNode> {
  for (const node of nodes) {
    if (hasLayout(node)) yield node
    yield* withLayout(node.nodes)
  }
}

const some = (_it: EngineInstance, refs: readonly string[]) => refs.length > 0

export const layoutCommands: Hooks['commands'] = {
  ADD_AUTO_LAYOUT: {
    args: '{direction? HORIZONTAL or VERTICAL, refs?}',
    label: 'Add auto layout',
    enabled: some,
    run: add,
  },
  REMOVE_AUTO_LAYOUT: {
    args: 'refs?',
    label: 'Remove auto layout',
    enabled: (it, refs) => refs.some((ref) => isFlow(it.doc.node(ref)?.get('stackMode'))),
    run(it, _args, refs) {
      const frames = needSome(it, refs).filter(hasLayout)
      if (!frames.length) it.refuse({ code: 'nothing-to-apply' })
      for (const frame of frames) removeFrom(it.steps.write!, frame)
    },
  },
  REMOVE_ALL_AUTO_LAYOUT: {
    args: 'refs?: with everything inside',
    label: 'Remove auto layout',
    enabled: some,
    run(it, _args, refs) {
      const frames = [...withLayout(needSome(it, refs))]
      if (!frames.length) it.refuse({ code: 'nothing-to-apply' })
      for (const frame of frames) removeFrom(it.steps.write!, frame)
    },
  },
  SUGGEST_AUTO_LAYOUT: {
    args: 'refs?: frames; rows and columns inside them get frames of their own',
    label: 'Suggest auto layout',
    enabled: some,
    run(it, _args, refs) {
      const frames = needSome(it, refs).filter(
        (node) => takesLayout(node) && !hasLayout(node) && node.nodes.length,
      )
      if (!frames.length) it.refuse({ code: 'nothing-to-apply' })
      for (const frame of frames) suggest(it, it.steps.write as Write, frame)
      it.select(frames.map((frame) => frame.key))
    },
  },
  SET_STACK_LAYOUT_VERSION: {
    args: '{version, refs?}',
    label: 'Update layout',
    enabled: some,
    run(it, { version }, refs) {
      const fields: Partial<NodeChange> = { stackLayoutVersion: Number(version) || 0 }
      for (const node of needSome(it, refs)) it.steps.write?.set(node, fields)
    },
  },
  SELECT_GRID_TRACKS: {
    args: '{frame, axis COLUMNS or ROWS, tracks [index]}: [] clears',
    run(it, args) {
      selectTracks(it, {
        frame: String(args.frame ?? it.selection[0] ?? ''),
        axis: args.axis === 'ROWS' ? 'ROWS' : 'COLUMNS',
        tracks: Array.isArray(args.tracks) ? args.tracks.map(Number) : [],
      })
    },
  },
}
