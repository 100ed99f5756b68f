import { useEffect, useState } from 'react'
import type { LibraryAssetFigures } from '../../shared/cloud/analytics-routes.ts'
import { formatUtcDay } from '../../shared/library-usage/calendar.ts'
import { Dialog, Tabs, useT } from '../design/index.ts'
import { AnalyticsTab } from './AnalyticsTab.tsx'
import type { FiguresStore } from './context.ts'
import './library-analytics.css'
import { AssetUsageView } from './AssetUsageView.tsx'
import { LibraryAssetsOverview } from './LibraryAssetsOverview.tsx'

interface LibraryAnalyticsModalProps {
  store: FiguresStore
  /** Key of the library. */
  library: string
  name?: string | null
  orgId?: string | null
  onClose: () => void
  /** The current day in UTC. If it is missing, the device's clock is used. */
  today?: string
}

/** Shows how a library is used in an organisation, for the people who publish it. */
export function LibraryAnalyticsModal({
  store,
  library: libraryKey,
  onClose,
  ...props
}: LibraryAnalyticsModalProps) {
  const t = useT()
  const today = props.today ?? formatUtcDay(Date.now())
  const [tab, setTab] = useState<'overview' | 'analytics'>('overview')
  /**
   * The assets whose details the user has opened, in this order. The last one is shown. "Back" removes it and returns
   * to the one before.
   */
  const [path, setPath] = useState<readonly LibraryAssetFigures[]>([])
  const [found, setFound] = useState<{ name?: string; orgId?: string }>({})
  const name = props.name ?? found.name
  const orgId = props.orgId ?? found.orgId ?? null
  const lacks = !props.name || !props.orgId
  useEffect(() => {
    let isWanted = true
    if (lacks)
      store.libraries?.getRecord(libraryKey).then(
        (record) => isWanted && setFound(record?.org ?? {}),
        () => {},
      )
    return () => {
      isWanted = false
    }
  }, [libraryKey, lacks])

  const asset = path.at(-1)
  const open = (next: LibraryAssetFigures) => setPath([...path, next])
  return (
    <Dialog open title={t('Library analytics')} className="library-analytics" onClose={onClose}>
      <div className="figures-head">
        {name && <h2>{name}</h2>}
        {!asset && (
          <Tabs
            label={t('Library analytics')}
            value={tab}
            tabs={[
              { value: 'overview', label: t('Overview') },
              { value: 'analytics', label: t('Analytics') },
            ]}
            onChange={setTab}
          />
        )}
      </div>
      {asset ? (
        <AssetUsageView
          key={asset.key}
          analytics={store.analytics}
          library={libraryKey}
          asset={asset}
          today={today}
          onOpen={open}
          onBack={() => setPath(path.slice(0, -1))}
        />
      ) : tab === 'overview' ? (
        <LibraryAssetsOverview analytics={store.analytics} library={libraryKey} onOpen={open} />
      ) : (
        <AnalyticsTab
          store={store}
          library={libraryKey}
          name={name ?? t('Library')}
          orgId={orgId}
          today={today}
          onOpen={open}
        />
      )}
    </Dialog>
  )
}
