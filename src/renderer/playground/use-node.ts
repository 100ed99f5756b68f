import { useCallback, useSyncExternalStore } from 'react'
import type { NodeRecord } from '../../../engine/index.ts'
import type { EngineStore } from '../editor/controller/engine-store.ts'

/** Returns a layer's record, and updates it when the layer changes. */
export function useNodeRecord(store: EngineStore, ref: string | null): NodeRecord | null {
  const subscribe = useCallback(
    (listener: () => void) => (ref ? store.subscribeNode(ref, listener) : () => {}),
    [store, ref],
  )
  return useSyncExternalStore(subscribe, () => (ref ? store.readNode(ref) : null))
}
