import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { useEditor } from '../controller/hooks.ts'
import { variableIndexOf } from '../variables/variable-index.ts'
import { type LibraryState, librariesOf } from './library-index.ts'
import { listRemoteAssets, type RemoteAssets } from './remote-assets.ts'

export function useLibraries(): LibraryState {
  const libraries = librariesOf(useEditor())
  return useSyncExternalStore(libraries.subscribe, libraries.get)
}

/**
 * Returns the variables and styles of all libraries that are added to the file, including variables and styles that
 * haven't been copied into the file yet.
 */
export function useRemoteAssets(): readonly RemoteAssets[] {
  const ed = useEditor()
  const [libraries, variables] = [librariesOf(ed), variableIndexOf(ed)]
  const state = useLibraries()
  const assets = useSyncExternalStore(variables.subscribe, variables.get)
  const [payloads, setPayloads] = useState(() => new Map(libraries.previews))
  useEffect(() => {
    let wanted = true
    const read = state.enabled.map(
      async (library) => [library, await libraries.loadPreviewNodes(library)] as const,
    )
    if (read.length > 0) void Promise.all(read).then((found) => wanted && setPayloads(new Map(found)))
    return () => {
      wanted = false
    }
  }, [libraries, state])
  return useMemo(() => listRemoteAssets(state, assets, payloads), [state, assets, payloads])
}
