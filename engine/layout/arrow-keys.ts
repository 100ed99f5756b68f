/*
 * Picks one of two ways to act on an arrow step. Rows, columns and grids with reflow turn the step
 * into an offset in child order, while other grids rewrite cell anchors and leave the child order
 * alone. Both read the layout once, before the first write.
 */
import type { DocNode } from '../doc/node.ts'
import type { Write } from '../steps/write.ts'
import { createCellAnchorLookup, isVisibleInFlow, measureGrid } from './edit-in-layout.ts'
import type { GridCells } from './grid-cells.ts'

/**
 * Moves layers within auto layout when the user presses an arrow key: they swap places with their neighbours in that
 * direction.
 */
export function moveInAutoLayout(
  write: Write,
  container: DocNode,
  nodes: readonly DocNode[],
  dx: number,
  dy: number,
): void {
  const mode = container.get('stackMode')
  if (mode !== 'GRID') return moveInChildOrder(write, container, nodes, mode === 'VERTICAL' ? dy : dx)
  const { cell, grid } = measureGrid(container)
  // Down in a grid of 4 columns is 4 places on in child order; a horizontal step wins over a
  // vertical one.
  if (container.get('gridReflowEnabled'))
    return moveInChildOrder(write, container, nodes, dx || dy * grid.columns.length)
  const anchors = createCellAnchorLookup(container)
  const places = cell.flowChildren.map((kid) => ({ node: kid.layer, ...grid.placeOf(kid) }))
  const moving = places.filter(({ node }) => nodes.includes(node as DocNode))
  for (const { node, column, row, columns, rows } of moving) {
    const to = { column: column + dx, row: row + dy }
    // The whole span must fit: a layer 2 columns wide at column 1 of 3 can't go right, since 2 + 2
    // > 3.
    if (!fitsInGrid(grid, to.column, columns, to.row, rows)) continue
    const other = places.find((each) => each.column === to.column && each.row === to.row)
    write.setVisibleFields(node, anchors(to.column, to.row))
    if (other && !moving.includes(other)) write.setVisibleFields(other.node, anchors(column, row))
  }
}

const fitsInGrid = (grid: GridCells, column: number, columns: number, row: number, rows: number) =>
  column >= 0 && row >= 0 && column + columns <= grid.columns.length && row + rows <= grid.rows.length

/**
 * Moves layers by `steps` positions in their parent's order. Several layers move together. At the end of the list, they
 * stop.
 */
function moveInChildOrder(write: Write, container: DocNode, nodes: readonly DocNode[], steps: number) {
  if (!steps) return
  const flow = container.nodes.filter(isVisibleInFlow)
  const moving = flow.filter((node) => nodes.includes(node))
  // The foremost layer goes first. With A and B of A, B, C moving by 1, B passes C, then A does;
  // starting with A, it would meet B and stay.
  for (const node of steps > 0 ? moving.reverse() : moving) {
    const at = flow.indexOf(node)
    const next = flow[at + steps]
    if (!next || moving.includes(next)) continue
    // The target index counts in the full child list, which may hold children that `flow` leaves
    // out.
    write.move(node, container, container.nodes.indexOf(next))
    // Keeps the local order in step with the write, as later turns look up neighbours in it.
    flow.splice(at, 1)
    flow.splice(at + steps, 0, node)
  }
}
