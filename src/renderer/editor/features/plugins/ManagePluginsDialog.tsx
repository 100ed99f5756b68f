/*
 * Lists plugins from the service's state in two groups: those in development, and those published
 * to the file's organisation. Every change goes back through the service, and the lists are drawn
 * again when it notifies its subscribers. Publishing and removing from the organisation share one
 * busy id, which drives the buttons' loading states. Removal from the organisation first asks in a
 * second dialog, while removal from the development list happens at once.
 */
import { useState, useSyncExternalStore } from 'react'
import { Button, Dialog, EmptyState, IconButton, useT } from '../../../design/index.ts'
import type { PluginEntry, PluginReference } from '../../plugins/service.ts'
import type { Plugins } from './plugins.ts'

/**
 * Lists the plugins that the user develops on this device. Removing one from the list keeps its files. If the open file
 * belongs to an organisation, the plugins can also be published to it.
 */
export function ManagePluginsDialog({ service, onClose }: { service: Plugins; onClose: () => void }) {
  const t = useT()
  const { development, organization, orgName, published } = useSyncExternalStore(
    service.subscribe,
    service.get,
  )
  // Id of the plugin that is being published or removed from the organisation, empty while neither
  // happens. One id is enough because all Publish buttons are disabled until it is empty again;
  // only the button with the matching id shows the loading state.
  const [busy, setBusy] = useState('')
  // The published plugin whose removal awaits confirmation. Null keeps the confirmation dialog
  // closed.
  const [leaving, setLeaving] = useState<PluginReference | null>(null)
  // Callers pass a promise, so the work has already started when the id is set. This function only
  // tracks its duration and doesn't look at its result.
  const runWhileBusy = async (id: string, act: Promise<unknown>) => {
    setBusy(id)
    await act
    setBusy('')
  }
  // Yields false instead of a button if the organisation's name is null or the plugin has a reason
  // not to run; React renders nothing for false.
  const publish = ({ ref, disabled }: PluginEntry) =>
    orgName !== null &&
    disabled === null && (
      <Button
        disabled={busy !== ''}
        loading={busy === ref.id}
        onClick={() => void runWhileBusy(ref.id, service.publish(ref))}
      >
        {t('Publish')}
      </Button>
    )
  return (
    <Dialog open title={t('Plugins in development')} onClose={onClose}>
      {development.length === 0 ? (
        <EmptyState title={t('No plugins yet')} />
      ) : (
        <ul className="plugin-list">
          {development.map((entry) => {
            const { ref, disabled } = entry
            return (
              <li key={ref.id}>
                <div>
                  <strong>{ref.name}</strong>
                  <p data-failed={disabled ? '' : undefined}>
                    {disabled ? t(disabled) : ref.source.type === 'development' && ref.source.path}
                  </p>
                </div>
                {publish(entry)}
                <IconButton
                  icon="24.minus"
                  label={t('Remove {name} from the list', { name: ref.name })}
                  onClick={() => void service.removeDevelopmentPlugin(ref.id)}
                />
              </li>
            )
          })}
        </ul>
      )}
      {organization.length > 0 && (
        <>
          <h3 className="plugin-list-title">{t('Published to {org}', { org: orgName ?? '' })}</h3>
          <ul className="plugin-list">
            {organization.map(({ ref }) => {
              // A plugin without a record in `published` gets version 0 and no removal button,
              // since `canManage` is then undefined. Missing parts drop out of the line below:
              // version 3 without a publisher gives "Version 3", without a trailing dot.
              const { version = 0, publishedBy, canManage } = published.get(ref.id) ?? {}
              return (
                <li key={ref.id}>
                  <div>
                    <strong>{ref.name}</strong>
                    <p>{[t('Version {n}', { n: version }), publishedBy?.name].filter(Boolean).join(' · ')}</p>
                  </div>
                  {canManage && (
                    <IconButton
                      icon="24.trash"
                      label={t('Remove {name} from {org}', { name: ref.name, org: orgName ?? '' })}
                      onClick={() => setLeaving(ref)}
                    />
                  )}
                </li>
              )
            })}
          </ul>
        </>
      )}
      {leaving && (
        <Dialog
          open
          size="small"
          title={t('Remove {name}?', { name: leaving.name })}
          onClose={() => setLeaving(null)}
          footer={
            <>
              <Button onClick={() => setLeaving(null)}>{t('Cancel')}</Button>
              <Button
                variant="destructive"
                loading={busy === leaving.id}
                onClick={() =>
                  void runWhileBusy(leaving.id, service.unpublish(leaving)).then(() => setLeaving(null))
                }
              >
                {t('Remove')}
              </Button>
            </>
          }
        >
          <p>{t('Nobody at {org} can run it any more.', { org: orgName ?? '' })}</p>
        </Dialog>
      )}
    </Dialog>
  )
}
