/*
 * Checks the functions of the layers list on a small page that is defined by the tables below, so
 * that expected results can be written as short ids. Each call of `tree` makes new, empty caches,
 * which then read rows and details from a fake engine when a test first needs them. The last test
 * uses a real engine instead, because it checks that rows cached before an edit follow the changes
 * that the engine reports.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../engine/fixture.ts'
import type { NodeRecord } from '../../../../engine/index.ts'
import {
  ancestorsOf,
  createTopLevelBlockFinder,
  findDropTarget,
  highlightedBlocks,
  layersInRange,
  toggleInSelection,
  updateToggledRows,
  visibleRows,
} from './layer-rows.ts'
import { applyLayerChanges, createLayerTree, type LayerTree, type RowDetails } from './layer-tree.ts'

const NODES: Record<string, Partial<NodeRecord>> = {
  a1: { name: 'Button' },
}

/**
 * Children are stored from back to front, so the list shows the page's children in reverse: z, i,
 * flow, a.
 */
const CHILDREN: Record<string, string[]> = {
  page: ['a', 'flow', 'i', 'z'],
  a: ['a1', 'a2', 'a3'],
  flow: ['f1', 'f2'],
  i: ['I1'],
}
const TYPES: Record<string, string> = { page: 'CANVAS', a: 'FRAME', flow: 'FRAME', i: 'INSTANCE' }

function rowOf(guid: string): NodeRecord[] {
  // An id without a parent, such as `gone`, yields no row, so `nodes.get` returns undefined for
  // it. Only the page may lack a parent.
  const parent = Object.keys(CHILDREN).find((id) => CHILDREN[id]!.includes(guid))
  if (!parent && guid !== 'page') return []
  const row = {
    guid,
    type: TYPES[guid] ?? 'RECTANGLE',
    childIds: CHILDREN[guid],
    parentIndex: parent && { guid: parent, position: '' },
    stackMode: guid === 'flow' ? 'VERTICAL' : undefined,
  }
  return [row as NodeRecord]
}

/** A page with the layers a ( a1 a2 a3 ), flow ( f1 f2 ), i ( I1 ) and z, from back to front. */
function tree(): LayerTree & { reads: RowDetails['reads'] } {
  const engine = {
    destroyed: false,
    // Leaves out `gone`, as if it had been deleted, so `prefetch` has to cache the default details
    // for it itself.
    readNodes: (ids: readonly string[]) =>
      ids
        .filter((id) => id !== 'gone')
        .map((id) => ({ guid: id, type: 'FRAME', name: id, ...NODES[id] }) as NodeRecord),
  }
  const made = createLayerTree(
    { ...engine, layerRows: (_, refs) => ({ version: 1, nodes: refs.flatMap(rowOf) }) },
    'page',
  )
  // This is the same object that `details` counts in, so a test sees later reads in it, too.
  return { ...made, reads: made.details.reads }
}
const all = new Set(['a', 'flow', 'i'])
const ids = (rows: { id: string }[]) => rows.map((row) => row.id).join(' ')

test('lists the front layer first, but rows and columns of auto layout in reading order', () => {
  expect(ids(visibleRows(tree(), new Set()))).toBe('z i flow a')
  expect(ids(visibleRows(tree(), all))).toBe('z i I1 flow f1 f2 a a3 a2 a1')
  // The root's children are listed although no row is expanded, because a given root always counts
  // as open if it has children.
  expect(ids(visibleRows(tree(), new Set(), 'a'))).toBe('a a3 a2 a1')
})

test('opening and closing rows results in the same list as building it again', () => {
  const sets = [[], ['a'], ['flow', 'i'], ['a', 'flow', 'i'], ['z', 'gone']].map((open) => new Set(open))
  // At most five ids differ between two of these sets, which is below the limit of eight, so the
  // result is never null. `z` has no children and `gone` has no row, so toggling them must change
  // nothing.
  for (const before of sets)
    for (const after of sets)
      expect(updateToggledRows(tree(), visibleRows(tree(), before), before, after)).toEqual(
        visibleRows(tree(), after),
      )
})

