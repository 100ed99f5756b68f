import { useEffect, useState } from 'react'
import { t as say } from '../../../../shared/i18n/index.ts'
import type { FileMeta } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { Button, IconButton, showToast, useT } from '../../../design/index.ts'
import { openFile } from '../../../files/open-file.ts'
import { prepareSharedFileForTab } from '../../../files/open-shared-file.ts'

/**
 * A notice for a file that used to be the user's local copy of a shared file. It became a separate file when the user
 * lost the right to edit the shared one, so that their changes weren't lost.
 */
export function SeparatedCopyNotice({ fileKey }: { fileKey: string }) {
  const t = useT()
  const [of, setOf] = useState<FileMeta['copyOf']>(null)
  const [busy, setBusy] = useState(false)
  const [isClosed, setClosed] = useState(false)
  useEffect(() => {
    const { workspace } = getStoreClient()
    const off = workspace.watch((event) => {
      if (event.type === 'file.updated' && event.file.fileKey === fileKey) setOf(event.file.copyOf)
    })
    workspace.getFile(fileKey).then(
      ({ copyOf }) => setOf(copyOf),
      () => {},
    )
    return off
  }, [fileKey])
  if (!of || isClosed) return null
  const show = async () => {
    setBusy(true)
    try {
      await openFile(await prepareSharedFileForTab(of.key), { title: of.name })
    } catch (error) {
      const message = say('Couldn’t open “{name}”: {error}', {
        name: of.name,
        error: (error as Error).message,
      })
      showToast({ kind: 'error', message })
    }
    setBusy(false)
  }
  return (
    <div className="people-banner" role="status">
      <span>
        {t('Your copy of “{name}”. The shared file doesn’t get what you change here.', { name: of.name })}
      </span>
      <Button variant="primary" loading={busy} onClick={() => void show()}>
        {t('Open shared file')}
      </Button>
      <IconButton icon="24.close.small" label={t('Close')} tooltip={false} onClick={() => setClosed(true)} />
    </div>
  )
}
