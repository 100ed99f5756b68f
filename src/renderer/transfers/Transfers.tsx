/*
 * Shows transfers in a panel with one row for each. `useTransfers` merges the source's first list
 * with its events into a map by id, and returns the records sorted by start time. `Transfers`
 * remembers whether the panel is collapsed, drops finished records after a delay, and passes
 * clicks on Retry and Cancel to the source. The rows keep no state of their own, so such a click
 * changes a row only once the source reports a new record.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { StoreClient } from '../../shared/store/index.ts'
import type { UploadRecord } from '../../shared/store/transfers.ts'
import { Button, Icon, IconButton, tooltipProps, useT } from '../design/index.ts'
import {
  isDownload,
  isInFlight,
  missingImagesText,
  panelTitle,
  percentTransferred,
  speedAndTimeLeftText,
  statusText,
} from './texts.ts'
import './transfers.css'

/** How long the panel stays visible after all transfers have finished, in ms. */
const HIDE_AFTER_MS = 4000

/**
 * Names just the four calls used here, so that a small object can serve as the source instead of a
 * whole client.
 */
export type TransfersSource = Pick<
  StoreClient['multiplayer'],
  'uploads' | 'watchUploads' | 'retryUpload' | 'cancelUpload'
>

/**
 * Keeps the records by id, so that a new event about a transfer replaces its earlier record
 * instead of adding a second row.
 */
function useTransfers(source: TransfersSource) {
  const [entries, setEntries] = useState<ReadonlyMap<string, UploadRecord>>(new Map())
  useEffect(() => {
    // Subscribes before asking for the list. In the opposite order, a change between the answer
    // and the subscription would be missed.
    const stop = source.watchUploads((told) => {
      setEntries((old) => {
        // React skips the update if it gets the same map again, so the change is made in a copy.
        const next = new Map(old)
        if ('upload' in told) next.set(told.upload.id, told.upload)
        else next.delete(told.removed)
        return next
      })
    })
    // entries that arrived by events in the meantime are newer than this list
    const take = (list: readonly UploadRecord[]) =>
      setEntries((newer) => new Map([...list.map((one) => [one.id, one] as const), ...newer]))
    // If the list can't be loaded, the panel still works with the records that arrive by events.
    source.uploads().then(take, () => {})
    return stop
  }, [source])
  // Removes records from this component only, without telling the source, so a later event about
  // the same id brings its row back. The function's identity is stable because it is a dependency
  // of the effect that runs the timer.
  const forget = useCallback((ids: readonly string[]) => {
    setEntries((old) => new Map([...old].filter(([id]) => !ids.includes(id))))
  }, [])
  // The map's order depends on how list and events were merged, so rows are sorted by start time.
  // The memo keeps the same array until the entries change, which also keeps the hiding timer from
  // restarting on other renders.
  const uploads = useMemo(() => [...entries.values()].sort((a, b) => a.startedAt - b.startedAt), [entries])
  return { uploads, forget }
}

interface TransfersProps {
  source: TransfersSource
  placement?: 'home' | 'editor'
}

/**
 * Lists uploads to the cloud and downloads from it. The panel appears when a transfer starts, and disappears after all
 * have succeeded.
 */
export function Transfers({ source, placement = 'home' }: TransfersProps) {
  const { uploads, forget } = useTransfers(source)
  // Kept here rather than in the panel, which is unmounted when the list becomes empty, so the
  // next transfers open in the same state.
  const [isCollapsed, setCollapsed] = useState(false)
  useEffect(() => {
    // True for a record that must stay visible: one that is unfinished or failed, or one that is
    // done but has missing images or an error to report.
    const isToRead = ({ state, missingImages, error }: UploadRecord) =>
      state !== 'done' || missingImages || error
    if (uploads.length === 0 || uploads.some(isToRead)) return
    // All records go together. If one changes or a new one arrives during the delay, the cleanup
    // stops this timer, and the condition is checked again with the new records.
    const timer = setTimeout(() => forget(uploads.map(({ id }) => id)), HIDE_AFTER_MS)
    return () => clearTimeout(timer)
  }, [uploads, forget])
  if (uploads.length === 0) return null
  return (
    <TransfersPanel
      uploads={uploads}
      isCollapsed={isCollapsed}
      placement={placement}
      onToggle={() => setCollapsed(!isCollapsed)}
      onClose={() => forget(uploads.flatMap((one) => (isInFlight(one) ? [] : [one.id])))}
      onRetry={(id) => void source.retryUpload(id).catch(() => {})}
      onCancel={(id) => void source.cancelUpload(id).catch(() => {})}
    />
  )
}

/**
 * The last two callbacks take a transfer's id and are meant for the rows, the others act on the
 * whole panel.
 */
