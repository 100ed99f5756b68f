import { useEffect, useState } from 'react'
import type { FilesBackend } from '../files/backend.ts'
import { FileAccessView } from '../sharing/FileAccessView.tsx'
import { FileSharing } from '../sharing/file-sharing.ts'
import { LinkSettingsDialog } from '../sharing/LinkSettingsDialog.tsx'
import { ServiceInfoPlaceholder } from './parts.tsx'
import type { ServiceReport } from './use-file-details.ts'

interface PeopleProps {
  fileKey: string
  remote: ServiceReport
  backend: FilesBackend
  /** Called when the user leaves this tab. The other tabs also show who has access, so they must be updated. */
  onLeave: () => void
}

/** Lists the people who have access to the file. Users who may share the file can change that here. */
export function PeopleTab({ fileKey, remote, backend, onLeave }: PeopleProps) {
  const [people, setPeople] = useState<FileSharing | null>(null)
  const [isSetting, setSetting] = useState(false)
  const isThere = remote.state === 'ok'
  useEffect(() => {
    if (!isThere) return
    const own = new FileSharing({ fileKey, content: () => backend.org.snapshotOf(fileKey) })
    setPeople(own)
    return () => {
      own.close()
      onLeave()
    }
  }, [backend, fileKey, isThere, onLeave])
  if (!isThere || !people) return <ServiceInfoPlaceholder remote={remote} what="people" />
  const back = () => setSetting(false)
  return (
    <div className="sharing">
      <FileAccessView people={people} onSettings={() => setSetting(true)} />
      {isSetting && <LinkSettingsDialog people={people} onBack={back} onClose={back} />}
    </div>
  )
}
