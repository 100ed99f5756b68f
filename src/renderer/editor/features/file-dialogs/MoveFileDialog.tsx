import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import { errorMessageForUsers } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { Button, Dialog, RadioGroup, Spinner, showToast, useT } from '../../../design/index.ts'
import { orgErrorMessage } from '../../../home/organizations/errors.ts'
import { type DestinationSection, listDestinationsInAllOrgs } from '../../../home/organizations/pages.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { createShareableFile } from '../sharing/open-file.ts'
import './file-dialogs.css'

interface FolderOption {
  /** Id of the folder, or null for "Drafts". */
  id: string | null
  name: string
  /**
   * Whether the folder belongs to an organisation that doesn't have the file yet. Moving the file there shares it with
   * the organisation's members.
   */
  shares?: boolean
}

const optionValueOf = ({ id }: FolderOption) => id ?? 'drafts'
const folderNameOf = ({ id, name }: FolderOption) => (id === null ? t(name) : name)

/** Returns an organisation's folders. Their names contain the whole path, for example "Acme / Website / Icons". */
function folderOptionsOf({ title, rows }: DestinationSection): FolderOption[] {
  const path = [title]
  return rows.flatMap(({ id, label, depth, kind, disabled }) => {
    path.splice(depth, Infinity, label)
    return kind === 'folder' && !disabled ? [{ id, name: path.join(' / '), shares: true }] : []
  })
}

/** Moves a file from this device to an organisation's folder, where its members can open it. */
async function moveToOrganisationFolder(ed: EditorController, fileKey: string, folderId: string) {
  try {
    await getStoreClient().projects.moveLocalFile(fileKey, folderId, await createShareableFile(ed).content())
  } catch (error) {
    throw new Error(orgErrorMessage(error))
  }
}

export function MoveFileDialog() {
  useT()
  const ed = useEditor()
  const { fileOps } = ed.source
  const [places, setPlaces] = useState<readonly FolderOption[] | null>(null)
  const [shared, setShared] = useState<readonly FolderOption[]>([])
  const [chosen, setChosen] = useState<string | null>(null)
  const failed = (error: unknown) =>
    showToast({
      kind: 'error',
      message: t('Couldn’t move the file: {error}', { error: errorMessageForUsers(error) ?? '' }),
    })
  const close = () => {
    ed.ui.set({ moveFileDialog: false })
    ed.focusCanvas()
  }
  useEffect(() => {
    let open = true
    fileOps?.folders().then(
      (found) => open && setPlaces(found),
      (error) => {
        if (!open) return
        failed(error)
        close()
      },
    )
    // Only offer folders of organisations if the file doesn't belong to an organisation yet. Otherwise, the file can
    // only be moved within its organisation.
    if (!ed.source.fileSpace?.())
      void listDestinationsInAllOrgs(getStoreClient()).then(
        (found) => open && setShared(found.flatMap(folderOptionsOf)),
      )
    return () => {
      open = false
    }
  }, [ed, fileOps])
  const offered = places && [...places, ...shared]
  const place = offered?.find((each) => optionValueOf(each) === chosen)
  const move = () => {
    if (!place || !fileOps) return
    const name = folderNameOf(place)
    const moving =
      place.shares && place.id
        ? moveToOrganisationFolder(ed, fileOps.fileKey, place.id)
        : fileOps.moveTo(place.id)
    moving.then(() => showToast({ message: t('Moved to {name}', { name }) }), failed)
    close()
  }
  return (
    <Dialog
      open
      title={t('Move to folder')}
      onClose={close}
      footer={
        <>
          <Button variant="secondary" onClick={close}>
            {t('Cancel')}
          </Button>
          <Button variant="primary" disabled={!place} onClick={move}>
            {t('Move')}
          </Button>
        </>
      }
    >
      {offered ? (
        <div className="file-dialog-places">
          <RadioGroup
            label={t('Folders')}
            value={chosen}
            options={offered.map((each) => ({ value: optionValueOf(each), label: folderNameOf(each) }))}
            onChange={setChosen}
          />
        </div>
      ) : (
        <Spinner />
      )}
    </Dialog>
  )
}
