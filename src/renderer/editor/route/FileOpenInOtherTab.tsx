import { useEffect } from 'react'
import { whenNotEdited } from '../../../store/page/index.ts'
import { EmptyState, useT } from '../../design/index.ts'
import { waitForServer } from '../../files/open-file.ts'

/**
 * Shown if another tab of this browser has the file open, because only one tab can edit it. The file opens here when
 * the other tab is closed.
 */
export function FileOpenInOtherTab({ fileKey }: { fileKey: string }) {
  const t = useT()
  useEffect(() => {
    const leaving = new AbortController()
    whenNotEdited(fileKey, leaving.signal)
      .then(() => waitForServer(leaving.signal))
      .then(
        () => location.reload(),
        () => {},
      )
    return () => leaving.abort()
  }, [fileKey])
  return (
    <div className="editor-status" role="status">
      <EmptyState
        size="page"
        icon="24.file"
        title={t('This file is open in another tab')}
        body={t('It opens here as soon as you close it there.')}
        action={{ label: t('Back to files'), onClick: () => location.assign(location.pathname) }}
      />
    </div>
  )
}
