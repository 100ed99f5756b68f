import { useEffect, useState } from 'react'
import type { AiSettingsView } from '../../../shared/ai/settings.ts'
import { Switch, useT } from '../../design/index.ts'
import { SettingsRow } from '../SettingsRow.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { aiClient } from './client.ts'
import { ImageSettings, LocalModels } from './ImageSettings.tsx'

export function AiTab() {
  const t = useT()
  const [settings, setSettings] = useState<AiSettingsView | null>(null)
  useEffect(() => {
    aiClient()
      ?.settings()
      .then(setSettings, () => {})
  }, [])
  if (!aiClient()) return <p>{t('AI features run in the desktop app.')}</p>
  if (!settings) return null
  const turn = (enabled: boolean) => void aiClient()!.setSettings({ patch: { enabled } }).then(setSettings)
  return (
    <>
      <SettingsSection title={t('AI')} name="ai">
        <SettingsRow label={t('AI features')} value={t('Nothing is sent to anybody while they are off')}>
          <Switch label={t('AI features')} checked={settings.enabled} onChange={turn} />
        </SettingsRow>
      </SettingsSection>
      <ImageSettings settings={settings} onChange={setSettings} />
      <LocalModels />
    </>
  )
}
