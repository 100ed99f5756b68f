/*
 * Maps the `dialog` field of the browser state to one dialog component, so at most one of these
 * dialogs is open at a time. Opening means setting that field, and closing means setting it to
 * null. The dialogs collect input or a confirmation, and the callbacks here pass it on to
 * commands, the browser model or the workspace. The two helpers turn the targets of a dialog into
 * a title and a common parent.
 */
import { tp } from '../../shared/i18n/index.ts'
import { useT } from '../design/index.ts'
import { OpenLinkDialog } from '../files/OpenLinkDialog.tsx'
import { JoinOrgDialog } from './account/JoinOrgDialog.tsx'
import { type FileBrowserModel, useFileBrowser, useFileBrowserState } from './browser.ts'
import { createFolder } from './commands.ts'
import { ConfirmDialog, NameDialog, NewFolderDialog } from './dialogs.tsx'
import type { HomeTargets } from './items.ts'
import { guarded, showError } from './messages.ts'
import { MoveDialog } from './organizations/MoveDialog.tsx'
import { homeSlots } from './slots.ts'

/** Returns the name of the item if there is only one, otherwise the number of items. */
function describeTargets(browser: FileBrowserModel, { files, folders }: HomeTargets): string {
  const count = files.length + folders.length
  // Looks at the first file, or at the first folder if there are no files. The name is used only
  // if the count is 1: one file and two folders give "3 items". A single item that isn't found
  // gives "1 item".
  const name = files[0] ? browser.findShownFile(files[0])?.name : browser.shown.index.get(folders[0])?.name
  return count === 1 && name ? `“${name}”` : tp(count, '1 item', '{n} items')
}

/**
 * Returns the id of the folder that contains all given items, or null for the top level. Returns undefined if they are
 * in different folders.
 */
function commonParentId(
  browser: FileBrowserModel,
  { files, folders }: HomeTargets,
): string | null | undefined {
  // The set merges equal parents: two files in folder "a" and a subfolder of "a" leave just "a".
  // An item that isn't found adds undefined, which counts as a different parent next to found
  // items.
  const parents = new Set([
    ...files.map((fileKey) => browser.findShownFile(fileKey)?.folderId),
    ...folders.map((id) => browser.shown.index.get(id)?.parentId),
  ])
  // Empty targets give a set of size 0, so the result is undefined then too, not null.
  return parents.size === 1 ? [...parents][0] : undefined
}

/** Renders the dialog that is currently open, if any. */
export function FileBrowserDialogs() {
  const t = useT()
  const browser = useFileBrowser()
  const dialog = useFileBrowserState(({ state }) => state.dialog)
  if (!dialog) return null
  // FileBrowserScreen updates `shown` after it renders, while this component subscribes only to
  // `state.dialog`. The values are therefore those at the time of this render.
  const { live } = browser.shown
  const onClose = () => browser.set({ dialog: null })

  switch (dialog.kind) {
    case 'join-org':
      // `onClose` comes after the spread, so a field of that name in the dialog state can't
      // replace it.
      return <JoinOrgDialog browser={browser} {...dialog} onClose={onClose} />
    case 'new-folder':
      return (
        <NewFolderDialog
          onCreate={(name) => void createFolder(browser, name, dialog.parentId)}
          onClose={onClose}
        />
      )
    case 'open-link':
      return (
        <OpenLinkDialog
          onOpen={(fileKey, intent) => void browser.openOrRevealFile(fileKey, intent)}
          onFolder={(folderId) => void browser.goToFolder(folderId)}
          onError={showError}
          onClose={onClose}
        />
      )
    case 'move': {
      const { targets } = dialog
      return (
        <MoveDialog
          targets={targets}
          title={t('Move {name}', { name: describeTargets(browser, targets) })}
          current={commonParentId(browser, targets)}
          onClose={onClose}
        />
      )
    }
    case 'delete-forever': {
      const { targets } = dialog
      return (
        <ConfirmDialog
          title={t('Delete {name} forever?', { name: describeTargets(browser, targets) })}
          body={
            targets.folders.length > 0
              ? t('This can’t be undone. Folders take everything inside with them.')
              : t('This can’t be undone.')
          }
          action={t('Delete forever')}
          onConfirm={() => {
            // One update closes the dialog and clears the selection before the deletion starts, so
            // the selection doesn't keep ids of items that are about to disappear. It isn't
            // restored here if the deletion fails.
            browser.set({ dialog: null, selection: { ids: [], anchor: null } })
            void guarded(() => browser.workspace.deleteForever(targets))
          }}
          onClose={onClose}
        />
      )
    }
    case 'empty-trash':
      return (
        <ConfirmDialog
          title={t('Empty trash?')}
          body={t('Everything in trash is deleted forever. This can’t be undone.')}
          action={t('Empty trash')}
          onConfirm={() => {
            browser.set({ dialog: null, selection: { ids: [], anchor: null } })
            void guarded(() => browser.workspace.emptyTrash())
          }}
          onClose={onClose}
        />
      )
    case 'rename-local-team':
      return (
        <NameDialog
          title={t('Rename team')}
          label={t('Team name')}
          action={t('Rename')}
          initial={live.data.workspace?.teamName}
          maxLength={100}
          onName={(teamName) => {
            // Closes at once instead of waiting for the new name to be saved.
            onClose()
            void guarded(() => browser.workspace.updateWorkspace({ teamName }))
          }}
          onClose={onClose}
        />
      )
    case 'file-settings':
      return homeSlots.FileSettings ? <homeSlots.FileSettings file={dialog.file} onClose={onClose} /> : null
  }
}
