/**
 * Groups of nodes that all lead to each other, from each node's list of those it leads to; a node that leads only to
 * others and never back stands in none.
 */
export function circlesIn(graph) {
  const circles = []
  const order = new Map()
  const open = []
  /** Answers the earliest open node that this one leads back to. */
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
