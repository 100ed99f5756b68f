import { useEffect, useState } from 'react'
import type { FileMember } from '../../shared/cloud/records.ts'
import { Avatar, Banner, Spinner, useT } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { RemoteEmpty } from './parts.tsx'
import type { Remote } from './use-details.ts'

interface PeopleProps {
  fileKey: string
  remote: Remote
  source: FilesBackend['fileSettings']
}

/** Who has the file. The editor's "Share" changes it. */
export function People({ fileKey, remote, source }: PeopleProps) {
  const t = useT()
  const [members, setMembers] = useState<readonly FileMember[] | null>(null)
  const [error, setError] = useState<string | null>(null)
  const isThere = remote.state === 'ok'
  useEffect(() => {
    if (!isThere) return
    let isShown = true
    source.members(fileKey).then(
      (found) => isShown && setMembers(found as FileMember[]),
      (reason: Error) => isShown && setError(reason.message),
    )
    return () => {
      isShown = false
    }
  }, [fileKey, isThere, source])
  if (!isThere) return <RemoteEmpty remote={remote} what="people" />
  if (error !== null) return <Banner tone="danger">{error}</Banner>
  if (!members) return <Spinner />
  const role = { owner: t('Owner'), editor: t('can edit'), viewer: t('can view') }
  return (
    <ul className="file-people" aria-label={t('People')}>
      {members.map((member) => (
        <li key={member.email}>
          <Avatar
            name={member.name || member.email}
            src={member.picture?.startsWith('data:') ? member.picture : null}
          />
          <div>
            <b>{member.name || member.email}</b>
            <span>{member.pending ? t('Invited') : member.email}</span>
          </div>
          <span>{role[member.role]}</span>
        </li>
      ))}
    </ul>
  )
}
