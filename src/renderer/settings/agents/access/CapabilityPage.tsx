import { Banner, Select, Spinner, useT } from '../../../design/index.ts'
import { Field } from '../rows.tsx'
import { changeReach, useReach } from './box.ts'
import { type CAPABILITIES, POLICIES, policyIn } from './capabilities.ts'
import { Connection } from './Github.tsx'
import { AppsPermission, Folders, WebHosts } from './Grants.tsx'
import { Repositories } from './Repositories.tsx'

export function CapabilityPage({ capability }: { capability: (typeof CAPABILITIES)[number] }) {
  const t = useT()
  const { view, error } = useReach()
  if (!view) return error ? <p className="settings-failure">{error}</p> : <Spinner />
  const { id, label, about } = capability
  const isForced = view.forcedOff.includes(id)
  return (
    <>
      <p>{t(about)}</p>
      <Field label={t('Permission')}>
        <Select
          label={t('{name} access', { name: t(label) })}
          variant="outlined"
          width={180}
          value={policyIn(view, id)}
          disabled={isForced}
          options={POLICIES.map((policy) => ({ value: policy.id, label: t(policy.label) }))}
          onChange={(policy) => void changeReach((calls) => calls.set({ policies: { [id]: policy } }))}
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
      {id === 'web' && <WebHosts view={view} />}
      {id === 'github' && (
        <>
          <Connection view={view} />
          <Repositories view={view} />
        </>
      )}
      {id === 'files' && <Folders view={view} />}
      {id === 'apps' && <AppsPermission view={view} />}
    </>
  )
}
