import { useEffect } from 'react'
import { whenFree } from '../../../store/page/index.ts'
import { EmptyState, useT } from '../../design/index.ts'
import { whenReachable } from '../../files/open.ts'

/** One page of a browser edits a file. The next one takes its turn when that page is closed. */
export function OpenElsewhere({ fileKey }: { fileKey: string }) {
  const t = useT()
  useEffect(() => {
    const leaving = new AbortController()
    whenFree(fileKey, leaving.signal)
      .then(() => whenReachable(leaving.signal))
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
