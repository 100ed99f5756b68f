/*
 * Shows each metric of the server's usage beside its limit, and lets an operator have the usage
 * counted again or change a limit. The loaded data is the single source for the rows. Both actions
 * return a complete new state from the server, which replaces that data, so usage, limits and the
 * stopped flag always come from the same answer. The dialog for a limit works in gigabytes,
 * whereas the requests and the data use bytes.
 */
import { useState } from 'react'
import type { SpendGuard as Spending } from '../../../shared/cloud/records.ts'
import { requestAsUser } from '../../account/account-request.ts'
import { Badge, Button, Dialog, TextInput, useT } from '../../design/index.ts'
import { useLoadedData } from '../../load-and-run.ts'
import { LoadingOrError } from '../LoadingOrError.tsx'
import { SettingsRow } from '../SettingsRow.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { formatResourceUsage, GB } from './quotas.ts'
import { sendChangeOrShowError } from './send-change.ts'

/**
 * A metric that isn't listed here is shown under its own name.
 */
const LABELS: Readonly<Record<string, string>> = { server_storage_bytes: 'Everything stored' }
type Metric = Spending['metrics'][number]

/** Shows how much storage the server uses, and sets the limit above which it refuses uploads. */
export function SpendGuard() {
  const t = useT()
  const { data, error, setData, load } = useLoadedData(() =>
    requestAsUser<Spending>('GET', '/operator/spend-guard'),
  )
  const [checking, setChecking] = useState(false)
  // The metric whose limit is being edited, or null while the dialog is closed.
  const [limiting, setLimiting] = useState<Metric | null>(null)
  // Without an answer the earlier numbers stay, and the button becomes usable again in both cases.
  const check = async () => {
    setChecking(true)
    const answer = await sendChangeOrShowError<Spending>('POST', '/operator/spend-guard/check')
    if (answer) setData(answer)
    setChecking(false)
  }
  // A `limit` of null asks for the default. The result tells the dialog whether it may close or
  // must stay open for another try.
  const setLimit = async ({ metric }: Metric, limit: number | null) => {
    const answer = await sendChangeOrShowError<Spending>('PATCH', '/operator/spend-guard', { metric, limit })
    if (answer) setData(answer)
    return answer !== undefined
  }
  // Only null counts as no limit, so a limit of 0 is still shown as one. For
  // "server_storage_bytes", 1_500_000_000 used of 2_000_000_000 becomes "1.50 GB of 2.00 GB".
  const amount = ({ metric, used, limit }: Metric) =>
    limit === null
      ? t('{used}, no limit', { used: formatResourceUsage(metric, used) })
      : t('{used} of {limit}', {
          used: formatResourceUsage(metric, used),
          limit: formatResourceUsage(metric, limit),
        })
  // A row gets the badge only if the server reports that uploads are stopped and this metric is
  // above its limit. Usage equal to the limit isn't enough.
  return (
    <SettingsSection title={t('Spend guard')} name="spend-guard">
      <p>
        {t('Above its limit the server takes no more uploads. People go on working in the files they have.')}
      </p>
      {data ? (
        <>
          {data.metrics.map((metric) => (
            <SettingsRow
              key={metric.metric}
              label={t(LABELS[metric.metric] ?? metric.metric)}
              value={amount(metric)}
            >
              {data.stopped && metric.limit !== null && metric.used > metric.limit && (
                <Badge tone="danger">{t('Uploads stopped')}</Badge>
              )}
              <Button onClick={() => setLimiting(metric)}>{t('Change limit')}</Button>
            </SettingsRow>
          ))}
          <div className="settings-actions">
            <Button loading={checking} onClick={() => void check()}>
              {t('Count again')}
            </Button>
          </div>
        </>
      ) : (
        <LoadingOrError error={error} onRetry={load} />
      )}
      {limiting && (
        <StorageLimitDialog
          limit={limiting.limit}
          onSave={(limit) => setLimit(limiting, limit)}
          onClose={() => setLimiting(null)}
        />
      )}
    </SettingsSection>
  )
}

interface LimitDialogProps {
  /**
   * In bytes, or null if there is no limit.
   */
  limit: number | null
  onSave: (limit: number | null) => Promise<boolean>
  onClose: () => void
}

/**
 * Rendered only while a metric is chosen, so each opening starts with that metric's current limit
 * and not with text left from before.
 */
function StorageLimitDialog({ limit, onSave, onClose }: LimitDialogProps) {
  const t = useT()
  // A limit of 5_000_000_000 bytes gives "5", which is multiplied by `GB` again on saving. Null
  // gives an empty field, and "Save" is disabled until a number is entered.
  const [text, setText] = useState(limit === null ? '' : String(Math.round(limit / GB)))
  const [busy, setBusy] = useState(false)
  // `busy` is reset only on failure, because after a success `onClose` removes the dialog.
  const save = async (next: number | null) => {
    setBusy(true)
    if (await onSave(next)) onClose()
    else setBusy(false)
  }
  return (
    <Dialog
      open
      title={t('Storage limit')}
      onClose={onClose}
      footer={
        <>
          <Button disabled={busy} onClick={() => void save(null)}>
            {t('Use default')}
          </Button>
          <Button
            variant="primary"
            loading={busy}
            disabled={text === ''}
            onClick={() => void save(Number(text) * GB)}
          >
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="settings-form">
        <p>{t('By default, most of what is free on the server’s disk.')}</p>
        <TextInput
          size="large"
          autoFocus
          label={t('Gigabytes')}
          value={text}
          maxLength={9}
          onChange={(next) => setText(next.replace(/\D/g, ''))}
        />
      </div>
    </Dialog>
  )
}
