import type { Ops } from './run.ts'

/**
 * The stored data of plugins, by plugin id, for pages that can't store it on a disk. It is lost when the page is
 * reloaded.
 */
const storesByPlugin = new Map<string, Map<string, unknown>>()

export function createMemoryStorage(pluginId: string): Ops {
  let store = storesByPlugin.get(pluginId)
  if (!store) storesByPlugin.set(pluginId, (store = new Map()))
  const values = store
  return {
    // values don't have to be copied here, because everything that plugins pass and receive is a copy
    'storage.get': (key: string) => values.get(key),
    'storage.set': (key: string | null, value: unknown) => {
      values.set(key ?? '', value)
    },
    'storage.delete': (key: string | null) => {
      values.delete(key ?? '')
    },
    'storage.keys': () => [...values.keys()],
  }
}
