import type { Ops } from './run.ts'

/** What plugins keep while there is no disk behind the page: until it's loaded anew, for all runs of a plugin. */
const kept = new Map<string, Map<string, unknown>>()

export function memoryStorage(pluginId: string): Ops {
  let store = kept.get(pluginId)
  if (!store) kept.set(pluginId, (store = new Map()))
  const values = store
  return {
    // what crosses to and from a plugin is a copy already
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
