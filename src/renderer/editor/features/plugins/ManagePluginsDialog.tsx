import { useSyncExternalStore } from 'react'
import { Dialog, EmptyState, IconButton, useT } from '../../../design/index.ts'
import type { Plugins } from './plugins.ts'

/** The plugins that somebody makes on this computer; their folders stay when they leave the list. */
export function ManagePluginsDialog({ service, onClose }: { service: Plugins; onClose: () => void }) {
  const t = useT()
  const { development } = useSyncExternalStore(service.subscribe, service.get)
  return (
    <Dialog open title={t('Plugins in development')} onClose={onClose}>
      {development.length === 0 ? (
        <EmptyState title={t('No plugins yet')} />
      ) : (
        <ul className="plugin-list">
          {development.map(({ ref, disabled }) => (
            <li key={ref.id}>
              <div>
                <strong>{ref.name}</strong>
                <p data-failed={disabled ? '' : undefined}>
                  {disabled ? t(disabled) : ref.source.type === 'development' && ref.source.path}
                </p>
              </div>
              <IconButton
                icon="24.minus"
                label={t('Remove {name} from the list', { name: ref.name })}
                onClick={() => void service.removeDevelopment(ref.id)}
              />
            </li>
          ))}
        </ul>
      )}
    </Dialog>
  )
}