test('selects ranges, adds and removes single rows, and joins highlighted rows into blocks', () => {
  const t = tree()
  const rows = visibleRows(t, all)
  // The range covers flow, f1, f2, a, a3 and a2. Layers whose ancestor is also in the range are
  // dropped, which leaves flow and a.
  expect(layersInRange(t, rows, 'a2', 'flow')).toEqual(['flow', 'a'])
  expect(layersInRange(t, rows, 'elsewhere', 'a2')).toEqual(['a2'])
  expect(layersInRange(t, rows, 'a2', 'elsewhere')).toEqual([])
  expect(toggleInSelection(t, ['a', 'z'], 'a1')).toEqual(['z', 'a1'])
  expect(toggleInSelection(t, ['a1', 'z'], 'a')).toEqual(['z', 'a'])
  // `a` and `a2` are highlighted, but a3 lies between them, so each is a block of its own.
  const lit = new Set(['z', 'i', 'I1', 'a', 'a2'])
  expect([...highlightedBlocks(rows, (id) => lit.has(id)).values()]).toEqual([
    'start',
    'middle',
    'end',
    'single',
    'single',
  ])
  const block = createTopLevelBlockFinder(rows)
  // The top-level rows are at 0, 1, 3 and 6. Index 9 belongs to the block from 6, which ends at
  // the list's length, 10. Row 0 is closed, and index 10 is outside the list.
  expect([block(0), block(1), block(2), block(9), block(10)]).toEqual([
    null,
    { start: 1, end: 3 },
    { start: 1, end: 3 },
    { start: 6, end: 10 },
    null,
  ])
})

// Indexes count from back to front without the dragged layers. Without `a`, the page has flow, i
// and z, so a drop before z, at index 2, gives 3, and a drop behind it gives 2.
test.each([
  ['before a closed row: just in front of it', 'z', 0, ['a'], { parent: 'page', index: 3 }],
  ['behind it', 'z', 0.9, ['a'], { parent: 'page', index: 2 }],
  ['before a row in reading order', 'f2', 0, ['a'], { parent: 'flow', index: 1 }],
  ['after it', 'f1', 0.9, ['a'], { parent: 'flow', index: 1 }],
  ['into a container: in front', 'a', 0.5, ['a1'], { parent: 'a', index: 2 }],
  ['into a row: first', 'flow', 0.5, ['a1'], { parent: 'flow', index: 0 }],
  ['below an open container: its first', 'a', 0.9, ['z'], { parent: 'a', index: 3, position: 'after' }],
  ['into itself', 'a1', 0, ['a'], null],
  ['beside an instance’s layers', 'I1', 0, ['z'], null],
  ['below the list: the back of the page', 'nowhere', 0, ['z'], { parent: 'page', index: 0, row: 'a1' }],
])('dropping %s', (_, over, fraction, moving, expected) => {
  const t = tree()
  const rows = visibleRows(t, all)
  const at = rows.findIndex((row) => row.id === over)
  const target = findDropTarget(t, rows, at < 0 ? rows.length : at, fraction, moving)
  if (expected) expect(target).toMatchObject(expected)
  else expect(target).toBeNull()
})

test('reads details of several rows at once, a limited number of names, and changed layers again', () => {
  const t = tree()
  expect(t.details.prefetch(['a1', 'a2', 'gone'])).toBe(3)
  expect(t.details.of('a1').name).toBe('Button')
  expect(t.details.of('gone').name).toBe('')
  // `a1` is already cached and doesn't count towards the limit of two, so a3 and z are read and i
  // stays null.
  expect(t.details.names(['a1', 'a3', 'z', 'i'], 2)).toEqual(['Button', 'a3', 'z', null])
  expect(t.reads).toEqual({ calls: 1, rows: 3, names: 1 })
  // Fills the cache of rows first, because `update` ignores rows that aren't cached.
  visibleRows(t, all)
  const row = { guid: 'a1', type: 'RECTANGLE', parentIndex: { guid: 'a', position: '' } } as NodeRecord
  const renamed = applyLayerChanges(t, { full: false, version: 2, nodes: [row], removed: [] })
  expect(renamed).not.toBe(t)
  expect(renamed.nodes).toBe(t.nodes)
  expect(renamed.details.has('a1')).toBe(false)
  // A move has to report both the layer and its new parent, since the list follows the parent's
  // `childIds`.
  const moved = applyLayerChanges(t, {
    full: false,
    version: 3,
    nodes: [
      { ...row, parentIndex: { guid: 'page', position: '' } },
      { guid: 'page', type: 'CANVAS', childIds: ['a', 'a1'] },
    ],
    removed: ['z', 'flow'],
  })
  expect(ids(visibleRows(moved, new Set()))).toBe('a1 a')
})

test('cached rows follow layers that move to another parent', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', 'a'), layer('1:2', '0:1', 'b')))
  let version = engine.layerRows('0:1', []).version
  let patched = createLayerTree({ ...engine, destroyed: false }, '0:1')
  const around = (id: string) => {
    const changes = engine.layerChanges('0:1', version)!
    version = changes.version
    patched = applyLayerChanges(patched, changes)
    return ancestorsOf(patched, id)
  }
  // This first call also caches the rows, so the later calls fail if a cached parent isn't
  // replaced.
  expect(around('1:1')).toEqual(['0:1', '0:0'])
  engine.setSelection(['1:1', '1:2'])
  engine.runCommand('ADD_AUTO_LAYOUT')
  const [row] = engine.getSelection().refs
  expect(around('1:1')).toEqual([row, '0:1', '0:0'])
  engine.undo()
  expect(around('1:1')).toEqual(['0:1', '0:0'])
})
