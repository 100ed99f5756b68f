import { changedFieldNames } from '../../../../shared/document/index.ts'
import {
  type LayerReferences,
  layerReferencesOf,
  VARIABLE_FIELDS,
  VARIABLE_SOURCES,
  type VariableSource,
} from '../../../../shared/library-usage/references.ts'
import type { AssetType, UsageAction } from '../../../../shared/library-usage/usage.ts'
import { guidKey, type NodeChange } from '../../../../shared/schema/index.ts'
import { FIELDS_BY_STYLE_SLOT, STYLE_SLOTS, type StyleSlot } from '../../../../shared/styles/styles.ts'
import { idText } from '../../../../shared/variables/values.ts'

/** The file's copy of a library asset. */
export interface UsageCopy {
  library: string
  /** The asset's key in the library. */
  key: string
  type: AssetType
  /** For variants, the key of their component set. */
  set?: string
}

export interface UsageCount {
  library: string
  asset: string
  type: AssetType
  action: UsageAction
  count: number
}

/** Finds out whether nodes are copies from organisations' libraries. */
export interface CopyLookup {
  copy(id: string): UsageCopy | null
  copyByKey(key: string, type: AssetType): UsageCopy | null
  /**
   * Whether a node is a copy or inside one. Assets used inside copies aren't counted, because the user hasn't inserted
   * them.
   */
  isInCopy(id: string): boolean
}

interface Changed {
  id: string
  change: NodeChange
  refs: LayerReferences
  isNew: boolean
  before: LayerReferences | undefined
}

type CountAsset = (copy: UsageCopy, action: UsageAction) => void

/** The largest number of a layer's ancestors that are checked, because damaged documents can contain cycles. */
const MAX_ANCESTORS = 4096

export const countKey = ({ library, asset, type, action }: Omit<UsageCount, 'count'>): string =>
  [library, asset, type, action].join('|')

const isNew = ({ phase }: NodeChange) => phase === 'CREATED'

/**
 * Counts the library assets that a user's edit has inserted or detached. `referencesBefore` contains the styles,
 * variables and components that layers used before the edit, if they are known.
 */
export function countAssetUsage(
  changes: readonly NodeChange[],
  undoLabel: string,
  referencesBefore: ReadonlyMap<string, LayerReferences>,
  copyLookup: CopyLookup,
): UsageCount[] {
  const byId = new Map<string, NodeChange>()
  for (const change of changes) if (change.guid) byId.set(guidKey(change.guid), change)
  const isInserted = createInsertionClassifier(byId, copyLookup)
  const counts = new Map<string, UsageCount>()

  for (const [id, change] of byId) {
    if (change.phase === 'REMOVED' || change.sourceLibraryKey) continue
    // Counts each asset only once per layer, even if the layer uses it in several places.
    const told = new Set<string>()
    const tell: CountAsset = (copy, action) => {
      const row = { library: copy.library, asset: copy.key, type: copy.type, action }
      const key = countKey(row)
      if (told.has(key) || copyLookup.isInCopy(id)) return
      told.add(key)
      const counted = counts.get(key)
      if (counted) counted.count++
      else counts.set(key, { ...row, count: 1 })
    }
    const origin = isInserted(id)
    const created = isNew(change)
    const changed: Changed = {
      id,
      change,
      refs: layerReferencesOf(change, created),
      isNew: created,
      before: created ? undefined : referencesBefore.get(id),
    }
    if (origin === 'itself') tell(copyOf(copyLookup, changed.refs.symbol, 'component')!, 'insert')
    if (!created) countInstanceSwap(changed, undoLabel, copyLookup, tell)
    if (origin) continue
    if (!created) countInstanceDetach(changed, copyLookup, tell)
    const styled = countStyleChanges(changed, undoLabel, copyLookup, tell)
    countVariableChanges(changed, styled, undoLabel, copyLookup, tell)
  }
  return [...counts.values()]
}

function copyOf(copies: CopyLookup, id: string | null | undefined, type: AssetType): UsageCopy | null {
  const copy = id ? copies.copy(id) : null
  return copy?.type === type ? copy : null
}

/**
 * Returns a function that classifies a layer by its id:
 * - `itself`: the user has inserted this instance
 * - `inside`: the layer was created as part of an inserted or detached instance
 * - null: neither of these
 */
