/*
 * Shows what a file takes up on this computer and in the cloud, and how much of the account's
 * quota is used. The three sections depend on details, remote and quota, which load separately, so
 * each has its own fallback. Quota can be there without a report, as the hook also asks for the
 * account's usage when the file is just local.
 */
import { tp } from '../../shared/i18n/index.ts'
import { Spinner, useT } from '../design/index.ts'
import { formatBytes } from '../transfers/texts.ts'
import { QuotaMeter, Section, ServiceInfoPlaceholder, StorageBreakdown } from './parts.tsx'
import type { KnownDetails } from './use-file-details.ts'

export function StorageTab({ known: { details, remote, quota } }: { known: KnownDetails }) {
  const t = useT()
  // Without details there is no hint. A file that isn't downloaded gets its hint before missing
  // images are considered. With 1 missing image the singular text is used, and with 0 there is no
  // hint.
  const hint = !details
    ? undefined
    : !details.documentHere
      ? t('The file isn’t downloaded: it opens from the cloud.')
      : details.missingImages > 0
        ? tp(details.missingImages, '{n} image is still downloading.', '{n} images are still downloading.')
        : undefined
  // The storage meter formats bytes, while the other two show plain counts through QuotaMeter's
  // default format.
  return (
    <>
      <Section title={t('On this computer')} hint={hint}>
        {details ? (
          <StorageBreakdown parts={details.storage} total={details.totalBytes} />
        ) : details === undefined ? (
          <Spinner />
        ) : (
          '—'
        )}
      </Section>
      <Section title={t('In the cloud')}>
        {remote.state === 'ok' ? (
          <StorageBreakdown parts={remote.report.storage} total={remote.report.totalBytes} />
        ) : (
          <ServiceInfoPlaceholder remote={remote} />
        )}
      </Section>
      <Section
        title={t('Your account’s quota')}
        hint={
          quota
            ? t(
                'Files in organizations count against their owner’s quota; organizations have no separate one.',
              )
            : undefined
        }
      >
        {quota ? (
          <>
            <QuotaMeter
              label={t('Storage')}
              used={quota.storageBytes}
              limit={quota.storageLimit}
              format={formatBytes}
            />
            <QuotaMeter label={t('Files on the server')} used={quota.files} limit={quota.filesLimit} />
            <QuotaMeter label={t('Developer previews')} used={quota.previews} limit={quota.previewsLimit} />
          </>
        ) : remote.state === 'ok' ? (
          <p>{t('Only the file’s owner sees their quota.')}</p>
        ) : (
          <ServiceInfoPlaceholder remote={remote} />
        )}
      </Section>
    </>
  )
}
