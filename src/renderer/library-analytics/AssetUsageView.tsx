import type { LibraryAssetFigures } from '../../shared/cloud/analytics-routes.ts'
import { IconButton, useT } from '../design/index.ts'
import { useLoadedData } from '../load-and-run.ts'
import type { FiguresStore } from './context.ts'
import { InsertionsGraph } from './InsertionsGraph.tsx'
import { DataDateNote, LoadingOrError, ShareBar, Stat } from './parts.tsx'
import { AssetUsageTable } from './StatsTable.tsx'
import {
  filesText,
  formatCount,
  instancesText,
  TYPE_LABEL,
  teamNameOf,
  variantsFromCsv,
} from './usage-figures.ts'

interface UsageViewProps {
  analytics: FiguresStore['analytics']
  library: string
  asset: LibraryAssetFigures
  today: string
  onOpen: (asset: LibraryAssetFigures) => void
  onBack: () => void
}

/**
 * Shows how one component, style or variable is used: how often it was inserted and detached, and which teams use it.
 */
export function AssetUsageView({
  analytics,
  library: libraryKey,
  asset,
  today,
  onOpen: onOpenAsset,
  onBack,
}: UsageViewProps) {
  const t = useT()
  const { key, type } = asset
  const { data, error } = useLoadedData(() => analytics.usage(libraryKey, key), [libraryKey, key])
  const isSet = type === 'component' && !asset.componentSetKey
  const variants = useLoadedData(
    async () => (isSet ? variantsFromCsv(await analytics.csv(libraryKey, { type, range: 90 }), key) : []),
    [libraryKey, key],
  )
  const shown = data?.asset
  return (
    <div className="figures-page">
      <header className="figures-asset">
        <IconButton icon="24.arrow.left" label={t('Back')} autoFocus onClick={onBack} />
        <h3>{asset.componentSetName ? `${asset.componentSetName} / ${asset.name}` : asset.name}</h3>
        <small>{asset.collectionName ?? t(TYPE_LABEL[type])}</small>
      </header>
      {!data || !shown ? (
        <LoadingOrError error={error} />
      ) : (
        <>
          {shown.description && <p>{shown.description}</p>}
          <dl className="figures-stats">
            <Stat id="instances" label={t('Instances')} value={formatCount(shown.instances)} />
            <Stat id="inserts" label={t('Insertions in 90 days')} value={formatCount(shown.insertions)} />
            <Stat id="detaches" label={t('Detachments in 90 days')} value={formatCount(shown.detachments)} />
            <Stat id="teams" label={t('Teams')} value={formatCount(shown.teamsUsing)} />
            <Stat id="files" label={t('Files')} value={formatCount(shown.filesUsing)} />
          </dl>
          <InsertionsGraph type={type} data={data} name={asset.name} today={today} />
          <section>
            <h3>{t('Used by')}</h3>
            {data.teams.length === 0 ? (
              <p className="figures-nothing">{t('No file uses it at the moment')}</p>
            ) : (
              <ul className="figures-teams">
                {data.teams.map((team) => (
                  <li key={team.teamId ?? ''}>
                    <span>{teamNameOf(team)}</span>
                    <ShareBar share={team.instances / Math.max(1, shown.instances)} />
                    <small>
                      {instancesText(team.instances)} · {filesText(team.files)}
                    </small>
                  </li>
                ))}
              </ul>
            )}
          </section>
          {variants.data && variants.data.length > 0 && (
            <section>
              <h3>{t('Variants')}</h3>
              <AssetUsageTable type="component" rows={variants.data} onOpen={onOpenAsset} />
            </section>
          )}
          <DataDateNote throughDay={data.throughDay} />
        </>
      )}
    </div>
  )
}