interface PanelProps {
  uploads: readonly UploadRecord[]
  isCollapsed: boolean
  placement: 'home' | 'editor'
  onToggle: () => void
  onClose: () => void
  onRetry: (id: string) => void
  onCancel: (id: string) => void
}

/**
 * `rows` collects the props not named here, `onRetry` and `onCancel`, and is spread onto each row.
 * The close button appears only when nothing is in flight, so closing can't hide a running
 * transfer.
 */
function TransfersPanel({ uploads, isCollapsed, placement, onToggle, onClose, ...rows }: PanelProps) {
  const t = useT()
  return (
    <section
      className="transfers"
      data-holds-focus=""
      data-placement={placement}
      aria-label={uploads.some(isDownload) ? t('Transfers') : t('Uploads')}
    >
      <header>
        <strong aria-live="polite">{panelTitle(uploads)}</strong>
        <IconButton
          className="transfers-toggle"
          icon="24.chevron.down"
          label={isCollapsed ? t('Expand') : t('Collapse')}
          data-collapsed={isCollapsed ? '' : undefined}
          onClick={onToggle}
        />
        {!uploads.some(isInFlight) && (
          <IconButton icon="24.close.small" label={t('Close')} onClick={onClose} />
        )}
      </header>
      {!isCollapsed && (
        <ul>
          {uploads.map((entry) => (
            <TransferRow key={entry.id} entry={entry} {...rows} />
          ))}
        </ul>
      )}
    </section>
  )
}

interface RowProps extends Pick<PanelProps, 'onRetry' | 'onCancel'> {
  entry: UploadRecord
}

/**
 * A failed transfer shows its error in place of the progress, while an error on any other record
 * appears below the status. Uploads can be cancelled until they are done, even after a failure.
 * Downloads have no such button.
 */
function TransferRow({ entry, onRetry, onCancel }: RowProps) {
  const t = useT()
  const { id, name, destination, state, error, retryable, bytesTotal, missingImages } = entry
  const down = isDownload(entry)
  // Null if the record has no speed, and the line is then left out.
  const speed = speedAndTimeLeftText(entry)
  return (
    <li className="transfers-row" aria-label={name} data-state={state}>
      <Icon name="24.file" />
      <div className="transfers-about">
        <span className="transfers-name" {...tooltipProps(name)}>
          {name}
        </span>
        {/* for downloads, this is the text "Downloading images", which is hidden when they are complete */}
        {destination && !(down && state === 'done') && (
          <span className="transfers-quiet" {...tooltipProps(destination)}>
            {destination}
          </span>
        )}
        {state === 'failed' ? (
          <span role="alert" className="transfers-error">
            {error || (down ? t('Couldn’t download this file’s images.') : t('Couldn’t upload this file.'))}
          </span>
        ) : (
          <>
            {state !== 'done' && <TransferProgressBar entry={entry} />}
            <span className="transfers-quiet transfers-status">
              <span>{statusText(entry)}</span>
              {state !== 'done' && bytesTotal > 0 && <span>{percentTransferred(entry)}%</span>}
            </span>
            {speed && <span className="transfers-quiet">{speed}</span>}
            {missingImages && (
              <span role="alert" className="transfers-error">
                {missingImagesText(missingImages)}
              </span>
            )}
            {error && (
              <span role="alert" className="transfers-error">
                {error}
              </span>
            )}
          </>
        )}
      </div>
      {state === 'done' && (
        <Icon name="24.check" label={down ? t('Downloaded') : t('Uploaded')} className="transfers-done" />
      )}
      {state === 'failed' && retryable && <Button onClick={() => onRetry(id)}>{t('Retry')}</Button>}
      {!down && state !== 'done' && (
        <IconButton
          icon="24.close.small"
          label={t('Cancel upload')}
          tooltip={t('Cancel')}
          onClick={() => onCancel(id)}
        />
      )}
    </li>
  )
}

function TransferProgressBar({ entry }: { entry: UploadRecord }) {
  const t = useT()
  const { state, bytesTotal, name } = entry
  // Without a known total, a percentage would be a misleading 0. The bar then omits
  // `aria-valuenow`, which tells screen readers that the progress is indeterminate, and sets
  // `data-waits` instead of a width.
  const isKnown = state !== 'queued' && bytesTotal > 0
  const percent = percentTransferred(entry)
  const label = isDownload(entry)
    ? t('Downloading images for {name}', { name })
    : t('Uploading {name}', { name })
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={isKnown ? percent : undefined}
      className="transfers-bar"
    >
      <span style={isKnown ? { width: `${percent}%` } : undefined} data-waits={isKnown ? undefined : ''} />
    </div>
  )
}
