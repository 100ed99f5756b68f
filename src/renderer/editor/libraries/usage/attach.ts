import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import { refsIn, VARIABLE_FIELDS } from '../../../../shared/library-usage/references.ts'
import type { AssetType } from '../../../../shared/library-usage/usage.ts'
import type { NodeChange } from '../../../../shared/schema/index.ts'
import { isLocalLibraryKey } from '../../../../shared/store/index.ts'
import { STYLE_SLOT } from '../../../../shared/styles/styles.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { UsageCopy } from './counting.ts'
import { LibraryUsageRecorder, type UsageWorld } from './recorder.ts'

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

const PLACE = ['parentIndex', 'sourceLibraryKey']
/** Parents that are followed. */
const DEEPEST = 4096

type File = Pick<EditorController, 'engine' | 'source' | 'beforeFlush'>

function copiesOf(engine: Engine): Map<string, UsageCopy> {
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

function engineUsageWorld({ engine }: Pick<File, 'engine'>): UsageWorld {
  let copies: Map<string, UsageCopy> | null = null
  /** A miss had the copies read again already: what is still missing is none. */
  let reread = false
  /** Whether layers that hold others lie in a library's copy: they never move into one, or out of it. */
  const inCopy = new Map<string, boolean>()
  const find = (look: (copies: ReadonlyMap<string, UsageCopy>) => UsageCopy | undefined) => {
    const isFresh = copies === null
    copies ??= copiesOf(engine)
    const found = look(copies)
    if (found || reread) return found ?? null
    reread = true
    if (isFresh) return null
    copies = copiesOf(engine)
    return look(copies) ?? null
  }
  return {
    copy: (id) => find((all) => all.get(id)),
    copyByKey: (key, type) =>
      find((all) => [...all.values()].find((copy) => copy.key === key && copy.type === type)),
    isInCopy(id) {
      const path: string[] = []
      let answer = false
      for (let at: string | undefined = id; at && path.length < DEEPEST; ) {
        const known = inCopy.get(at)
        const node: NodeRecord | null = known === undefined ? engine.readNode(at, { fields: PLACE }) : null
        answer = known ?? Boolean(node?.sourceLibraryKey)
        if (known !== undefined || answer) break
        path.push(at)
        at = node?.parentIndex?.guid
      }
      // new layers come in crowds; the layers themselves aren't asked for again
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
          .map((node) => ({ id: node.guid, refs: refsIn(node as unknown as NodeChange, true) }))
      } catch {
        // nothing is known of them then, which counts less and never wrongly
        return []
      }
    },
  }
}

/** Counts what is done with organisations' libraries in an open file. Answers what ends it. */
export function attachLibraryUsage(
  { engine, source, beforeFlush }: File,
  now: () => number = Date.now,
): () => void {
  const analytics = source.libraries?.analytics
  const { fileKey } = source
  if (!analytics || !fileKey || !source.onOwnChanges) return () => {}
  let told: Promise<unknown> = Promise.resolve()
  const recorder = new LibraryUsageRecorder(engineUsageWorld({ engine }), (rows) => {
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
    // nobody's work waits for figures
    told = analytics.record(events).catch(() => {})
  })
  // a tab that is closed leaves no time for the delay
  const flush = () => {
    recorder.flush()
    return told
  }
  beforeFlush.add(flush)
  // a browser's page isn't asked before it goes
  globalThis.addEventListener?.('pagehide', flush)
  const offs = [
    () => beforeFlush.delete(flush),
    () => globalThis.removeEventListener?.('pagehide', flush),
    source.onOwnChanges(({ kind, changes, label }) => {
      if (analytics.reports()) recorder.onBatch(kind, changes, label)
    }),
    engine.on('SELECTION_CHANGED', ({ refs }) => {
      if (analytics.reports()) recorder.prime(refs)
    }),
  ]
  return () => {
    for (const off of offs) off()
    recorder.dispose()
  }
}
