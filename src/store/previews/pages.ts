import { isVisiblePage } from '../../shared/document/layer-kinds.ts'
import { collectReferences } from '../../shared/merge/index.ts'
import type { PreviewPage } from '../../shared/preview/preview-package.ts'
import {
  compareGuids,
  comparePositionKeys,
  DOCUMENT_GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type Message,
  MODEL,
  type NodeChange,
} from '../../shared/schema/index.ts'

interface DocumentTree {
  nodes: Map<GuidText, NodeChange>
  /** Children of each node in stacking order, the backmost first. */
  children: Map<GuidText, NodeChange[]>
  document: NodeChange | undefined
}

const keyOf = ({ guid }: NodeChange) => guidKey(guid!)

export function buildDocumentTree({ nodeChanges = [] }: Message): DocumentTree {
  const nodes = new Map(
    nodeChanges.flatMap((node): [GuidText, NodeChange][] =>
      node.guid && node.phase !== 'REMOVED' ? [[guidKey(node.guid), node]] : [],
    ),
  )
  const children = new Map<GuidText, NodeChange[]>()
  for (const node of nodes.values()) {
    if (!node.parentIndex) continue
    const parent = guidKey(node.parentIndex.guid)
    children.set(parent, [...(children.get(parent) ?? []), node])
  }
  for (const list of children.values())
    list.sort(
      (a, b) =>
        comparePositionKeys(a.parentIndex?.position ?? '', b.parentIndex?.position ?? '') ||
        compareGuids(a.guid!, b.guid!),
    )
  return { nodes, children, document: nodes.get(guidKey(DOCUMENT_GUID)) }
}

const visiblePagesOf = ({ children }: DocumentTree) =>
  (children.get(guidKey(DOCUMENT_GUID)) ?? []).filter((page) => isVisiblePage(page))

export function previewPagesOf(message: Message): PreviewPage[] {
  const tree = buildDocumentTree(message)
  return visiblePagesOf(tree).map((page) => ({
    id: keyOf(page),
    name: page.name || 'Page',
    frames: (tree.children.get(keyOf(page)) ?? [])
      .filter(({ visible }) => visible !== false)
      .reverse()
      .map((frame) => ({ id: keyOf(frame), name: frame.name ?? '', type: frame.type ?? 'FRAME' })),
  }))
}

/**
 * Returns a document with only the chosen pages. What their layers need from other pages, such as main components,
 * moves to the internal page that users never see.
 */
export function withOnlyPages(message: Message, pageIds: 'all' | readonly string[]): Message {
  if (pageIds === 'all') return message
  const tree = buildDocumentTree(message)
  const pages = visiblePagesOf(tree)
  const chosen = new Set(pageIds)
  const left = pages.filter((page) => !chosen.has(keyOf(page)))
  if (left.length === pages.length) throw new Error('none of the chosen pages is in the file')
  if (left.length === 0) return message

  const dropped = new Set<GuidText>()
  const within = (node: NodeChange, visit: (node: NodeChange) => void) => {
    visit(node)
    for (const child of tree.children.get(keyOf(node)) ?? []) within(child, visit)
  }
  for (const page of left) within(page, (node) => dropped.add(keyOf(node)))

  const moved = new Set<GuidText>()
  const open = [...tree.nodes].flatMap(([key, node]) => (dropped.has(key) ? [] : [node]))
  for (let node = open.pop(); node; node = open.pop()) {
    const refs = new Set<GuidText>()
    for (const [field, value] of Object.entries(node))
      if (field !== 'parentIndex') collectReferences(MODEL, field, value, refs)
    for (const ref of refs) {
      const needed = dropped.has(ref) && tree.nodes.get(ref)
      if (!needed || needed.type === 'CANVAS') continue
      // a variant needs its whole component set
      const above = needed.parentIndex && tree.nodes.get(guidKey(needed.parentIndex.guid))
      const root = above?.isStateGroup ? above : needed
      moved.add(keyOf(root))
      within(root, (each) => {
        if (dropped.delete(keyOf(each))) open.push(each)
      })
    }
  }
  const nodeChanges = (message.nodeChanges ?? []).flatMap((node) => {
    if (!node.guid) return node
    const key = guidKey(node.guid)
    if (dropped.has(key)) return []
    const parent = node.parentIndex && guidKey(node.parentIndex.guid)
    const isRoot =
      moved.has(key) && parent && (dropped.has(parent) || left.some((page) => keyOf(page) === parent))
    return isRoot ? { ...node, parentIndex: { ...node.parentIndex!, guid: INTERNAL_CANVAS_GUID } } : node
  })
  return { ...message, nodeChanges }
}
