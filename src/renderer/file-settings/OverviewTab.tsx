/*
 * Shows the main facts about a file as rows and lets the user copy a link to it. Values come from
 * three places that arrive separately: the file's own record, the details read on this device and
 * the report of the service. The rows are computed anew on each render, so they fill in as these
 * parts arrive. Where a part is missing, a row falls back to local data, a spinner or a dash.
 */
import { tp } from '../../shared/i18n/index.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import type { ListedFile } from '../../shared/store/index.ts'
import { Avatar, Badge, Button, Spinner, showToast, useT } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { formatBytes } from '../transfers/texts.ts'
import { fileLocationText } from './location.ts'
import { Row } from './parts.tsx'
import type { KnownDetails } from './use-file-details.ts'

export function OverviewTab({
  known,
  source,
}: {
  known: KnownDetails
  source: FilesBackend['fileSettings']
}) {
  const t = useT()
  const { file, details, remote, branches } = known
  // Null both while the report is loading and when there is none, so the values below use local
  // data in either case.
  const report = remote.state === 'ok' ? remote.report : null
  // The cast is needed because FileMeta lacks this field. The hook keeps it by spreading the
  // loaded file over the listed one.
  const { lastViewedAt } = file as ListedFile
  // The newest known time wins, and missing sources count as 0. With 100 in the file, 250 in the
  // details and 200 in the report, the result is 250.
  const edited = Math.max(file.updatedAt, details?.lastEditAt ?? 0, report?.updatedAt ?? 0)
  // An empty name falls back to the email address. A report without an owner gives a falsy value,
  // which the row shows as a dash.
  const owner = report ? report.owner && (report.owner.name || report.owner.email) : t('You')
  // Pictures that aren't embedded as data URLs are dropped, and the avatar then gets just the
  // name.
  const picture = report?.owner?.picture.startsWith('data:') ? report.owner.picture : null
  // Stays undefined or null as long as there are no details, and the row shows a dash. With 3
  // versions here and 5 in the report, it is 5.
  const versions = details && Math.max(details.versions.total, report?.versions ?? 0)
  const branchCount = report ? report.branches : branches
  const copy = async () => {
    // Covers both the request for the link and the writing to the clipboard, so a failure of
    // either ends in the same error message.
    try {
      // prefer the shared link, because a link with the key of the local copy only works on this device
      const link = report && ((await source.info(file.fileKey)) as { link?: string } | null)?.link
      // The || also replaces an empty link, which ?? would keep.
      await navigator.clipboard.writeText(link || `quorixv2://file/${file.fileKey}`)
      showToast({ message: t('Link copied to clipboard') })
    } catch {
      showToast({ kind: 'error', message: t('Couldn’t copy the link') })
    }
  }
  return (
    <dl className="file-rows">
      <Row label={t('Name')}>{file.name}</Row>
      <Row label={t('Location')}>{fileLocationText(known)}</Row>
      <Row label={t('Owner')}>
        {owner ? (
          <>
            <Avatar name={owner} src={picture} size={16} /> {owner}
          </>
        ) : (
          '—'
        )}
      </Row>
      <Row label={t('Created')}>{timeAgo(report?.createdAt ?? file.createdAt)}</Row>
      <Row label={t('Last edited')}>
        {report?.lastEditedBy
          ? t('{time} by {name}', { time: timeAgo(edited), name: report.lastEditedBy })
          : timeAgo(edited)}
      </Row>
      <Row label={t('Last viewed')}>{lastViewedAt ? timeAgo(lastViewedAt) : '—'}</Row>
      <Row label={t('Size on this computer')}>
        {details === undefined ? (
          <Spinner />
        ) : details === null ? (
          '—'
        ) : details.documentHere ? (
          formatBytes(details.totalBytes)
        ) : (
          t('Not downloaded')
        )}
      </Row>
      <Row label={t('Size in the cloud')}>
        {remote.state === 'loading' ? <Spinner /> : report ? formatBytes(report.totalBytes) : '—'}
      </Row>
      <Row label={t('Versions')}>{versions ?? '—'}</Row>
      <Row label={t('Branches')}>
        {file.branch ? t('This file is a branch of another file') : (branchCount ?? '—')}
      </Row>
      <Row label={t('Comments')}>
        {report
          ? tp(report.comments.threads, '{n} thread ({open} open)', '{n} threads ({open} open)', {
              open: report.comments.open,
            })
          : '—'}
      </Row>
      <Row label={t('Status')}>
        <Badge tone={report || file.space ? 'brand' : 'default'}>
          {report || file.space ? t('On the server') : t('Only on this computer')}
        </Badge>
      </Row>
      <Row label={t('File key')}>
        <code>{report?.key ?? file.fileKey}</code>
        <Button onClick={() => void copy()}>{t('Copy link')}</Button>
      </Row>
    </dl>
  )
}
