import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import { layerReferencesOf, VARIABLE_FIELDS } from '../../../../shared/library-usage/references.ts'
import type { AssetType } from '../../../../shared/library-usage/usage.ts'
import type { NodeChange } from '../../../../shared/schema/index.ts'
import { isLocalLibraryKey } from '../../../../shared/store/index.ts'
import { STYLE_SLOT } from '../../../../shared/styles/styles.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { UsageCopy } from './counting.ts'
import { type AssetUsageLookup, LibraryUsageRecorder } from './recorder.ts'

const TYPES: Readonly<Record<string, AssetType>> = {
  COMPONENT: 'component',
  COMPONENT_SET: 'component',
  STYLE: 'style',
  VARIABLE: 'variable',
}
const FIELDS = [
  'symbolData',
  ...Object.values(STYLE_SLOT).map(({ field }) => field),
  ...Object.values(VARIABLE_FIELDS),
]

const PARENT_FIELDS = ['parentIndex', 'sourceLibraryKey']
/** The largest number of a layer's ancestors that are checked. */
const MAX_ANCESTORS = 4096

type File = Pick<EditorController, 'engine' | 'source' | 'beforeFlush'>

function readAssetCopies(engine: Engine): Map<string, UsageCopy> {
  const copies = new Map<string, UsageCopy>()
  if (engine.destroyed) return copies
  for (const entry of engine.libraryUsage()) {
    const { id, libraryKey, key, kind, componentSetKey } = entry as Record<string, string | undefined>
    const type = TYPES[kind ?? '']
    if (!id || !libraryKey || !key || !type || isLocalLibraryKey(libraryKey)) continue
    copies.set(id, { library: libraryKey, key, type, ...(componentSetKey && { set: componentSetKey }) })
  }
  return copies
}

function createAssetUsageLookup({ engine }: Pick<File, 'engine'>): AssetUsageLookup {
  let copies: Map<string, UsageCopy> | null = null
  /**
   * Whether the list of copies was read again because an id wasn't in it. If the id is still missing, it doesn't belong
   * to a copy.
   */
  let reread = false
  /**
   * For each parent layer that was checked, whether it's part of a copied component. This never changes, because layers
   * aren't moved into or out of copies.
   */
  const inCopy = new Map<string, boolean>()
  const find = (look: (copies: ReadonlyMap<string, UsageCopy>) => UsageCopy | undefined) => {
    const isFresh = copies === null
    copies ??= readAssetCopies(engine)
    const found = look(copies)
    if (found || reread) return found ?? null
    reread = true
    if (isFresh) return null
    copies = readAssetCopies(engine)
    return look(copies) ?? null
  }
  return {
    copy: (id) => find((all) => all.get(id)),
    copyByKey: (key, type) =>
      find((all) => [...all.values()].find((copy) => copy.key === key && copy.type === type)),
    isInCopy(id) {
      const path: string[] = []
      let answer = false
      for (let at: string | undefined = id; at && path.length < MAX_ANCESTORS; ) {
        const known = inCopy.get(at)
        const node: NodeRecord | null =
          known === undefined ? engine.readNode(at, { fields: PARENT_FIELDS }) : null
        answer = known ?? Boolean(node?.sourceLibraryKey)
        if (known !== undefined || answer) break
        path.push(at)
        at = node?.parentIndex?.guid
      }
      // Remember only the parents: many new layers may share them, but each layer is checked only once.
      for (const parent of path.slice(1)) inCopy.set(parent, answer)
      return answer
    },
    invalidate() {
      copies = null
      reread = false
      inCopy.clear()
    },
    read(ids) {
      if (engine.destroyed) return []
      try {
        return engine
          .readNodes([...ids], { fields: FIELDS })
          .map((node) => ({ id: node.guid, refs: layerReferencesOf(node as unknown as NodeChange, true) }))
      } catch {
        // Without this information, some uses aren't counted, but none are counted wrongly.
        return []
      }
    },
  }
}

/**
 * Counts how often users insert and detach assets from organisations' libraries in an open file. Returns a function
 * that ends this.
 */
export function attachLibraryUsage(
  { engine, source, beforeFlush }: File,
  now: () => number = Date.now,
): () => void {
  const analytics = source.libraries?.analytics
  const { fileKey } = source
  if (!analytics || !fileKey || !source.onOwnChanges) return () => {}
  let told: Promise<unknown> = Promise.resolve()
  const recorder = new LibraryUsageRecorder(createAssetUsageLookup({ engine }), (rows) => {
    const at = now()
    const events = rows.map(({ library, asset, type, action, count }) => ({
      fileKey,
      libraryKey: library,
      assetKey: asset,
      assetType: type,
      action,
      count,
      at,
    }))
    // Errors are ignored, because the user's work doesn't depend on these figures.
    told = analytics.record(events).catch(() => {})
  })
  // Send the figures at once instead of after the usual delay, for which a tab that is being closed leaves no time.
  const flush = () => {
    recorder.flush()
    return told
  }
  beforeFlush.add(flush)
  // A page in a browser can be closed without `beforeFlush` being called.
  globalThis.addEventListener?.('pagehide', flush)
  const offs = [
    () => beforeFlush.delete(flush),
    () => globalThis.removeEventListener?.('pagehide', flush),
    source.onOwnChanges(({ kind, changes, label }) => {
      if (analytics.reports()) recorder.recordBatch(kind, changes, label)
    }),
    engine.on('SELECTION_CHANGED', ({ refs }) => {
      if (analytics.reports()) recorder.rememberReferences(refs)
    }),
  ]
  return () => {
    for (const off of offs) off()
    recorder.dispose()
  }
}
