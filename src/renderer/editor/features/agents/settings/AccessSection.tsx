/*
 * Shows what agents may reach outside the file and what they reached before. The policies come
 * from the view of a shared hook and are changed through the same settings module, while the log
 * is read once on mount and kept in local state. Both need the calls from getAccessCalls; without
 * them a note takes the place of the whole section. Rows lead to detail pages by opening an item
 * that starts with 'access:'.
 */
import { useEffect, useState } from 'react'
import type { AccessLogEntry, AccessState, ReachPolicy } from '../../../../../shared/agents/reach/access.ts'
import { intlLocale } from '../../../../../shared/i18n/index.ts'
import { Badge, Button, Select, Spinner, useT } from '../../../../design/index.ts'
import { runOrShowError } from '../../../../load-and-run.ts'
import {
  changeAccessSettings,
  getAccessCalls,
  useAccessSettings,
} from '../../../../settings/agents/access/access-settings.ts'
import {
  CAPABILITIES,
  effectivePolicy,
  OUTCOME_LABELS,
  offeredCapabilities,
  POLICIES,
  translateAccessTarget,
} from '../../../../settings/agents/access/capabilities.ts'
import { useAgents } from '../agents-context.ts'
import { SettingsGroup, SettingsRow } from './rows.tsx'

/**
 * The rest of the log is only counted here; the row with that count opens the page of the log.
 */
const MAX_LOG_ROWS = 10

/** Settings for what agents may access outside of the file, with a log of past accesses. */
export function AccessSection() {
  // Both hooks run before the early return below, because React needs the same hooks in the same
  // order on each render. Without a view, the group shows the error if there is one and otherwise
  // a spinner.
  const t = useT()
  const { view, error } = useAccessSettings()
  if (!getAccessCalls()) return <p className="agent-note">{t('Access works in the desktop app.')}</p>
  return (
    <>
      <SettingsGroup
        title={t('What agents can reach')}
        note={t(
          'Ask each time shows a card in the chat before each use; Always allow lets agents use it without asking. Every use is in the access log.',
        )}
      >
        {error && <p className="agent-note">{error}</p>}
        {view
          ? offeredCapabilities(view).map((one) => <CapabilityRow key={one.id} view={view} {...one} />)
          : !error && <Spinner />}
      </SettingsGroup>
      <AccessLog />
    </>
  )
}

function CapabilityRow({
  view,
  id,
  label,
  icon,
  about,
}: { view: AccessState } & (typeof CAPABILITIES)[number]) {
  const t = useT()
  const agents = useAgents()
  // A capability in forcedOff keeps its row, but its select is disabled and the usual description
  // gives way to the note about the organization.
  const isForced = view.forcedOff.includes(id)
  const policy = effectivePolicy(view, id)
  return (
    <SettingsRow
      icon={icon}
      title={t(label)}
      about={isForced ? t('Turned off by your organization') : t(about)}
      dimmed={policy === 'off'}
      chevron={false}
      onOpen={() => agents.openSetting(`access:${id}`)}
    >
      <Select<ReachPolicy>
        variant="ghost"
        width="hug"
        value={policy}
        disabled={isForced}
        label={t('{name} access', { name: t(label) })}
        options={POLICIES.map((one) => ({ value: one.id, label: t(one.label) }))}
        onChange={(next) => void changeAccessSettings((calls) => calls.set({ policies: { [id]: next } }))}
      />
    </SettingsRow>
  )
}

function AccessLog() {
  const t = useT()
  const agents = useAgents()
  const [log, setLog] = useState<readonly AccessLogEntry[] | null>(null)
  // The empty dependency list makes this run once per mount, so entries written later don't appear
  // while the section stays open. A failed read becomes an empty list, which ends the spinner that
  // stands for null.
  useEffect(() => {
    // The cleanup sets this flag, so an answer that arrives after unmounting doesn't set state any
    // more.
    let isGone = false
    const show = (entries: readonly AccessLogEntry[]) => !isGone && setLog(entries)
    getAccessCalls()
      ?.log()
      .then(show, () => show([]))
    return () => {
      isGone = true
    }
  }, [])
  // The rows disappear only after the call has ended with a truthy result, not already at the
  // click.
  const clear = async () => {
    if (await runOrShowError(async () => getAccessCalls()?.clearLog())) setLog([])
  }
  const time = new Intl.DateTimeFormat(intlLocale(), { dateStyle: 'short', timeStyle: 'short' })
  // A log that is still loading counts as 0 entries, which gives -10 and hides the last row. With
  // 14 entries the list shows 10 rows and "4 more"; with exactly 10 the result is 0 and there is
  // no such row.
  const more = (log?.length ?? 0) - MAX_LOG_ROWS
  return (
    <SettingsGroup
      title={t('Access log')}
      action={
        log?.length ? (
          <Button variant="ghost" onClick={() => void clear()}>
            {t('Clear log')}
          </Button>
        ) : undefined
      }
    >
      {!log && <Spinner />}
      {log?.length === 0 && (
        <p className="agent-note">
          {t('Nothing yet. Each time an agent reaches outside the file, it is listed here.')}
        </p>
      )}
      {log?.slice(0, MAX_LOG_ROWS).map(({ at, capability, target, agent, tool, outcome }) => (
        <SettingsRow
          key={`${at} ${tool} ${target}`}
          icon={CAPABILITIES.find(({ id }) => id === capability)?.icon}
          chevron={false}
          title={translateAccessTarget(target)}
          about={[time.format(at), agent].filter(Boolean).join(' · ')}
          // the log's page shows the complete address, and the reason if the access failed
          onOpen={() => agents.openSetting('access:log')}
        >
          <Badge tone={outcome === 'ok' ? 'default' : 'danger'}>{t(OUTCOME_LABELS[outcome])}</Badge>
        </SettingsRow>
      ))}
      {more > 0 && (
        <SettingsRow title={t('{n} more', { n: more })} onOpen={() => agents.openSetting('access:log')} />
      )}
    </SettingsGroup>
  )
}
