/*
 * Turns the library state into entries and renders them as rows, search results and a grid of
 * cards. `useLibraryEntries` merges the available libraries with enabled ones that can't be found,
 * and marks the latter with null counts. That mark then steers the rest: such an entry can be
 * listed and switched off, but it has no preview and doesn't appear in the grid. Grouping and
 * approval order are worked out from the optional `org` data, so entries without it still fit in.
 * Whether a library counts as added is read from the shared `enabled` list, not from local state.
 */
import { type ReactNode, useState } from 'react'
import { t, tp } from '../../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../../shared/store/browse.ts'
import type { LibraryCounts, OrgLibrary } from '../../../../shared/store/index.ts'
import { compareNames } from '../../../../shared/text-rules.ts'
import { Button, EmptyState, Icon, Switch, tooltipProps, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { LibraryThumb } from '../../libraries/LibraryThumb.tsx'
import { setLibraryEnabledWithToast } from './library-actions.ts'

/** Number of libraries that a section shows before the user clicks "See more". */
const COLLAPSED_CARD_COUNT = 6

/**
 * Kinds with a count of zero become `false` and are filtered out. In English, 3 components, 0
 * styles and 1 variable give "3 components · 1 variable", and three zeros give an empty text.
 */
function assetCountsText({ components, styles, variables }: LibraryCounts): string {
  return [
    components > 0 && tp(components, '{n} component', '{n} components'),
    styles > 0 && tp(styles, '{n} style', '{n} styles'),
    variables > 0 && tp(variables, '{n} variable', '{n} variables'),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * `counts` is null for a library that is enabled but can't be found, and the components here test
 * it for exactly that. `org` is left out when the library has no organisation data.
 */
export interface LibraryEntry {
  fileKey: string
  name: string
  location: string
  counts: LibraryCounts | null
  org?: OrgLibrary
}

/** Moves libraries that an admin has approved to the front. */
const putApprovedFirst = <Entry extends Pick<LibraryEntry, 'org'>>(entries: readonly Entry[]): Entry[] =>
  [...entries].sort((a, b) => Number(!a.org?.approved) - Number(!b.org?.approved))

/**
 * Groups libraries into the sections of the dialog: one for each team that publishes libraries, then one for the
 * organisation's other libraries. Without an organisation, there is a single section.
 */
export function groupLibrariesByTeam<Entry extends Pick<LibraryEntry, 'org'>>(
  entries: readonly Entry[],
  orgName: string | null,
): { title: string; entries: Entry[] }[] {
  // Both conditions are needed: organisation data on a single entry is enough to group by team,
  // even while the organisation's name is unknown. The single section keeps the given order and
  // gets a new array.
  if (orgName === null && !entries.some(({ org }) => org))
    return [{ title: t('Libraries in this workspace'), entries: [...entries] }]
  const teams = new Map<string, Entry[]>()
  const everybodys: Entry[] = []
  for (const entry of entries) {
    // An entry without organisation data gets an empty `via` here, so it falls through to the last
    // section.
    const { teamName, via = [] } = entry.org ?? {}
    const isOwn = via.includes('team') || via.includes('file')
    // A team section needs both a link through the team or the file and a team name. With `via` of
    // `['team']` and the team "Design", the entry goes under "Design"; with `['org']` alone it
    // goes to the organisation's section, even if it has a team name.
    if (isOwn && teamName) teams.set(teamName, [...(teams.get(teamName) ?? []), entry])
    else everybodys.push(entry)
  }
  // Teams are sorted by name, and the organisation's section follows them regardless of its own
  // name.
  const sections = [
    ...[...teams].sort(([a], [b]) => compareNames(a, b)),
    [orgName ?? t('Organization'), everybodys] as const,
  ]
  // A team section has at least one entry by construction, so only the organisation's section can
  // be empty. It is dropped after teams but kept when it is the first one, so the result has at
  // least one section. Sorting is stable: within approved and unapproved libraries the earlier
  // order remains.
  return sections
    .map(([title, found]) => ({ title, entries: putApprovedFirst(found) }))
    .filter((section, i) => i === 0 || section.entries.length > 0)
}

/**
 * Returns a label that says who added an organisation's library to the file: an admin for all files, or an editor of
 * this file. Null if neither is known.
 */
export function addedByText({ org }: Pick<LibraryEntry, 'org'>): string | null {
  // The organisation is checked before the file, so a library that came both ways is credited to
  // the admin. Without an approval the first test fails, and a library with `['org', 'file']` is
  // credited to a file editor.
  if (org?.via.includes('org') && org.approved)
    return t('Added by {group} admin', { group: org.teamName ?? t('organization') })
  return org?.via.includes('file') ? t('Added by a file editor') : null
}

/**
 * An approval by the workspace has its own text. For other approvals the organisation's name is
 * used if the library state has it, and a general wording otherwise.
 */
function ApprovedBadge({ org }: Pick<LibraryEntry, 'org'>) {
  const t = useT()
  const { org: context } = useLibraries()
  if (!org?.approved) return null
  const text =
    org.approved === 'workspace'
      ? t('Approved by workspace admin')
      : context
        ? t('Approved by {org} admin', { org: context.orgName })
        : t('Approved by organization admin')
  // The icon has no text of its own, so the same sentence serves as the accessible name and as the
  // tooltip.
  return (
    <span className="library-approved" role="img" aria-label={text} {...tooltipProps(text)}>
      <Icon name="16.check" />
    </span>
  )
}

/**
 * Returns all libraries that the dialog lists: first the libraries that can be added to the file, then added libraries
 * that can't be found any more.
 */
export function useLibraryEntries(): { entries: LibraryEntry[]; enabled: readonly string[] } {
  const { available, enabled, names } = useLibraries()
  // Flattens the record to the fields that the lists need. The conditional spread leaves the `org`
  // key out instead of setting it to undefined.
  const known = available.map(({ fileKey, name, location, record, org }) => ({
    fileKey,
    name,
    location,
    counts: record.counts,
    ...(org && { org }),
  }))
  // Enabled keys with no match among the available libraries. Dropping them would leave the user
  // no switch to remove them from the file. The name comes from `names` if it is recorded there,
  // with a general label as the fallback.
  const lost = enabled
    .filter((library) => !known.some(({ fileKey }) => fileKey === library))
    .map((fileKey) => ({
      fileKey,
      name: names.get(fileKey) ?? t('Missing library'),
      location: '',
      counts: null,
    }))
  return { entries: [...known, ...lost], enabled }
}

interface LibraryRowProps {
  entry: LibraryEntry
  onOpen: (library: string) => void
  children?: ReactNode
}

export function LibraryRow({ entry, onOpen, children }: LibraryRowProps) {
  const t = useT()
  const { fileKey, name, location, counts, org } = entry
  const { enabled } = useLibraries()
  // The origin is shown for added libraries only; for others the text would claim that someone had
  // added them to this file.
  const origin = enabled.includes(fileKey) ? addedByText(entry) : null
  // An empty location or an empty counts text is left out together with its separator. Null counts
  // give the hint about missing libraries instead.
  const details = counts
    ? [location, assetCountsText(counts)].filter(Boolean).join(' · ')
    : t('Missing library · assets used here keep working')
  // For a missing library the thumbnail gets null and the preview button is disabled. `children`
  // stay outside that button, so a switch in the row still works and isn't nested in another
  // button.
  return (
    <li className="library-row" data-library={fileKey}>
      <span className="library-thumb">
        <LibraryThumb library={counts && fileKey} />
      </span>
      <button
        type="button"
        className="library-row-name"
        aria-label={t('Preview {name}', { name })}
        disabled={!counts}
        onClick={() => onOpen(fileKey)}
      >
        <strong>
          {name}
          <ApprovedBadge org={org} />
        </strong>
        <small>{details}</small>
        {origin && <small>{origin}</small>}
      </button>
      {children}
    </li>
  )
}

/** A switch that adds a library to the file or removes it. */
export function LibraryToggle({ entry: { fileKey, name } }: { entry: LibraryEntry }) {
  const t = useT()
  const ed = useEditor()
  const { enabled } = useLibraries()
  const [busy, setBusy] = useState(false)
  // The switch is disabled until the change has finished, so a second click can't start an
  // opposite change in between. Its position follows `enabled`, not the click.
  const toggle = async (on: boolean) => {
    setBusy(true)
    await setLibraryEnabledWithToast(ed, fileKey, on, name)
    setBusy(false)
  }
  return (
    <Switch
      label={t('Use {name} in this file', { name })}
      checked={enabled.includes(fileKey)}
      disabled={busy || isViewOnly(ed)}
      onChange={(on) => void toggle(on)}
    />
  )
}

export function SearchResults({ query, onOpen }: { query: string; onOpen: (library: string) => void }) {
  const t = useT()
  const { entries } = useLibraryEntries()
  // Both sides are normalised in the same way before comparing. Only names are searched, not
  // locations or assets, and libraries that can't be found are included.
  const hits = putApprovedFirst(
    entries.filter(({ name }) => normalizeForSearch(name).includes(normalizeForSearch(query))),
  )
  return (
    <section>
      <h3>
        {hits.length > 0 ? t('Results for “{query}”', { query }) : t('No results for “{query}”', { query })}
      </h3>
      <ul>
        {hits.map((entry) => (
          <LibraryRow key={entry.fileKey} entry={entry} onOpen={onOpen}>
            <LibraryToggle entry={entry} />
          </LibraryRow>
        ))}
      </ul>
    </section>
  )
}

/** Lists all available libraries, grouped by team. */
export function AvailableLibraries({ onOpen }: { onOpen: (library: string) => void }) {
  const t = useT()
  const { entries } = useLibraryEntries()
  const { org } = useLibraries()
  // Entries without counts are left out, because a card has no disabled form and would open a
  // preview of a library that can't be found. The second filter removes the empty first section
  // that the grouping may return, so that the empty state below can show.
  const sections = groupLibrariesByTeam(
    entries.filter(({ counts }) => counts),
    org?.orgName ?? null,
  ).filter((section) => section.entries.length > 0)
  if (sections.length === 0)
    return (
      <EmptyState
        icon="24.library"
        title={t('No libraries yet')}
        body={t('Libraries your teams publish show up here.')}
      />
    )
  return sections.map(({ title, entries }) => (
    <LibraryCards key={title} title={title} entries={entries} onOpen={onOpen} />
  ))
}

interface LibraryCardsProps {
  title: string
  entries: readonly LibraryEntry[]
  onOpen: (library: string) => void
}

function LibraryCards({ title, entries, onOpen }: LibraryCardsProps) {
  const t = useT()
  const { enabled } = useLibraries()
  // Each section expands separately, and there is no way to collapse it again. With 9 libraries it
  // shows 6 and the button; after a click `slice(0, undefined)` returns all 9 and the button
  // stays, disabled.
  const [all, setAll] = useState(false)
  return (
    <section>
      <h3>{title}</h3>
      <ul className="library-grid">
        {entries.slice(0, all ? undefined : COLLAPSED_CARD_COUNT).map(({ fileKey, name, counts, org }) => (
          <li key={fileKey}>
            <button
              type="button"
              className="library-tile"
              data-library={fileKey}
              onClick={() => onOpen(fileKey)}
            >
              <span className="library-thumb">
                <LibraryThumb library={fileKey} />
              </span>
              <strong>
                {name}
                <ApprovedBadge org={org} />
              </strong>
              <small>{counts && assetCountsText(counts)}</small>
              {enabled.includes(fileKey) && (
                <small className="library-added">
                  <Icon name="16.check" />
                  {t('Added to this file')}
                </small>
              )}
            </button>
          </li>
        ))}
      </ul>
      {entries.length > COLLAPSED_CARD_COUNT && (
        <Button variant="ghost" disabled={all} onClick={() => setAll(true)}>
          {t('See more')}
        </Button>
      )}
    </section>
  )
}
