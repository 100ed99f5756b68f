import { useState } from 'react'
import type { LibraryAssetFigures, LibraryTeam } from '../../shared/cloud/analytics-routes.ts'
import { ASSET_TYPES, type AssetType, RANGES, type Range } from '../../shared/library-usage/usage.ts'
import { downloadBytes, safeFileName } from '../boot/download.ts'
import { Button, Select, Tabs, useT } from '../design/index.ts'
import { runOrShowError, useLoadedData } from '../load-and-run.ts'
import type { FiguresStore } from './context.ts'
import { InsertionsGraph } from './InsertionsGraph.tsx'
import { DataDateNote, LoadingOrError, ShareBar } from './parts.tsx'
import { AssetUsageTable, ModeUsageTable } from './StatsTable.tsx'
import {
  formatShare,
  hasOwnRow,
  insertionsText,
  RANGE_LABEL,
  TYPE_LABEL,
  teamNameOf,
  topTeamsOf,
} from './usage-figures.ts'

/**
 * Returns the organisation's other libraries as menu options, so that the user can compare their usage with the usage
 * of this library. Empty if the libraries can't be loaded.
 */
async function loadOtherLibraryOptions(store: FiguresStore, orgId: string | null, excludedKey: string) {
  if (!store.orgLibraries || !orgId) return []
  const found = await store.orgLibraries.list(orgId).catch(() => [])
  return found.flatMap(({ key, name }) => (key === excludedKey ? [] : [{ value: key, label: name }]))
}

interface AnalyticsTabProps {
  store: FiguresStore
  library: string
  name: string
  orgId: string | null
  today: string
  onOpen: (asset: LibraryAssetFigures) => void
}

export function AnalyticsTab({
  store,
  library: libraryKey,
  name: libraryName,
  orgId,
  today,
  onOpen: onOpenAsset,
}: AnalyticsTabProps) {
  const t = useT()
  const { analytics } = store
  const [type, setType] = useState<AssetType>('component')
  const [range, setRange] = useState<Range>(30)
  const [comparedLibrary, setBeside] = useState('')
  const [part, setPart] = useState<'variables' | 'modes'>('variables')
  const [collection, setCollection] = useState('')
  const [saving, setSaving] = useState(false)
  const others =
    useLoadedData(() => loadOtherLibraryOptions(store, orgId, libraryKey), [orgId, libraryKey]).data ?? []
  const { data, error } = useLoadedData(
    async () => ({
      type,
      beside: comparedLibrary,
      ...(await analytics.actions(libraryKey, {
        type,
        range,
        ...(comparedLibrary && { compareWith: comparedLibrary }),
      })),
    }),
    [libraryKey, type, range, comparedLibrary],
  )

  const download = async () => {
    setSaving(true)
    await runOrShowError(async () => {
      const text = await analytics.csv(libraryKey, { type, range })
      const file = `${safeFileName(`${libraryName} ${t(TYPE_LABEL[type])}`)}.csv`
      downloadBytes(new TextEncoder().encode(text), file, 'text/csv')
    })
    setSaving(false)
  }

  return (
    <div className="figures-page">
      <div className="figures-controls">
        <Select
          label={t('Type')}
          value={type}
          options={ASSET_TYPES.map((value) => ({ value, label: t(TYPE_LABEL[value]) }))}
          onChange={(next) => {
            setType(next)
            setCollection('')
          }}
        />
        <Select
          label={t('Duration')}
          value={String(range)}
          options={RANGES.map((value) => ({ value: String(value), label: t(RANGE_LABEL[value]) }))}
          onChange={(next) => setRange(Number(next) as Range)}
        />
        <Select
          label={t('Compare with')}
          placeholder={t('Compare with')}
          value={comparedLibrary || null}
          disabled={others.length === 0}
          options={[{ value: '', label: t('No comparison') }, ...others]}
          onChange={setBeside}
        />
        {data && topTeamsOf(data.topTeams).length > 0 && (
          <Button icon="24.download" loading={saving} onClick={() => void download()}>
            {t('Download CSV')}
          </Button>
        )}
      </div>
      {!data ? (
        <LoadingOrError error={error} />
      ) : (
        <>
          <InsertionsGraph
            type={data.type}
            data={data}
            name={libraryName}
            beside={others.find(({ value }) => value === data.beside)?.label}
            today={today}
          />
          <TopTeams rows={data.topTeams} />
          {data.type === 'variable' && (
            <div className="figures-controls">
              <Tabs
                label={t('Variables and modes')}
                value={part}
                tabs={[
                  { value: 'variables', label: t('Variables') },
                  { value: 'modes', label: t('Modes') },
                ]}
                onChange={setPart}
              />
              <Select
                label={t('Collection')}
                value={collection}
                options={[{ value: '', label: t('All collections') }, ...collectionOptionsFrom(data.rows)]}
                onChange={setCollection}
              />
            </div>
          )}
          {data.type === 'variable' && part === 'modes' ? (
            <ModeUsageTable analytics={analytics} library={libraryKey} collection={collection} />
          ) : (
            <AssetUsageTable
              key={data.type}
              type={data.type}
              rows={data.rows.filter(
                (row) => hasOwnRow(row) && (!collection || (row.collectionKey ?? '') === collection),
              )}
              onOpen={onOpenAsset}
            />
          )}
          <DataDateNote throughDay={data.throughDay} />
        </>
      )}
    </div>
  )
}

function collectionOptionsFrom(rows: readonly LibraryAssetFigures[]) {
  const found = new Map<string, string>()
  for (const { collectionKey, collectionName } of rows)
    if (collectionKey && !found.has(collectionKey)) found.set(collectionKey, collectionName ?? '')
  return [...found].map(([value, label]) => ({ value, label }))
}

function TopTeams({ rows }: { rows: readonly LibraryTeam[] }) {
  const t = useT()
  const teams = topTeamsOf(rows)
  return (
    <section>
      <h3>{t('Top teams')}</h3>
      {teams.length === 0 ? (
        <p className="figures-nothing">{t('No insertions in this period')}</p>
      ) : (
        <ul className="figures-teams">
          {teams.map((team) => (
            <li key={team.teamId ?? ''}>
              <span>{teamNameOf(team)}</span>
              <ShareBar share={team.share} />
              <small>
                {insertionsText(team.insertions)} · {formatShare(team.share)}
              </small>
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}
