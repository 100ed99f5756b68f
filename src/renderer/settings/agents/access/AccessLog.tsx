/*
 * Lists the recorded accesses of agents outside the file and lets the user clear them. The entries
 * are loaded once through the desktop calls, and clearing empties both the stored log and the
 * loaded copy. A capability or tool that isn't in the lookup tables is shown by its raw name, so
 * such entries still appear.
 */
import { REACH_TOOL_BY_NAME } from '../../../../shared/agents/reach/tools.ts'
import { intlLocale } from '../../../../shared/i18n/index.ts'
import { Button, useT } from '../../../design/index.ts'
import { runOrShowError, useLoadedData } from '../../../load-and-run.ts'
import { LoadingOrError } from '../../LoadingOrError.tsx'
import { getAccessCalls } from './access-settings.ts'
import { CAPABILITIES, OUTCOME_LABELS, translateAccessTarget } from './capabilities.ts'

export function AccessLog() {
  const t = useT()
  const calls = getAccessCalls()
  // Without the desktop calls this gives an empty list, but the check below returns before it
  // could be shown as an empty log.
  const { data, error, setData, load } = useLoadedData(async () => (await calls?.log()) ?? [])
  if (!calls) return <p>{t('Access works in the desktop app.')}</p>
  if (!data) return <LoadingOrError error={error} onRetry={load} />
  if (data.length === 0)
    return <p>{t('Nothing yet. Each time an agent reaches outside the file, it is listed here.')}</p>
  const time = new Intl.DateTimeFormat(intlLocale(), { dateStyle: 'short', timeStyle: 'short' })
  const clear = async () => {
    // The list is emptied only after the call succeeded; on failure the entries stay. The empty
    // array then leads to the "Nothing yet" text.
    if (await runOrShowError(() => calls.clearLog())) setData([])
  }
  return (
    <>
      <ul className="agents-log">
        {data.map(({ at, capability, tool, outcome, target, agent, detail }) => (
          <li key={`${at} ${tool} ${target}`}>
            <b>
              {t(CAPABILITIES.find(({ id }) => id === capability)?.label ?? capability)} ·{' '}
              {t(REACH_TOOL_BY_NAME.get(tool)?.action ?? tool)}
            </b>
            <span>{t(OUTCOME_LABELS[outcome])}</span>
            <code className="agents-code">{translateAccessTarget(target)}</code>
            <small>{[time.format(at), agent, detail].filter(Boolean).join(' · ')}</small>
          </li>
        ))}
      </ul>
      <div className="settings-actions">
        <Button onClick={() => void clear()}>{t('Clear log')}</Button>
      </div>
    </>
  )
}
