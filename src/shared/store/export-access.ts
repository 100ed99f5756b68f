import { t } from '../i18n/index.ts'
import { isStoreError, StoreError } from './errors.ts'
import type { StoreRepositories } from './families.ts'
import type { SharedFileState } from './multiplayer.ts'

type ExportAccessStore = Pick<StoreRepositories, 'workspace' | 'multiplayer'>

/** Whether the service has forbidden the user to copy and export a file, according to its last response. */
export const isExportForbidden = ({ blocked, locked, prototypeOnly, canExport }: SharedFileState): boolean =>
  Boolean(blocked || locked || prototypeOnly) || canExport === false

/** Throws an error if the user may not export the file. The store calls this before any content leaves a file. */
export async function requireExportAccess(store: ExportAccessStore, fileKey: string): Promise<void> {
  if (!(await canExportFile(store, fileKey)))
    throw new StoreError('forbidden', t('The owner of this file doesn’t allow viewers to copy or export it.'))
}

/**
 * Returns whether the user may copy, duplicate or export a file. For a file that belongs to an organisation or another
 * person, the service decides this. `onSlowRequest` is called before such a request. Throws an error if the service's
 * decision isn't available.
 */
export async function canExportFile(
  { workspace, multiplayer }: ExportAccessStore,
  fileKey: string,
  onSlowRequest?: () => void,
): Promise<boolean> {
  const { space } = await workspace.getFile(fileKey)
  if (space) onSlowRequest?.()
  const state = await multiplayer.fileState(fileKey).catch((error) => {
    // if no service is set up, no file is shared, so the user owns all of them
    if (space || !isStoreError(error) || error.code !== 'unavailable') throw error
    return null
  })
  if (state?.blocked || state?.locked || state?.prototypeOnly) return false
  // the user's own files have no role until they are shared
  if (state?.role !== 'viewer') return Boolean(state?.role) || !space
  onSlowRequest?.()
  return multiplayer.fileInfo(fileKey).then(
    ({ access }) => access.canExport,
    (error) => {
      const { canExport } = state
      // if the service can't be reached, its last response is used
      if (canExport === undefined || !isStoreError(error) || error.code !== 'offline') throw error
      return canExport
    },
  )
}
