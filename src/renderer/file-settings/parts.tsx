/*
 * Holds the building blocks that the tabs share: rows, sections, switches, storage bars and the
 * placeholder for missing service information. They keep no state and draw what they are given, so
 * loading and saving stay with the tabs.
 */
import { type ReactNode, useId } from 'react'
import { tp } from '../../shared/i18n/index.ts'
import type { StoragePart } from '../../shared/store/index.ts'
import { EmptyState, Spinner, Switch, useT } from '../design/index.ts'
import { formatBytes } from '../transfers/texts.ts'
import type { ServiceReport } from './use-file-details.ts'

/**
 * Renders a dt and a dd, so it belongs inside a dl, as in the tabs.
 */
export function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="file-row">
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  )
}

interface ToggleProps {
  label: string
  checked: boolean
  disabled?: boolean
  onChange: (on: boolean) => void
}

/**
 * The label is shown as text and also reaches the Switch with the other props.
 */
export const LabelledSwitch = (props: ToggleProps) => (
  <div className="file-toggle">
    <span>{props.label}</span>
    <Switch {...props} />
  </div>
)

export function Section({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  // Links the section to its heading. The id must be unique because a tab shows several sections
  // at once.
  const id = useId()
  return (
    <section className="file-section" aria-labelledby={id}>
      <h3 id={id}>{title}</h3>
      {hint && <p>{hint}</p>}
      {children}
    </section>
  )
}

/**
 * Shown in place of information from the service, while it is loading or if it is missing. Explains why it is missing.
 */
export function ServiceInfoPlaceholder({ remote, what }: { remote: ServiceReport; what?: 'people' }) {
  const t = useT()
  if (remote.state === 'loading') return <Spinner />
  // PeopleTab also renders this for a moment when the report is there but its sharing object isn't
  // set yet.
  if (remote.state === 'ok') return null
  // The two returns above leave just the state none, so remote.reason exists here. A new reason
  // needs its own entry with a title and a body.
  const texts = {
    'signed-out': [
      t('Log in to see this'),
      t('Sharing, cloud storage and the file’s history on the server show once you’re logged in.'),
    ],
    failed: [
      t('Couldn’t reach the server'),
      t('You may be offline. What this computer knows is shown; try again later.'),
    ],
    local: [
      t('Only on this computer'),
      what === 'people'
        ? t('Share the file to give people access.')
        : t('This file isn’t on the server yet, so nothing is stored there.'),
    ],
  }[remote.reason]
  return (
    <EmptyState
      icon={remote.reason === 'local' ? '24.lock.small' : '24.warning'}
      title={texts[0]!}
      body={texts[1]}
    />
  )
}

/**
 * Kinds without an entry are shown as Other.
 */
const STORAGE_LABEL: Record<string, string> = {
  document: 'Document',
  images: 'Images',
  media: 'Videos and sounds',
  versions: 'Versions',
  previews: 'Developer previews',
  thumbnail: 'Thumbnail',
  other: 'Other',
}

/**
 * The kind is widened to a plain string, so parts with kinds that StoragePart doesn't list are
 * accepted too.
 */
type Part = Pick<StoragePart, 'bytes' | 'count'> & { kind: string }

/** Shows how much storage each part of the file takes. */
export function StorageBreakdown({ parts, total }: { parts: readonly Part[]; total: number }) {
  const t = useT()
  const title = t('This file')
  // A part with 25 of 100 bytes gets 25% of the bar's width. Empty parts get no piece of the bar,
  // which also avoids dividing 0 by 0 for an empty file, but they still appear in the list.
  return (
    <div className="file-breakdown">
      <header>
        <b>{title}</b>
        <span>{formatBytes(total)}</span>
      </header>
      <div role="img" aria-label={`${title}: ${formatBytes(total)}`} className="file-bar">
        {parts.map(
          ({ kind, bytes }) =>
            bytes > 0 && <span key={kind} data-kind={kind} style={{ width: `${(bytes / total) * 100}%` }} />,
        )}
      </div>
      <ul>
        {parts.map(({ kind, bytes, count }) => (
          <li key={kind}>
            <i data-kind={kind} />
            <span>{t(STORAGE_LABEL[kind] ?? 'Other')}</span>
            <small>{count !== undefined && tp(count, '{n} item', '{n} items')}</small>
            <span>{formatBytes(bytes)}</span>
          </li>
        ))}
      </ul>
    </div>
  )
}

interface MeterProps {
  label: string
  used: number
  limit: number
  /**
   * Turns used and limit into text. Without it, the plain numbers are shown.
   */
  format?: (value: number) => string
}

export function QuotaMeter({ label, used, limit, format = String }: MeterProps) {
  const t = useT()
  // Kept between 0 and 1, so the bar can't outgrow its frame: 120 of 100 gives 1, while the text
  // still says 120. A limit of 0 or less counts as full. A share of 0.8 is shown as a warning, and
  // from 0.9 on as danger.
  const share = limit > 0 ? Math.min(1, Math.max(0, used / limit)) : 1
  return (
    <div className="file-breakdown">
      <header>
        <b>{label}</b>
        <span>{t('{used} of {limit}', { used: format(used), limit: format(limit) })}</span>
      </header>
      <div
        role="meter"
        aria-label={label}
        aria-valuemin={0}
        aria-valuemax={limit}
        aria-valuenow={used}
        className="file-bar"
      >
        <span
          data-level={share >= 0.9 ? 'danger' : share >= 0.75 ? 'warning' : 'normal'}
          style={{ width: `${share * 100}%` }}
        />
      </div>
    </div>
  )
}
