/*
 * Shows an organisation's library totals above a table of libraries that can be searched. Each
 * mount asks for a new overview, while the last one for the same user and organisation is shown
 * right away from a map that outlives the component. The search works on the loaded libraries and
 * sends no request.
 */
import { useEffect, useState } from 'react'
import type { OrgLibraryFigures } from '../../../shared/cloud/analytics-routes.ts'
import { intlLocale } from '../../../shared/i18n/index.ts'
import { type AnalyticsRepository, normalizeForSearch } from '../../../shared/store/index.ts'
import { EmptyState, SearchField, Spinner, useT } from '../../design/index.ts'
import { useOrg } from './context.ts'
import { orgErrorMessage } from './errors.ts'

/**
 * Narrowed to the one method used here, so a caller can pass any object that has it.
 */
export type LibraryFigures = Pick<AnalyticsRepository, 'orgOverview'>

/**
 * Pairs each total with its label, in the order shown. The labels are translated while rendering,
 * because this list is built once, when the module loads.
 */
const TOTALS: [keyof OrgLibraryFigures['totals'], string][] = [
  ['teams', 'Total teams'],
  ['teamsWithLibraries', 'Teams with libraries'],
  ['libraries', 'Total libraries'],
  ['components', 'Total components'],
  ['styles', 'Total styles'],
]

/** The last overview that was loaded, by user and organisation. It is shown until a new one has arrived. */
const lastOverviews = new Map<string, OrgLibraryFigures>()

interface OrgLibrariesProps {
  analytics: LibraryFigures
  orgId: string
  onOpenLibrary: (key: string, name: string) => void
}

export function OrgLibraryAnalytics({ analytics, orgId, onOpenLibrary }: OrgLibrariesProps) {
  const t = useT()
  // Includes the user, so that someone who signs in with another account doesn't see figures
  // loaded for the first.
  const place = `${useOrg().userId}:${orgId}`
  const [overview, setOverview] = useState(() => lastOverviews.get(place))
  const [error, setError] = useState<unknown>(null)
  const [text, setText] = useState('')
  useEffect(() => {
    let isWanted = true
    analytics.orgOverview(orgId).then(
      (answer) => {
        // An answer that arrives after unmount, or after a change of organisation, is neither
        // shown nor remembered.
        if (!isWanted) return
        lastOverviews.set(place, answer)
        setOverview(answer)
      },
      (reason) => isWanted && setError(reason),
    )
    return () => {
      isWanted = false
    }
  }, [analytics, orgId, place])

  // An error is shown when there is no overview at all. If a refresh fails, the earlier figures
  // stay on screen.
  if (!overview)
    return error === null ? (
      <div className="org-libraries-waiting">
        <Spinner size={24} />
      </div>
    ) : (
      <EmptyState
        icon="24.library"
        title={t('Couldn’t load library analytics')}
        body={orgErrorMessage(error)}
      />
    )
  const count = (value: number) => value.toLocaleString(intlLocale())
  const wanted = text.trim()
  // Used for matching, while `wanted` keeps the user's spelling for the message. Names go through
  // the same normalisation, so both sides compare alike.
  const needle = normalizeForSearch(wanted)
  // A library matches by its own name or its team's, and one without a team by its own name alone.
  // With no search text all libraries stay, so an empty table then means that none are published.
  const shown = overview.libraries.filter(
    ({ name, teamName }) =>
      normalizeForSearch(name).includes(needle) || normalizeForSearch(teamName ?? '').includes(needle),
  )
  return (
    <div className="org-libraries">
      <dl>
        {TOTALS.map(([key, label]) => (
          <div key={key}>
            <dt>{t(label)}</dt>
            <dd>{count(overview.totals[key])}</dd>
          </div>
        ))}
      </dl>
      <SearchField
        size="large"
        aria-label={t('Search')}
        placeholder={t('Search')}
        value={text}
        onChange={setText}
      />
      {shown.length === 0 ? (
        <p className="org-note">
          {wanted
            ? t('No libraries match “{text}”.', { text: wanted })
            : t('No libraries have been published in this organization yet.')}
        </p>
      ) : (
        <table>
          <thead>
            <tr>
              <th>{t('Library')}</th>
              <th>{t('# of components')}</th>
              <th>{t('# of styles')}</th>
              <th>{t('Inserts last week')}</th>
            </tr>
          </thead>
          <tbody>
            {shown.map(({ key, name, teamName, components, styles, insertsLastWeek }) => (
              <tr key={key}>
                <td>
                  <button type="button" onClick={() => onOpenLibrary(key, name)}>
                    <strong>{name}</strong>
                    {teamName && <small>{teamName}</small>}
                  </button>
                </td>
                <td>{count(components)}</td>
                <td>{count(styles)}</td>
                <td>{count(insertsLastWeek)}</td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </div>
  )
}
