import { t } from '../i18n/index.ts'
import { isStoreError, StoreError } from './errors.ts'
import type { StoreRepositories } from './families.ts'
import type { Together } from './multiplayer.ts'

type Asked = Pick<StoreRepositories, 'workspace' | 'multiplayer'>

/** Whether the service's last word keeps a file from this person, or lets them look at it and no more. */
export const isKept = ({ blocked, locked, prototypeOnly, canExport }: Together): boolean =>
  Boolean(blocked || locked || prototypeOnly) || canExport === false

/** The store asks this before anything leaves a file, whoever wants it. */
export async function requireExport(store: Asked, fileKey: string): Promise<void> {
  if (!(await loadExportAllowed(store, fileKey)))
    throw new StoreError('forbidden', t('The owner of this file doesn’t allow viewers to copy or export it.'))
}

/**
 * Whether this person may copy, duplicate or export the file. `onShared`: that is for its owner to say, and the answer
 * takes longer; rejected when it can't be had.
 */
export async function loadExportAllowed(
  { workspace, multiplayer }: Asked,
  fileKey: string,
  onShared?: () => void,
): Promise<boolean> {
  const { space } = await workspace.getFile(fileKey)
  if (space) onShared?.()
  const state = await multiplayer.fileState(fileKey).catch((error) => {
    // where nothing can be shared, all files are one's own
    if (space || !isStoreError(error) || error.code !== 'unavailable') throw error
    return null
  })
  if (state?.blocked || state?.locked || state?.prototypeOnly) return false
  // one's own files have no role until somebody shares them
  if (state?.role !== 'viewer') return Boolean(state?.role) || !space
  onShared?.()
  return multiplayer.fileInfo(fileKey).then(
    ({ access }) => access.canExport,
    (error) => {
      const { canExport } = state
      // its last word counts while nobody can be asked
      if (canExport === undefined || !isStoreError(error) || error.code !== 'offline') throw error
      return canExport
    },
  )
}
