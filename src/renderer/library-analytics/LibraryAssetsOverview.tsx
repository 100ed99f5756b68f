/*
 * Loads one library's overview figures and turns them into a row of totals, lists of components
 * and styles, and a summary of variable collections. The totals come ready-made in the loaded
 * data, while the lists are built from its asset rows on each render. Components and styles are
 * buttons that hand their row to `onOpen`, so the parent can show the details. Variables appear
 * only as one line per collection, which can't be opened.
 */
import type { LibraryAssetFigures } from '../../shared/cloud/analytics-routes.ts'
import { EmptyState, Icon, useT } from '../design/index.ts'
import { useLoadedData } from '../load-and-run.ts'
import type { FiguresStore } from './context.ts'
import { DataDateNote, LoadingOrError, Stat } from './parts.tsx'
import {
  detachmentsText,
  formatCount,
  hasOwnRow,
  insertionsText,
  instancesText,
  variablesText,
} from './usage-figures.ts'

interface OverviewProps {
  analytics: FiguresStore['analytics']
  library: string
  onOpen: (asset: LibraryAssetFigures) => void
}

/** Lists what the library contains, and how often each component, style and variable collection is used. */
export function LibraryAssetsOverview({
  analytics,
  library: libraryKey,
  onOpen: onOpenAsset,
}: OverviewProps) {
  const t = useT()
  // The previous library's figures stay on screen while those of a new key load. If that load
  // fails, `useLoadedData` drops them, so the error is shown below instead of the wrong library's
  // numbers.
  const { data, error } = useLoadedData(() => analytics.overview(libraryKey), [libraryKey])
  if (!data) return <LoadingOrError error={error} />
  const { rows, counts, thisWeek } = data
  // Leaves out variants, because their component set already has a row. The filter creates a new
  // array, so the loaded data keeps its own order.
  const named = (type: string) =>
    rows.filter((row) => row.type === type && hasOwnRow(row)).toSorted((a, b) => a.name.localeCompare(b.name))
  const collections = countVariablesByCollection(rows)
  return (
    <div className="figures-page">
      <dl className="figures-stats">
        <Stat id="teams" label={t('Teams using the library')} value={formatCount(data.teamsUsing)} />
        <Stat id="components" label={t('Total components')} value={formatCount(counts.components)} />
        <Stat id="styles" label={t('Total styles')} value={formatCount(counts.styles)} />
        <Stat id="variables" label={t('Total variables')} value={formatCount(counts.variables)} />
        <Stat
          id="week"
          label={t('Activity this week')}
          value={`${insertionsText(thisWeek.insertions)} · ${detachmentsText(thisWeek.detachments)}`}
        />
      </dl>
      {rows.length === 0 ? (
        <EmptyState
          icon="24.library"
          title={t('Nothing published yet')}
          body={t('Components, styles and variables published from this file show up here.')}
        />
      ) : (
        <div className="figures-lists">
          <AssetList title={t('Components')} rows={named('component')} onOpen={onOpenAsset} />
          <div>
            <AssetList title={t('Styles')} rows={named('style')} onOpen={onOpenAsset} />
            {collections.length > 0 && (
              <section>
                <h3>{t('Variable collections')}</h3>
                <ul>
                  {collections.map(({ key, name, variables, instances }) => (
                    <li key={key} className="figures-item">
                      <Icon name="24.variable" />
                      <span>{name || t('Collection')}</span>
                      <small>
                        {variablesText(variables)} · {instancesText(instances)}
                      </small>
                    </li>
                  ))}
                </ul>
              </section>
            )}
          </div>
        </div>
      )}
      <DataDateNote throughDay={data.throughDay} />
    </div>
  )
}

/**
 * Adds up variables and their instances for each collection. Two variables of one collection with
 * 3 and 4 instances give one entry with `variables` 2 and `instances` 7. Collections come out in
 * the order in which their first variable appears in `rows`.
 */
function countVariablesByCollection(rows: readonly LibraryAssetFigures[]) {
  const found = new Map<string, { key: string; name: string; variables: number; instances: number }>()
  for (const { type, collectionKey, collectionName, instances } of rows) {
    if (type !== 'variable') continue
    // An empty key falls through to the name, and rows with neither share the group with the key
    // ''. That group has an empty name, so the list shows the translated word "Collection" for it.
    const key = collectionKey || collectionName || ''
    // The name is taken from the first row of the group. Later rows only add to the numbers.
    const group = found.get(key) ?? { key, name: collectionName ?? '', variables: 0, instances: 0 }
    // Storing a group again keeps its place in the map. The map holds the same object that is
    // changed below, so the sums need no second `set`.
    found.set(key, group)
    group.variables++
    group.instances += instances
  }
  return [...found.values()]
}

interface AssetListProps {
  title: string
  rows: readonly LibraryAssetFigures[]
  onOpen: (asset: LibraryAssetFigures) => void
}

function AssetList({ title, rows, onOpen }: AssetListProps) {
  // Without rows the heading is left out too, so a library without styles shows no empty section.
  if (rows.length === 0) return null
  return (
    <section>
      <h3>{title}</h3>
      <ul>
        {rows.map((row) => (
          <li key={row.key}>
            <button type="button" className="figures-item" onClick={() => onOpen(row)}>
              <Icon name={row.type === 'style' ? '24.styles' : '24.component'} />
              <span>{row.name}</span>
              <small>{instancesText(row.instances)}</small>
              <Icon name="16.chevron.right" />
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}
