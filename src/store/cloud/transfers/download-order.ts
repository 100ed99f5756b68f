import { messageImageHashes } from '../../../shared/document/index.ts'
import { guidKey, type Message, type NodeChange } from '../../../shared/schema/index.ts'

/**
 * Returns a document's images in the order in which they should be downloaded. `first` contains those of the page that
 * is visible when the file opens, with small previews before full images.
 */
export function imageDownloadOrder(message: Message): { first: string[]; rest: string[] } {
  const { nodeChanges = [] } = message
  const nodes = new Map<string, NodeChange>()
  const children = new Map<string, string[]>()
  for (const node of nodeChanges) {
    if (!node.guid || node.phase === 'REMOVED') continue
    const key = guidKey(node.guid)
    nodes.set(key, node)
    const parent = node.parentIndex && guidKey(node.parentIndex.guid)
    const siblings = parent && children.get(parent)
    if (siblings) siblings.push(key)
    else if (parent) children.set(parent, [key])
  }
  const shown = new Set<string>()
  const open = [findFirstPage(nodes)]
  for (let key = open.pop(); key !== undefined; key = open.pop()) {
    const node = nodes.get(key)
    if (!node || shown.has(key)) continue
    shown.add(key)
    // an instance shows its component's layers, which may be on another page
    const component = node.symbolData?.symbolID
    for (const child of children.get(key) ?? []) open.push(child)
    if (component) open.push(guidKey(component))
  }
  const seen = nodeChanges.filter(({ guid }) => guid && shown.has(guidKey(guid)))
  const thumbnails = seen.flatMap(({ fillPaints = [], strokePaints = [] }) =>
    [...fillPaints, ...strokePaints].flatMap(({ imageThumbnail: image }) => (image ? [{ image }] : [])),
  )
  const first = new Set([
    ...messageImageHashes({ nodeChanges: [{ fillPaints: thumbnails }] }),
    ...messageImageHashes({ nodeChanges: seen }),
  ])
  return { first: [...first], rest: [...messageImageHashes(message)].filter((id) => !first.has(id)) }
}

function findFirstPage(nodes: Map<string, NodeChange>): string | undefined {
  const position = ([, { parentIndex }]: [string, NodeChange]) => parentIndex?.position ?? ''
  const pages = [...nodes].filter(([, { type, internalOnly }]) => type === 'CANVAS' && !internalOnly)
  return pages.reduce<[string, NodeChange] | undefined>(
    (first, page) => (first && position(first) <= position(page) ? first : page),
    undefined,
  )?.[0]
}
