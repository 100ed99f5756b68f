/**
 * Returns groups of nodes in which every node can be reached from every other (strongly connected components). Groups
 * of a single node are left out. `graph` maps each node to the nodes that it leads to.
 */
export function circlesIn(graph) {
  const circles = []
  const order = new Map()
  const open = []
  /**
   * Visits a node and all nodes that it leads to. Returns the number of the earliest unfinished node that can be
   * reached.
   */
  const follow = (node) => {
    const own = order.size
    order.set(node, own)
    open.push(node)
    let earliest = own
    for (const next of graph.get(node)) {
      if (!graph.has(next)) continue
      if (!order.has(next)) earliest = Math.min(earliest, follow(next))
      else if (open.includes(next)) earliest = Math.min(earliest, order.get(next))
    }
    if (earliest < own) return earliest
    const circle = open.splice(open.indexOf(node))
    if (circle.length > 1) circles.push(circle.sort())
    return earliest
  }
  for (const node of graph.keys()) if (!order.has(node)) follow(node)
  return circles
}
