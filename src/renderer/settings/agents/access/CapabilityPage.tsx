/*
 * Shows the permission of one capability and, below it, the settings that belong to that
 * capability alone, such as hosts for web or folders for files. Everything is drawn from one
 * loaded settings view, which is also passed down to those parts. A change sends just this
 * capability's policy, keyed by its id.
 */
import { Banner, Select, Spinner, useT } from '../../../design/index.ts'
import { Field } from '../rows.tsx'
import { changeAccessSettings, useAccessSettings } from './access-settings.ts'
import { type CAPABILITIES, effectivePolicy, POLICIES } from './capabilities.ts'
import { GithubConnection } from './GithubConnection.tsx'
import { AllowedWebHosts, ReadableFolders, ScreenRecordingPermission } from './Grants.tsx'
import { ReadableRepositories } from './ReadableRepositories.tsx'

export function CapabilityPage({ capability }: { capability: (typeof CAPABILITIES)[number] }) {
  const t = useT()
  const { view, error } = useAccessSettings()
  // The error matters only while there is no view. Once settings have been loaded, the page stays.
  if (!view) return error ? <p className="settings-failure">{error}</p> : <Spinner />
  const { id, label, about } = capability
  // When the organization has turned the capability off, the selector is locked and a warning
  // explains why. The selector shows the effective policy, and the capability's own settings below
  // are still rendered.
  const isForced = view.forcedOff.includes(id)
  return (
    <>
      <p>{t(about)}</p>
      <Field label={t('Permission')}>
        <Select
          label={t('{name} access', { name: t(label) })}
          variant="outlined"
          width={180}
          value={effectivePolicy(view, id)}
          disabled={isForced}
          options={POLICIES.map((policy) => ({ value: policy.id, label: t(policy.label) }))}
          onChange={(policy) =>
            void changeAccessSettings((calls) => calls.set({ policies: { [id]: policy } }))
          }
        />
      </Field>
      {isForced && <Banner tone="warning">{t('Your organization turned this off for its members.')}</Banner>}
      <p className="agents-note">
        {id === 'apps'
          ? t(
              'You pick the window in the chat each time an agent asks. With Always allow it may see that one again in the same chat, and no other.',
            )
          : t(
              'Ask each time shows a card in the chat before each use; Always allow lets agents use it without asking. Every use is in the access log.',
            )}
      </p>
      {id === 'web' && <AllowedWebHosts view={view} />}
      {id === 'github' && (
        <>
          <GithubConnection view={view} />
          <ReadableRepositories view={view} />
        </>
      )}
      {id === 'files' && <ReadableFolders view={view} />}
      {id === 'apps' && <ScreenRecordingPermission view={view} />}
    </>
  )
}
