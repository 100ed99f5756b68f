/*
 * Builds the AI settings page from one AiSettingsView held in state. The view comes from three
 * places: the first read, events from the client, and the responses to changes made here. Sections
 * that edit settings get the view together with either `change`, which sends a patch, or the state
 * setter, if they make their own calls. Without a client the page shows just a note.
 */
import { useEffect, useState } from 'react'
import type { AiSettingsView } from '../../../shared/ai/settings.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { Switch, useT } from '../../design/index.ts'
import { runOrShowError } from '../../load-and-run.ts'
import { SettingsRow } from '../SettingsRow.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { CreditSettings } from './CreditSettings.tsx'
import { getAiCalls } from './client.ts'
import { ImageModelSettings, LocalModels } from './ImageSettings.tsx'
import { TextModelSettings } from './TextModelSettings.tsx'

export function AiTab() {
  const t = useT()
  const [settings, setSettings] = useState<AiSettingsView | null>(null)
  useEffect(() => {
    const client = getAiCalls()
    // A failed first read is ignored, so `settings` stays null until an event brings a view. What
    // the subscription returns below serves as the effect's cleanup, so it has to be the function
    // that unsubscribes.
    client?.settings().then(setSettings, () => {})
    return client?.onSettings(setSettings)
  }, [])
  if (!getAiCalls()) return <p>{t('Agents run in the desktop app.')}</p>
  if (!settings) return null
  // Sends only the changed fields and then shows the settings that the call returns, not the patch
  // itself. If the call fails, the switches keep their earlier position.
  const change = (patch: Partial<AiSettingsView>) =>
    void runOrShowError(async () => setSettings(await getAiCalls()!.setSettings({ patch })))
  return (
    <>
      <SettingsSection title={t('AI')} name="ai">
        <SettingsRow
          label={t('AI features')}
          value={t('Chats and AI actions send nothing while off. Connected apps keep their access')}
        >
          <Switch
            label={t('AI features')}
            checked={settings.enabled}
            onChange={(enabled) => change({ enabled })}
          />
        </SettingsRow>
        <SettingsRow
          label={t('Search index')}
          value={t('Designs of your files can be found by name and looks. The index stays on this computer')}
        >
          <Switch
            label={t('Search index')}
            checked={settings.indexForSearch}
            onChange={(indexForSearch) => {
              change({ indexForSearch })
              // when the user turns this off, delete the search index, which would only become outdated
              if (!indexForSearch) void runOrShowError(() => getStoreClient().search.clear())
            }}
          />
        </SettingsRow>
      </SettingsSection>
      {/* this section looks for agents, which starts their programs and sends API keys to model servers */}
      {settings.enabled && <TextModelSettings settings={settings} change={change} />}
      <CreditSettings settings={settings} change={change} />
      <ImageModelSettings settings={settings} onChange={setSettings} />
      <LocalModels />
    </>
  )
}
