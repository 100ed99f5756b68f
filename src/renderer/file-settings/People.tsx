import { useEffect, useState } from 'react'
import type { FilesBackend } from '../files/backend.ts'
import { PeopleView } from '../sharing/PeopleView.tsx'
import { SharedPeople } from '../sharing/people.ts'
import { SettingsView } from '../sharing/SettingsView.tsx'
import { RemoteEmpty } from './parts.tsx'
import type { Remote } from './use-details.ts'

interface PeopleProps {
  fileKey: string
  remote: Remote
  backend: FilesBackend
  /**
   * Called when the user leaves this tab. The other tabs must then be updated, because they also show information about
   * people.
   */
  onLeave: () => void
}

/** Lists the people who have access to the file. Users who may share the file can change that here. */
export function People({ fileKey, remote, backend, onLeave }: PeopleProps) {
  const [people, setPeople] = useState<SharedPeople | null>(null)
  const [isSetting, setSetting] = useState(false)
  const isThere = remote.state === 'ok'
  useEffect(() => {
    if (!isThere) return
    const own = new SharedPeople({ fileKey, content: () => backend.org.snapshotOf(fileKey) })
    setPeople(own)
    return () => {
      own.close()
      onLeave()
    }
  }, [backend, fileKey, isThere, onLeave])
  if (!isThere || !people) return <RemoteEmpty remote={remote} what="people" />
  const back = () => setSetting(false)
  return (
    <div className="sharing">
      <PeopleView people={people} onSettings={() => setSetting(true)} />
      {isSetting && <SettingsView people={people} onBack={back} onClose={back} />}
    </div>
  )
}
