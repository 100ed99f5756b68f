import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import { DRAFTS_KEY } from './cache.ts'
import type { OrgService } from './service.ts'

interface FilesChange {
  /** Where the files were moved to: a folder's id, or null for drafts. Missing if they weren't moved. */
  to?: string | null
  /** Whether to load the affected lists again instead of updating them. */
  refetch?: boolean
  added?: OrgFile
}

const fileListKey = (projectId: string | null) => projectId ?? DRAFTS_KEY

/** Updates the cached file lists after files were moved, deleted or added, and notifies pages of each changed list. */
export async function updateFileLists(
  service: OrgService,
  changedFileKeys: readonly string[],
  { to, refetch = false, added }: FilesChange = {},
): Promise<void> {
  const { account } = await service.loadSession()
  const moving = new Set(changedFileKeys)
  const touched = new Map<string, { lists: Set<string | null>; moved: OrgFile[] }>()
  const touch = (orgId: string, list: string | null) => {
    const org = touched.get(orgId) ?? { lists: new Set(), moved: [] }
    touched.set(orgId, org)
    org.lists.add(list)
    return org
  }
  for (const [orgId, { files, allFiles }] of account.caches) {
    for (const { key, projectId } of allFiles ?? []) if (moving.has(key)) touch(orgId, projectId)
    for (const [list, held] of Object.entries(files)) {
      const gone = held.filter(({ key }) => moving.has(key))
      if (gone.length === 0) continue
      const { moved } = touch(orgId, list === DRAFTS_KEY ? null : list)
      if (to !== undefined) touch(orgId, to)
      if (refetch) continue
      moved.push(...gone)
      files[list] = held.filter(({ key }) => !moving.has(key))
    }
  }
  const destination = to ? account.orgOfProject(to) : null
  if (destination) touch(destination, to!)
  if (added) touch(added.orgId, added.projectId)

  for (const [orgId, { lists, moved }] of touched) {
    service.markChanged(account, orgId, ({ files }) => {
      if (refetch) for (const list of lists) delete files[fileListKey(list)]
      const arrive = (file: OrgFile) => {
        const list = files[fileListKey(file.projectId)]
        if (list && !list.some(({ key }) => key === file.key)) list.unshift({ ...file, fileKey: null })
      }
      if (to !== undefined) {
        const teamId = to && account.teamOfProject(to)
        for (const file of moved.toReversed()) arrive({ ...file, projectId: to, teamId })
      }
      if (added?.orgId === orgId) arrive(added)
    })
    for (const projectId of lists) service.emit({ type: 'files.changed', orgId, projectId })
  }
}

/**
 * Updates the cache after files were restored from the trash. The service doesn't return their folders, so all lists
 * are loaded again.
 */
export async function reloadListsAfterRestore(
  service: OrgService,
  restoredFileKeys: readonly string[],
): Promise<void> {
  await updateFileLists(service, restoredFileKeys, { refetch: true })
  const { account } = await service.loadSession()
  for (const orgId of account.caches.keys()) {
    service.markChanged(account, orgId, (cache) => {
      cache.files = {}
    })
    service.emit({ type: 'files.changed', orgId, projectId: null })
  }
}

/**
 * Sends one request per file, in order, and stops at the first error. `onSucceeded` is called with the files that
 * succeeded.
 */
export async function requestForEachFile(
  fileKeys: readonly string[],
  request: (key: string) => Promise<unknown>,
  onSucceeded: (done: string[]) => Promise<void>,
): Promise<void> {
  const done: string[] = []
  try {
    for (const key of fileKeys) {
      await request(key)
      done.push(key)
    }
  } finally {
    if (done.length > 0) await onSucceeded(done)
  }
}
