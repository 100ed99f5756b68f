/*
 * Shows the credit balance and edits two settings, the monthly amount and whether to stop at the
 * limit. The settings come from the parent and go back to it as patches, so nothing here stores
 * them. The balance is loaded separately, and until it arrives the loading or error state takes
 * its place, with a way to retry.
 */
import type { AiSettingsView } from '../../../shared/ai/settings.ts'
import { NumericInput, Switch, useT } from '../../design/index.ts'
import { useLoadedData } from '../../load-and-run.ts'
import { LoadingOrError } from '../LoadingOrError.tsx'
import { SettingsRow } from '../SettingsRow.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { BalanceMeter } from './BalanceMeter.tsx'
import { loadAiBalance } from './balance.ts'

interface CreditSettingsProps {
  settings: AiSettingsView
  /**
   * The number field calls this only with final values, so that those passed through while editing
   * aren't saved.
   */
  change: (patch: Partial<AiSettingsView>) => void
}

/** Shows how many AI credits were used this month, and sets the monthly limit. */
export function CreditSettings({ settings, change: updateSettings }: CreditSettingsProps) {
  const t = useT()
  const { monthlyCredits, stopAtLimit } = settings
  // A balance is loaded for a certain limit, so the limit goes into the call and also to the hook
  // as its last argument.
  const { data, error, load } = useLoadedData(() => loadAiBalance(monthlyCredits), [], monthlyCredits)
  return (
    <SettingsSection title={t('Credits')} name="ai-credits">
      {data ? <BalanceMeter {...data} /> : <LoadingOrError error={error} onRetry={load} />}
      <SettingsRow label={t('Monthly credits')} value={t('Counted on this computer, whoever answers')}>
        <NumericInput
          label={t('Monthly credits')}
          min={0}
          max={10_000_000}
          precision={0}
          value={monthlyCredits}
          scrub={false}
          className="ai-credits"
          onChange={(value, { final }) => final && updateSettings({ monthlyCredits: value })}
        />
      </SettingsRow>
      <SettingsRow label={t('Stop at the limit')} value={t('What costs credits waits for the next month')}>
        <Switch
          label={t('Stop at the limit')}
          checked={stopAtLimit}
          onChange={(on) => updateSettings({ stopAtLimit: on })}
        />
      </SettingsRow>
    </SettingsSection>
  )
}
