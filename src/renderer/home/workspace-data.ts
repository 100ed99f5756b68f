/** Loads everything that the file browser shows of the workspace, and reloads it after changes. */
import { useCallback, useEffect, useRef, useState } from 'react'
import type {
  FolderContents,
  FolderRecord,
  ListedFile,
  WorkspacePrefs,
  WorkspaceRecord,
} from '../../shared/store/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { FolderIndex } from './folders.ts'
import { fileQueryFor, type HomeLocation, locationKey } from './locations.ts'
import { errorText } from './messages.ts'

export type WorkspaceService = FilesBackend['workspace']

export interface WorkspaceData {
  /** Whether the data has been loaded, or loading has failed. */
  ready: boolean
  error: string | null
  workspace: WorkspaceRecord | null
  prefs: WorkspacePrefs | null
  folders: readonly FolderRecord[]
  files: readonly ListedFile[]
  starredFiles: readonly ListedFile[]
  counts: ReadonlyMap<string, number>
  previews: ReadonlyMap<string, FolderContents['newest']>
  location: HomeLocation | null
  loadedAt: number
}

export const EMPTY_WORKSPACE: WorkspaceData = {
  ready: false,
  error: null,
  workspace: null,
  prefs: null,
  folders: [],
  files: [],
  starredFiles: [],
  counts: new Map(),
  previews: new Map(),
  location: null,
  loadedAt: 0,
}

export async function loadWorkspaceData(
  repo: Omit<WorkspaceService, 'watch'>,
  location: HomeLocation,
): Promise<WorkspaceData> {
  const query = fileQueryFor(location)
  let error: string | null = null
  const placeFiles = async () => {
    if (!query) return []
    try {
      return await repo.listFiles(query)
    } catch (reason) {
      // the folder may no longer exist; return the other data anyway, because the sidebar needs it
      error = errorText(reason)
      return []
    }
  }
  const [workspace, prefs, folders, files, starredFiles, contents] = await Promise.all([
    repo.getWorkspace(),
    repo.getPrefs(),
    repo.listFolders(),
    placeFiles(),
    repo.listFiles({ in: 'starred' }),
    repo.folderContents(),
  ])
  const index = new FolderIndex(folders)
  const live = folders.filter(({ id }) => !index.isTrashedOrMissing(id))
  return {
    ready: true,
    error,
    workspace,
    prefs,
    folders,
    files,
    starredFiles,
    counts: new Map(live.map(({ id }) => [id, contents[id]?.count ?? 0])),
    previews: new Map(live.map(({ id }) => [id, contents[id]?.newest ?? []])),
    location,
    loadedAt: Date.now(),
  }
}

const QUIET_MS = 16
const MAX_WAIT_MS = 250

/**
 * Returns an object whose `call` method runs a task, but only after `quietMs` without another call. If the calls don't
 * stop, the task runs every `maxWaitMs`.
 */
export function debounceWithLimit(task: () => void, quietMs = QUIET_MS, maxWaitMs = MAX_WAIT_MS) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let since = 0
  const run = () => {
    timer = undefined
    task()
  }
  return {
    call() {
      const now = Date.now()
      if (timer === undefined) since = now
      clearTimeout(timer)
      timer = setTimeout(run, Math.max(0, Math.min(quietMs, since + maxWaitMs - now)))
    },
    cancel() {
      clearTimeout(timer)
      timer = undefined
    },
  }
}

/**
 * How long to wait for the store's response before the page shows an error, in ms. If the response arrives later, it is
 * still used.
 */
const ERROR_AFTER_MS = 5000

/**
 * Returns the new data, but keeps the old objects where nothing has changed, so that components showing them don't
 * render again.
 */
function keepUnchangedParts(old: WorkspaceData, next: WorkspaceData): WorkspaceData {
  const kept = { ...next }
  const keep = <K extends 'folders' | 'prefs' | 'workspace' | 'starredFiles'>(field: K) => {
    if (JSON.stringify(old[field]) === JSON.stringify(next[field])) kept[field] = old[field]
  }
  keep('folders')
  keep('prefs')
  keep('workspace')
  keep('starredFiles')
  return kept
}

export interface LiveWorkspace {
  data: WorkspaceData
  reload: () => void
  setPrefs: (prefs: WorkspacePrefs) => void
  /** Shows a change before the store has confirmed it; the next load replaces it. */
  showExpectedChange: (change: (data: WorkspaceData) => WorkspaceData) => void
}

export function useWorkspaceData(
  repo: WorkspaceService | undefined,
  location: HomeLocation,
  onReconnect?: (listener: () => void) => () => void,
  /** Data to show while the hook is still loading, for example data that was loaded before the page was rendered. */
  initialData = EMPTY_WORKSPACE,
): LiveWorkspace {
  const [data, setData] = useState(initialData)
  const place = useRef(location)
  place.current = location
  const started = useRef(0)

  const reload = useCallback(() => {
    if (!repo) return
    const turn = ++started.current
    const fail = (error: string) => {
      if (turn === started.current) setData((old) => ({ ...old, ready: true, error }))
    }
    const late = setTimeout(() => fail(errorText(null)), ERROR_AFTER_MS)
    loadWorkspaceData(repo, place.current)
      .then(
        (next) => {
          if (turn === started.current) setData((old) => keepUnchangedParts(old, next))
        },
        (reason) => fail(errorText(reason)),
      )
      .finally(() => clearTimeout(late))
  }, [repo])

  const key = locationKey(location)
  useEffect(reload, [reload, key])

  useEffect(() => {
    if (!repo) return
    const events = debounceWithLimit(reload)
    const stops = [repo.watch(events.call), onReconnect?.(events.call)]
    return () => {
      events.cancel()
      for (const stop of stops) stop?.()
    }
  }, [repo, reload, onReconnect])

  const setPrefs = useCallback((prefs: WorkspacePrefs) => setData((old) => ({ ...old, prefs })), [])
  return { data, reload, setPrefs, showExpectedChange: setData }
}
