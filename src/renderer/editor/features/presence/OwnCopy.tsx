/*
 * Shows a banner while the file's metadata names a shared file it was copied from, and opens that
 * shared file on request. The origin comes from one read at mount and from later update events, so
 * the banner appears or vanishes as the metadata changes.
 */
import { useEffect, useState } from 'react'
import { t as say } from '../../../../shared/i18n/index.ts'
import type { FileMeta } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { Button, showToast, useT } from '../../../design/index.ts'
import { openFile } from '../../../files/open.ts'

/** Marks a copy that no room hears of any more, for as long as it is there. */
export function OwnCopy({ fileKey }: { fileKey: string }) {
  const t = useT()
  const [of, setOf] = useState<FileMeta['copyOf']>(null)
  const [busy, setBusy] = useState(false)
  useEffect(() => {
    const { workspace } = getStoreClient()
    // Watching starts before the read, so an update that comes while the read is pending is still
    // heard.
    const off = workspace.watch((event) => {
      if (event.type === 'file.updated' && event.file.fileKey === fileKey) setOf(event.file.copyOf)
    })
    // If the read fails, the origin stays null and no banner is shown.
    workspace.getFile(fileKey).then(
      ({ copyOf }) => setOf(copyOf),
      () => {},
    )
    return off
  }, [fileKey])
  if (!of) return null
  const show = async () => {
    setBusy(true)
    try {
      const shared = await getStoreClient().multiplayer.openShared(of.key, undefined, undefined, {
        early: true,
      })
      await openFile(shared.fileKey)
    } catch (error) {
      const message = say('Couldn’t open “{name}”: {error}', {
        name: of.name,
        error: (error as Error).message,
      })
      showToast({ kind: 'error', message })
    }
    // Reached after success and failure alike, because the catch block handles the error without
    // rethrowing.
    setBusy(false)
  }
  return (
    <div className="people-banner" role="status">
      <span>{t('Your copy of “{name}”. Nobody else sees what you change here.', { name: of.name })}</span>
      <Button variant="primary" loading={busy} onClick={() => void show()}>
        {t('Open shared file')}
      </Button>
    </div>
  )
}
