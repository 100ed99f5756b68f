/*
 * Holds a document in page memory and offers it through the DocumentSource interface. The starting
 * nodes go into a map by ID; messages passed to onChanges first have their blobs merged into the
 * common list and are then applied to that map. Loading and saving a version both build a fresh
 * message from the map, with parents placed first. The version history exists just when the
 * options ask for it, and it keeps its own deep copies.
 */
import { type EngineMessage, type EngineNodeChange, MODEL } from '../../../shared/schema/index.ts'
import type { EditorType, FileUi } from '../../../shared/store/index.ts'
import type { DocumentSource, ImageStore, VersionInfo, VersionInput } from './document-source.ts'
import { createMemoryImageStore } from './image-store.ts'

export interface MemoryOptions {
  fileName?: string
  location?: string
  editorType?: EditorType
  sessionID?: number
  images?: ImageStore
  uiState?: Partial<FileUi>
  /** Whether there is a version history. It is lost when the page is closed. */
  versions?: boolean
}

export interface MemorySource extends DocumentSource {
  /** All changes that the engine has reported, in order. */
  readonly changes: EngineMessage[]
  snapshot(): EngineMessage
}

const NO_VERSION = "This version doesn't exist"

/** Creates the source for a document that exists only in this page, such as a built-in sample. */
export function createMemorySource(
  document: Pick<EngineMessage, 'nodeChanges' | 'blobs'>,
  options: MemoryOptions = {},
): MemorySource {
  const nodes = new Map<string, EngineNodeChange>()
  // Copied because later messages append to this list, which must not change the caller's array.
  const blobs = [...(document.blobs ?? [])]
  const changes: EngineMessage[] = []
  let fileName = options.fileName ?? 'Untitled'
  // Marked as created because a change without that phase is ignored for an unknown node. The
  // phase stays in the stored record, so snapshots contain it too.
  applyNodeChanges(
    nodes,
    document.nodeChanges.map((node) => ({ ...node, phase: 'CREATED' as const })),
  )

  // The blob list is copied, but the node records are the stored ones. Saved versions therefore
  // need a deep copy.
  const snapshot = (): EngineMessage => ({
    type: 'NODE_CHANGES',
    sessionID: 0,
    nodeChanges: orderParentsFirst(nodes),
    ...(blobs.length > 0 ? { blobs: [...blobs] } : {}),
  })

  return {
    get fileName() {
      return fileName
    },
    location: options.location ?? 'Drafts',
    ...(options.editorType ? { editorType: options.editorType } : {}),
    sessionID: options.sessionID ?? 1,
    images: options.images ?? createMemoryImageStore(),
    ...(options.uiState ? { uiState: structuredClone(options.uiState) } : {}),
    changes,
    load: async () => snapshot(),
    onChanges(message) {
      changes.push(message)
      // Blobs are merged first, since the message counts them in its own list. The array of
      // changes keeps the message with its original numbers.
      applyNodeChanges(nodes, addBlobsAndRemapIndices(message, blobs), fieldName)
    },
    flush: async () => {},
    rename(name: string) {
      fileName = name
    },
    snapshot,
    ...(options.versions ? createMemoryVersionHistory(snapshot) : {}),
  }
}

const fieldName = (id: number) => MODEL.definition('NodeChange').byId.get(id)?.name

function createMemoryVersionHistory(takeSnapshot: () => EngineMessage) {
  const saved: { info: VersionInfo; message: EngineMessage }[] = []
  // Throws for an unknown ID, which its async callers turn into a rejected promise.
  const version = (id: string) => {
    const found = saved.find(({ info }) => info.id === id)
    if (!found) throw new Error(NO_VERSION)
    return found
  }
  return {
    listVersions: async () => saved.map(({ info }) => ({ ...info })),
    async saveVersion({ title, description }: VersionInput = {}) {
      const info: VersionInfo = {
        id: `v${saved.length + 1}`,
        kind: 'named',
        title: title ?? null,
        description: description ?? null,
        createdAt: Date.now(),
      }
      // Puts the newest version first. IDs stay unique because entries are never removed and the
      // next number is the length plus 1.
      saved.unshift({ info, message: structuredClone(takeSnapshot()) })
      return { ...info }
    },
    async updateVersion(id: string, patch: VersionInput) {
      const { info } = version(id)
      // Fields missing from the patch stay as they are, while a blank or undefined value becomes
      // null.
      for (const key of ['title', 'description'] as const)
        if (key in patch) info[key] = patch[key]?.trim() || null
      return { ...info }
    },
    openVersion: async (id: string) => structuredClone(version(id).message),
  }
}

