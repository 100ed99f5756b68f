/**
 * Dialogs for two kinds of network rules:
 * - the IP addresses from which members can open the organisation's content
 * - networks in which people can only log in to accounts of the organisation
 */
import { useState } from 'react'
import { NETWORK_TESTING_MIN_MS } from '../../../shared/cloud/governance.ts'
import { isIpInCidr, normalizeCidr } from '../../../shared/cloud/ip-addresses.ts'
import type {
  GovernanceOverview,
  NetworkRange,
  NetworkState,
} from '../../../shared/cloud/orgs/identity-records.ts'
import { mergeListChanges } from '../../../shared/form-changes.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { formatDateTime } from '../../../shared/i18n/times.ts'
import { Select, Switch, TextArea } from '../../design/index.ts'
import { useAdmin, useStorePart } from '../admin-state.ts'
import { AddForm, BusyIconButton, CopyRow, Field, FormDialog, InfoDialog } from '../dialogs.tsx'
import { NETWORK_STATE_LABEL } from '../labels.ts'
import { Table, type TableColumn } from '../Table.tsx'
import { SettingsRow } from './SettingsRow.tsx'

interface OverviewProps {
  overview: GovernanceOverview
  onClose: () => void
}

/**
 * Reduces the allowlist to the switch and plain CIDR strings, the form in which it's edited,
 * compared and saved.
 */
const allowlistOf = ({ ipAllowlist: { enabled, ranges } }: GovernanceOverview) => ({
  enabled,
  ranges: ranges.map(({ cidr }) => cidr),
})

/**
 * Edits the allowlist as free text. The text is parsed again on each render, and the parsed
 * entries drive the error messages, the note about the admin's own address and the save.
 */
export function IpAllowlistDialog({ overview, onClose }: OverviewProps) {
  const { orgId, run } = useAdmin()
  const governance = useStorePart('governance')
  const { callerIp } = overview
  // Keeps the list as it was when the dialog opened, even if `overview` changes later. `save`
  // needs this starting point to tell this admin's edits from those of others.
  const [opened] = useState(() => allowlistOf(overview))
  const [enabled, setEnabled] = useState(opened.enabled)
  const [text, setText] = useState(opened.ranges.join(', '))
  const entries = text
    .split(/[,\n]/)
    .map((entry) => entry.trim())
    .filter(Boolean)
  // Invalid entries are left out here and collected in `bad`, which blocks saving, so a list with
  // a typo is never saved without the mistyped entry.
  const ranges = entries.flatMap((entry) => normalizeCidr(entry) ?? [])
  const bad = entries.filter((entry) => !normalizeCidr(entry))
  // Looks at `entries` and not at `ranges`. If the only entry is invalid, just the message about
  // that entry appears, not also the one asking for an address.
  const missing = enabled && entries.length === 0
  // Only decides which note is shown. It doesn't block saving, since admins aren't held back by
  // the list.
  const inside = ranges.some((range) => isIpInCidr(callerIp, range))
  const save = () =>
    run(async () => {
      // apply the changes to the latest list, because other admins may have changed it since this dialog was opened
      const now = allowlistOf(await governance.overview(orgId))
      // The switch is sent as changed only if it differs from its state at opening. If this admin
      // left it on and another has since turned it off, it stays off. The ranges are merged in the
      // same way from the latest, the opened and the edited list.
      return governance.setIpAllowlist(orgId, {
        enabled: enabled === opened.enabled ? now.enabled : enabled,
        ranges: mergeListChanges(now.ranges, opened.ranges, ranges),
      })
    }, t('IP allowlist saved'))
  return (
    <FormDialog
      title={t('IP allowlist')}
      confirm={t('Save')}
      ok={bad.length === 0 && !missing}
      onConfirm={save}
      onClose={onClose}
    >
      <SettingsRow
        label={t('Turn on IP allowlist')}
        description={t(
          "Members can only reach the organization's content from these addresses. Guests and admins aren't affected. Every domain of the organization must be verified.",
        )}
        control={<Switch label={t('Turn on IP allowlist')} checked={enabled} onChange={setEnabled} />}
      />
      <Field title={t('IP addresses')}>
        <TextArea
          label={t('IP addresses')}
          placeholder="192.0.2.0/24, 198.51.100.7"
          value={text}
          onChange={setText}
        />
        <p className="admin-note">{t('IPv4 or IPv6 addresses and CIDR ranges, separated by commas.')}</p>
      </Field>
      {bad.map((entry) => (
        <p key={entry} role="alert" className="admin-error">
          {t("“{entry}” isn't an IP address or range.", { entry })}
        </p>
      ))}
      {missing && (
        <p role="alert" className="admin-error">
          {t('Add at least one IP address or range.')}
        </p>
      )}
      <CopyRow label={t('Your IP address')} value={callerIp} />
      {ranges.length > 0 && bad.length === 0 && (
        <p className="admin-note">
          {inside
            ? t('Your IP address is in the list.')
            : t(
                "Your IP address isn't in the list. You're an admin, so you can still reach the organization from here.",
              )}
        </p>
      )}
    </FormDialog>
  )
}