function createInsertionClassifier(changesById: ReadonlyMap<string, NodeChange>, copyLookup: CopyLookup) {
  const isInstance = (change: NodeChange) =>
    isNew(change) &&
    change.type === 'INSTANCE' &&
    !change.sourceLibraryKey &&
    copyOf(copyLookup, idText(change.symbolData?.symbolID), 'component') !== null
  return (id: string): 'itself' | 'inside' | null => {
    const change = changesById.get(id)!
    if (!isNew(change)) return null
    let parent = idText(change.parentIndex?.guid)
    for (let steps = 0; parent !== null && steps < MAX_ANCESTORS; steps++) {
      const above = changesById.get(parent)
      if (!above) break
      // Detaching an instance turns its contents into new layers. Don't count them, because the user hasn't inserted
      // them.
      if (isInstance(above) || isDetached(above)) return 'inside'
      if (!isNew(above)) break
      parent = idText(above.parentIndex?.guid)
    }
    return isInstance(change) ? 'itself' : null
  }
}

const isDetached = (change: NodeChange) =>
  !isNew(change) &&
  change.detachedSymbolId !== undefined &&
  change.type !== undefined &&
  change.type !== 'INSTANCE'

function countInstanceSwap(
  { refs, before }: Changed,
  undoLabel: string,
  copyLookup: CopyLookup,
  countAsset: CountAsset,
) {
  const main = copyOf(copyLookup, refs.symbol, 'component')
  if (!main || refs.symbol === before?.symbol) return
  if (before?.symbol === undefined) {
    if (undoLabel === 'Swap instance') countAsset(main, 'insert')
    return
  }
  const old = copyOf(copyLookup, before.symbol, 'component')
  const isSame = old?.library === main.library && old.key === main.key
  const isVariant = old?.set !== undefined && old.set === main.set && old.library === main.library
  if (!isSame && !isVariant) countAsset(main, 'insert')
}

function countInstanceDetach({ change, before }: Changed, copyLookup: CopyLookup, countAsset: CountAsset) {
  if (!isDetached(change)) return
  const { guid, assetRef } = change.detachedSymbolId!
  const main =
    copyOf(copyLookup, idText(guid), 'component') ??
    (assetRef?.key
      ? (copyOf(copyLookup, before?.symbol, 'component') ?? copyLookup.copyByKey(assetRef.key, 'component'))
      : null)
  if (main) countAsset(main, 'detach')
}

/**
 * Counts inserted and detached styles. Returns the properties to which a style is applied. The variables of these
 * properties come from the style, so they aren't counted.
 */
function countStyleChanges(
  { change, refs, isNew, before }: Changed,
  undoLabel: string,
  copyLookup: CopyLookup,
  countAsset: CountAsset,
): ReadonlySet<string> {
  const styled = new Set<string>()
  const written = new Set<string>(changedFieldNames(change))
  /** Whether the style was detached or replaced by plain values. Detaching alone leaves the values unchanged. */
  const isFreed = (slot: StyleSlot) =>
    undoLabel === 'Detach style' || FIELDS_BY_STYLE_SLOT[slot].some((field) => written.has(field))
  for (const slot of STYLE_SLOTS) {
    const id = refs.styles[slot]
    if (id === undefined) continue
    const old = before?.styles[slot]
    const style = copyOf(copyLookup, id, 'style')
    if (style) {
      if (isNew || (old === undefined ? undoLabel === 'Apply style' : old !== id)) countAsset(style, 'insert')
      styled.add(slot)
    } else if (id === null) {
      const gone = copyOf(copyLookup, old, 'style')
      if (gone && isFreed(slot)) countAsset(gone, 'detach')
    }
  }
  return styled
}

/** A change to these fields doesn't mean that a plain value has replaced a variable. */
const FIELDS_WITHOUT_VALUE: ReadonlySet<string> = new Set([VARIABLE_FIELDS.params])

function countVariableChanges(
  { change, refs, isNew, before }: Changed,
  styledSlots: ReadonlySet<string>,
  undoLabel: string,
  copyLookup: CopyLookup,
  countAsset: CountAsset,
) {
  const isFreed = (source: VariableSource) =>
    undoLabel === 'Detach variable' ||
    (source === 'params' && changedFieldNames(change).some((field) => !FIELDS_WITHOUT_VALUE.has(field)))
  for (const source of VARIABLE_SOURCES) {
    const bound = refs.vars[source]
    if (!bound) continue
    const old = isNew ? [] : before?.vars[source]
    if (!styledSlots.has(source))
      for (const id of bound) {
        const variable = copyOf(copyLookup, id, 'variable')
        if (variable && (old ? !old.includes(id) : undoLabel === 'Apply variable'))
          countAsset(variable, 'insert')
      }
    for (const id of old ?? []) {
      const gone = bound.includes(id) ? null : copyOf(copyLookup, id, 'variable')
      if (gone && isFreed(source)) countAsset(gone, 'detach')
    }
  }
}
