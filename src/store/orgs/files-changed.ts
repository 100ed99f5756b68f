import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import { DRAFTS } from './cache.ts'
import type { OrgService } from './service.ts'

interface FilesChange {
  /** Where they went: a folder, null for the drafts, nothing for a change in place. */
  to?: string | null
  /** The lists they were in have to be read again. */
  refetch?: boolean
  added?: OrgFile
}

const listOf = (projectId: string | null) => projectId ?? DRAFTS

/** Brings the kept lists in line with what a write did to files, and tells of each list it touched. */
export async function filesChanged(
  service: OrgService,
  keys: readonly string[],
  { to, refetch = false, added }: FilesChange = {},
): Promise<void> {
  const { account } = await service.session()
  const moving = new Set(keys)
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
      const { moved } = touch(orgId, list === DRAFTS ? null : list)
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
    service.drop(account, orgId, ({ files }) => {
      if (refetch) for (const list of lists) delete files[listOf(list)]
      const arrive = (file: OrgFile) => {
        const list = files[listOf(file.projectId)]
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

/** Files left the trash. Nobody says here which folders they came back to: all lists are read again. */
export async function cameBack(service: OrgService, keys: readonly string[]): Promise<void> {
  await filesChanged(service, keys, { refetch: true })
  const { account } = await service.session()
  for (const orgId of account.caches.keys()) {
    service.drop(account, orgId, (cache) => {
      cache.files = {}
    })
    service.emit({ type: 'files.changed', orgId, projectId: null })
  }
}

/**
 * One call for each file, in order. After a refusal the rest stays as it is; what was done before it counts all the same.
 */
export async function eachFile(
  keys: readonly string[],
  call: (key: string) => Promise<unknown>,
  changed: (done: string[]) => Promise<void>,
): Promise<void> {
  const done: string[] = []
  try {
    for (const key of keys) {
      await call(key)
      done.push(key)
    }
  } finally {
    if (done.length > 0) await changed(done)
  }
}
