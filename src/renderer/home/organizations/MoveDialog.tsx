import { useEffect, useState } from 'react'
import { t, tp } from '../../../shared/i18n/index.ts'
import { type FileBrowserModel, useFileBrowser } from '../browser.ts'
import { moveItems } from '../commands.ts'
import type { HomeTargets } from '../items.ts'
import { showMessage } from '../messages.ts'
import { DestinationDialog } from './dialogs/DestinationDialog.tsx'
import { orgErrorMessage } from './errors.ts'
import { type DestinationRow, type DestinationSection, listDestinationsInAllOrgs } from './pages.ts'

const LOCAL = 'local:'
/** Id of the first destination: Drafts for files, or the top level for folders. */
const TOP = 'drafts'
const currentPlaceMark = () => ({ disabled: true, note: t('Current place') })

/** Returns the folders on this device as destinations, without the folders that are being moved. */
function listLocalDestinations(
  browser: FileBrowserModel,
  movedFolderIds: readonly string[],
  currentFolderId: string | null | undefined,
): DestinationSection {
  const { index, live } = browser.shown
  const top: DestinationRow = {
    id: TOP,
    depth: 1,
    ...(movedFolderIds.length > 0
      ? { label: t('All folders'), kind: 'top' }
      : { label: t('Drafts'), kind: 'drafts' }),
    ...(currentFolderId === null && currentPlaceMark()),
  }
  const folders = index.listInTreeOrder(new Set(movedFolderIds)).map(
    ({ folder, depth }): DestinationRow => ({
      id: `${LOCAL}${folder.id}`,
      label: folder.name,
      depth,
      kind: 'local-folder',
      color: folder.color,
      ...(folder.id === currentFolderId && currentPlaceMark()),
    }),
  )
  return { title: live.data.workspace?.teamName || t('Drafts'), rows: [top, ...folders] }
}

async function moveLocalFilesToOrg(
  browser: FileBrowserModel,
  fileKeys: readonly string[],
  { id, label }: DestinationRow,
) {
  const { org, workspace } = browser.backend
  let moved = 0
  for (const fileKey of fileKeys)
    try {
      await org.projects.moveLocalFile(fileKey, id, await org.snapshotOf(fileKey))
      moved++
    } catch (error) {
      const name =
        browser.findShownFile(fileKey)?.name ?? (await workspace.getFile(fileKey).catch(() => null))?.name
      const values = { name: name ?? t('File'), error: orgErrorMessage(error) }
      showMessage({ kind: 'error', message: t('Couldn’t move “{name}”: {error}', values) })
    }
  if (moved > 0)
    showMessage({ message: tp(moved, 'Moved to {place}', 'Moved {n} files to {place}', { place: label }) })
}

interface MoveDialogProps {
  targets: HomeTargets
  title: string
  /**
   * Id of the folder that contains all items, or null for the top level. Undefined if they are in different folders.
   */
  current: string | null | undefined
  onClose: () => void
}

/**
 * Lets the user move files and folders to another folder on this device. Files can also be moved to an organisation,
 * where its members can open them.
 */
export function MoveDialog({ targets, title, current, onClose }: MoveDialogProps) {
  const browser = useFileBrowser()
  const [own] = useState(() => listLocalDestinations(browser, targets.folders, current))
  const [others, setOthers] = useState<DestinationSection[]>([])
  const onlyFiles = targets.folders.length === 0
  useEffect(() => {
    if (!onlyFiles) return
    let isWanted = true
    void listDestinationsInAllOrgs(browser.backend.org).then((read) => isWanted && setOthers(read))
    return () => {
      isWanted = false
    }
  }, [browser, onlyFiles])
  return (
    <DestinationDialog
      title={title}
      sections={[own, ...others]}
      onClose={onClose}
      onMove={(row) => {
        onClose()
        if (row.kind === 'folder') void moveLocalFilesToOrg(browser, targets.files, row)
        else void moveItems(browser, targets, row.id === TOP ? null : row.id.slice(LOCAL.length))
      }}
    />
  )
}
