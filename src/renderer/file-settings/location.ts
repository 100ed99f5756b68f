import { t } from '../../shared/i18n/index.ts'
import type { KnownDetails } from './use-file-details.ts'

/** Maximum depth of folders. In faulty data, folders may contain one another, and this limit ends the endless loop. */
const MAX_FOLDER_DEPTH = 12

/** Returns the file's location as a path, from the team to the innermost folder. */
export function fileLocationText({
  file,
  folders,
  remote,
  teamName,
}: Pick<KnownDetails, 'file' | 'folders' | 'remote' | 'teamName'>): string {
  if (file.trashedAt !== null) return t('Trash')
  const place = remote.state === 'ok' ? remote.report.place : undefined
  if (place)
    return [place.orgName, place.teamName, place.projectName ?? t('Drafts')].filter(Boolean).join(' / ')
  if (remote.state === 'ok' && remote.report.role !== 'owner') return t('Shared with you')
  const path: string[] = []
  let next = file.folderId
  while (next !== null && path.length < MAX_FOLDER_DEPTH) {
    const folder = folders.find(({ id }) => id === next)
    if (!folder) break
    path.unshift(folder.name)
    next = folder.parentId
  }
  return path.length > 0 ? [teamName, ...path].filter(Boolean).join(' / ') : t('Drafts')
}
