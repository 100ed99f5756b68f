/*
 * Shows one of five tabs about a file inside a dialog. useFileDetails loads the data once for the
 * whole dialog, and the tabs read from the same known object, so switching tabs doesn't start from
 * nothing. Just the selected tab is mounted. The people and settings tabs get reload, which makes
 * the hook read everything again after something may have changed.
 */
import { useState } from 'react'
import type { ListedFile } from '../../shared/store/index.ts'
import { Dialog, Tabs, useT } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { ActivityTab } from './ActivityTab.tsx'
import './file-settings.css'
import { OverviewTab } from './OverviewTab.tsx'
import { PeopleTab } from './PeopleTab.tsx'
import { SettingsTab } from './SettingsTab.tsx'
import { StorageTab } from './StorageTab.tsx'
import { useFileDetails } from './use-file-details.ts'

/**
 * The values also form the element ids of the panel, and as const turns them into the literal
 * types that the tab state uses.
 */
const TABS = [
  { value: 'overview', label: 'Overview' },
  { value: 'storage', label: 'Storage' },
  { value: 'people', label: 'People' },
  { value: 'activity', label: 'Activity' },
  { value: 'settings', label: 'Settings' },
] as const

interface FileSettingsDialogProps {
  backend: FilesBackend
  file: ListedFile
  onClose: () => void
}

/** The dialog with everything about a file: its location, size, people, activity and settings. */
export function FileSettingsDialog({ backend, file, onClose }: FileSettingsDialogProps) {
  const t = useT()
  // A value added to TABS also needs its own branch in the panel below, or that tab stays empty.
  const [tab, setTab] = useState<(typeof TABS)[number]['value']>('overview')
  // PeopleTab has reload among its effect's dependencies, so it must keep its identity between
  // renders. Otherwise each render would close the sharing object and reload again.
  const { known, reload } = useFileDetails(backend, file)
  const source = backend.fileSettings
  return (
    <Dialog open size="large" draggable header="small" title={t('File settings')} onClose={onClose}>
      <div className="file-settings">
        <Tabs
          label={t('File settings')}
          idBase="file-settings"
          value={tab}
          tabs={TABS.map(({ value, label }) => ({ value, label: t(label) }))}
          onChange={setTab}
        />
        <div role="tabpanel" id={`file-settings-panel-${tab}`} aria-labelledby={`file-settings-tab-${tab}`}>
          {tab === 'overview' && <OverviewTab known={known} source={source} />}
          {tab === 'storage' && <StorageTab known={known} />}
          {tab === 'people' && (
            <PeopleTab fileKey={file.fileKey} remote={known.remote} backend={backend} onLeave={reload} />
          )}
          {tab === 'activity' && <ActivityTab known={known} source={source} />}
          {tab === 'settings' && <SettingsTab known={known} backend={backend} onChanged={reload} />}
        </div>
      </div>
    </Dialog>
  )
}