/** Applies changes to a map of nodes. A new value replaces the old value of the field as a whole. */
export function applyNodeChanges(
  nodes: Map<string, EngineNodeChange>,
  changes: readonly EngineNodeChange[],
  fieldNameOf?: (id: number) => string | undefined,
): void {
  for (const change of changes) {
    const { guid, phase, clearedFields, ...fields } = change
    if (!guid) continue
    if (phase === 'REMOVED') nodes.delete(guid)
    else if (phase === 'CREATED') nodes.set(guid, { ...change })
    else {
      const known = nodes.get(guid)
      if (!known) continue
      const record: Record<string, unknown> = { ...known, ...fields }
      // Runs after the merge, so a field that is both set and cleared ends up missing.
      for (const id of clearedFields ?? []) {
        const name = fieldNameOf?.(id)
        if (name) delete record[name]
      }
      nodes.set(guid, record as EngineNodeChange)
    }
  }
}

/**
 * Adds the blobs of a message to `allBlobs`, without duplicates. Returns the message's node changes with the new blob
 * numbers.
 */
function addBlobsAndRemapIndices(
  message: Pick<EngineMessage, 'nodeChanges' | 'blobs'>,
  allBlobs: string[],
): EngineNodeChange[] {
  const { blobs, nodeChanges } = message
  if (!blobs?.length) return nodeChanges
  // Maps the message's blob numbers to those in allBlobs. With ['AA=='] stored and ['AQ==',
  // 'AA=='] sent, 0 becomes 1 and 1 becomes 0.
  const moved = new Map<number, number>()
  const home = (index: number) => {
    let at = moved.get(index)
    if (at === undefined) {
      const blob = blobs[index] as string
      at = allBlobs.indexOf(blob)
      if (at < 0) at = allBlobs.push(blob) - 1
      moved.set(index, at)
    }
    return at
  }
  const visit = (value: unknown, def: string): unknown => {
    if (Array.isArray(value)) return value.map((item) => visit(item, def))
    // A value whose type the model doesn't know is returned as it is. Objects of known types are
    // rebuilt, so the message isn't altered.
    if (typeof value !== 'object' || value === null || !MODEL.has(def)) return value
    const { byName } = MODEL.definition(def)
    return Object.fromEntries(
      Object.entries(value).map(([name, part]) => {
        if (MODEL.isBlobField(def, name))
          return [name, typeof part === 'number' && part < blobs.length ? home(part) : part]
        return [name, visit(part, byName.get(name)?.type ?? '')]
      }),
    )
  }
  return nodeChanges.map((node) => visit(node, 'NodeChange') as EngineNodeChange)
}

/**
 * Compares by character codes and not by language rules, so positions sort the same in every
 * locale.
 */
const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** Sorts nodes so that the document comes first, parents come before their children, and siblings keep their order. */
function orderParentsFirst(nodes: ReadonlyMap<string, EngineNodeChange>): EngineNodeChange[] {
  const children = new Map<string, EngineNodeChange[]>()
  const roots: EngineNodeChange[] = []
  for (const node of nodes.values()) {
    const parent = node.parentIndex?.guid
    // A node whose parent isn't in the map is kept as a root and not dropped.
    if (!parent || !nodes.has(parent)) roots.push(node)
    else if (children.has(parent)) children.get(parent)?.push(node)
    else children.set(parent, [node])
  }
  const order = (a: EngineNodeChange, b: EngineNodeChange) =>
    compare(a.parentIndex?.position ?? '', b.parentIndex?.position ?? '') ||
    compare(a.guid ?? '', b.guid ?? '')
  const rank = (node: EngineNodeChange) => (node.type === 'DOCUMENT' ? 0 : 1)
  roots.sort((a, b) => rank(a) - rank(b) || order(a, b))
  const ordered: EngineNodeChange[] = []
  const open = roots.reverse()
  for (let node = open.pop(); node; node = open.pop()) {
    ordered.push(node)
    const below = children.get(node.guid ?? '')?.sort(order) ?? []
    // Pushed in reverse because the stack gives back the last one first. The first child thus
    // comes out next, followed by everything below it, before its next sibling.
    for (let i = below.length - 1; i >= 0; i--) open.push(below[i] as EngineNodeChange)
  }
  return ordered
}