/**
 * Returns the options for the state of a network range. It can be enforced only after a test period, which ends at
 * `enforceableFrom`. Null means that the test hasn't been started.
 */
function rangeStateOptions(
  { state: current }: Pick<NetworkRange, 'state'>,
  enforceableFrom: number | null,
  now: number,
) {
  // Also the order in which the states appear in the menu.
  const states: readonly NetworkState[] = ['testing', 'enforced', 'disabled']
  return states.map((value) => {
    const option = { value, label: t(NETWORK_STATE_LABEL[value]) }
    // A range that is already enforced keeps the option enabled, so that its current state isn't
    // shown as unavailable.
    if (value !== 'enforced' || current === 'enforced') return option
    // This applies to a disabled range, for which `enforceableAt` returns null. It has to go
    // through testing before it can be enforced.
    if (enforceableFrom === null) return { ...option, disabled: true, hint: t('Set to Testing first') }
    // The option is available from the exact moment on: with `enforceableFrom` equal to `now`,
    // this check is false.
    if (enforceableFrom > now)
      return {
        ...option,
        disabled: true,
        hint: t('Can be enforced after {date}', { date: formatDateTime(enforceableFrom) }),
      }
    return option
  })
}

/**
 * Counts from `testingSince`, or from `createdAt` if no start of the test is stored. Any state
 * other than testing gives null, even if the range was tested before.
 */
const enforceableAt = ({ state, testingSince, createdAt }: NetworkRange): number | null =>
  state === 'testing' ? (testingSince ?? createdAt) + NETWORK_TESTING_MIN_MS : null

/**
 * Has no save button: adding, changing and removing a range each send their own request at once.
 * The rows come straight from `overview`, so a change shows up when the parent passes a new one.
 */
export function NetworkRangesDialog({ overview, onClose }: OverviewProps) {
  // `now` is a function that is called while rendering. An option whose waiting time ends while
  // the dialog is open therefore becomes available only with the next render.
  const { orgId, run, now } = useAdmin()
  const governance = useStorePart('governance')
  const columns: TableColumn<NetworkRange>[] = [
    { id: 'cidr', label: t('Range'), width: 'minmax(140px, 1.5fr)', render: ({ cidr }) => cidr },
    {
      id: 'blocked',
      label: t('Would block'),
      width: 'minmax(120px, 1fr)',
      // An enforced range shows a dash instead of the count, which tells how many people a range
      // would block if it were enforced.
      render: ({ wouldBlock7d, state }) => (
        <span className="admin-quiet">
          {state === 'enforced' ? '—' : tp(wouldBlock7d, '{n} person in 7 days', '{n} people in 7 days')}
        </span>
      ),
    },
    {
      id: 'state',
      label: t('State'),
      width: 140,
      // Choosing the state that is already set sends nothing. For other choices the select shows
      // the stored state, not the picked one, until `overview` brings the new state.
      render: (range) => (
        <Select
          label={t('State of {name}', { name: range.cidr })}
          variant="outlined"
          value={range.state}
          options={rangeStateOptions(range, enforceableAt(range), now())}
          menuWidth={300}
          onChange={(state) =>
            state !== range.state &&
            void run(() => governance.setNetworkRange(orgId, range.id, state), t('Range changed'))
          }
        />
      ),
    },
    {
      id: 'remove',
      label: '',
      width: 32,
      align: 'end',
      // Removes the range without asking first. The promise from `run` is returned to the button,
      // so it must not be dropped with `void`.
      render: ({ id, cidr }) => (
        <BusyIconButton
          icon="24.trash.outline"
          label={t('Remove {name}', { name: cidr })}
          onClick={() => run(() => governance.removeNetworkRange(orgId, id), t('Range removed'))}
        />
      ),
    },
  ]
  return (
    <InfoDialog title={t('Network access')} size="large" onClose={onClose}>
      <p className="admin-note">
        {t(
          'From an enforced range, people can only log in to accounts of your organization. Each range shows for a day whom it would block before it can be enforced.',
        )}
      </p>
      <AddForm
        label={t('IP range')}
        placeholder="203.0.113.0/24"
        add={t('Add range')}
        onAdd={(typed) => run(() => governance.addNetworkRange(orgId, typed), t('Range added'))}
      />
      <Table
        label={t('Network access')}
        rows={overview.networkRanges}
        columns={columns}
        rowKey={({ id }) => id}
        empty={t('No ranges yet')}
      />
    </InfoDialog>
  )
}
