/*
 * Turns a pasted link into an opened file or folder. Each render trims the text and tries it as a
 * local file, a local folder and a shared file, and the button is enabled once one of them
 * matches. Local targets go straight to the callbacks, while a shared file first passes through
 * `openSharedFile`.
 */
import { useState } from 'react'
import {
  fileKeyFromLink,
  localFileKeyFromLink,
  localFolderIdFromLink,
  type OpenIntent,
  parseOpenIntent,
  serverOriginFromLink,
} from '../../shared/shared-link.ts'
import { Button, Dialog, TextInput, useT } from '../design/index.ts'
import { errorMessageOf } from '../load-and-run.ts'
import { openSharedFile } from './open-shared-file.ts'

interface OpenLinkDialogProps {
  onClose: () => void
  onOpen: (fileKey: string, intent: OpenIntent) => void
  /** Called when the link leads to a folder on this device. */
  onFolder: (folderId: string) => void
  onError: (message: string) => void
}

export function OpenLinkDialog({ onClose, onOpen, onFolder, onError }: OpenLinkDialogProps) {
  const t = useT()
  const [text, setText] = useState('')
  const [busy, setBusy] = useState(false)
  const link = text.trim()
  const local = localFileKeyFromLink(link)
  const folder = localFolderIdFromLink(link)
  const key = fileKeyFromLink(link)

  async function open() {
    // A folder takes precedence over a local file, and both over a shared key, so a link leads to
    // one target.
    if (folder) onFolder(folder)
    else if (local) onOpen(local, parseOpenIntent(link))
    if (folder || local) return onClose()
    if (!key) return
    setBusy(true)
    try {
      const intent = parseOpenIntent(text)
      const opened = await openSharedFile(key, intent, { server: serverOriginFromLink(link) })
      // No result is not treated as an error: the dialog stays open with its text, and `finally`
      // ends the loading state.
      if (!opened) return
      onOpen(opened.fileKey, intent)
      onClose()
    } catch (error) {
      onError(t('Couldn’t open the link: {error}', { error: errorMessageOf(error) }))
    } finally {
      setBusy(false)
    }
  }

  return (
    <Dialog
      open
      title={t('Open link')}
      onClose={onClose}
      footer={
        <Button variant="primary" disabled={!(key || local || folder)} loading={busy} onClick={open}>
          {t('Open')}
        </Button>
      }
    >
      <TextInput
        label={t('File link')}
        placeholder={t('Paste a file’s link')}
        value={text}
        onChange={setText}
      />
    </Dialog>
  )
}
