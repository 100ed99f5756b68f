/*
 * Shows how far an app update has come: a button that calls `onRestart` once a version is ready,
 * and before that a spinner with a text.
 */
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { Button } from '../basic/Button.tsx'
import { Spinner } from '../basic/Spinner.tsx'

export type UpdateNotice =
  { kind: 'ready'; version: string } | { kind: 'checking' } | { kind: 'downloading'; percent: number }

export function AppUpdateStatus({ state, onRestart }: { state: UpdateNotice; onRestart: () => void }) {
  const t = useT()
  if (state.kind === 'ready') {
    const title = t('Version {version} is ready to install', { version: state.version })
    return (
      <Button variant="primary" title={title} onClick={onRestart}>
        {t(STRINGS.restartToUpdate)}
      </Button>
    )
  }
  // Only the two kinds without a button get here. The percentage is shown as given, without
  // rounding: 42 adds "42%" to the translated text.
  const text =
    state.kind === 'checking'
      ? t(STRINGS.checkingForUpdates)
      : `${t(STRINGS.downloadingUpdate)} ${state.percent}%`
  return (
    <span data-ds="TabBarUpdate" className="ds-strip-update" role="status">
      <Spinner size={16} />
      {text}
    </span>
  )
}
