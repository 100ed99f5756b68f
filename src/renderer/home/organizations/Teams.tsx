/*
 * Shows teams as rows of a virtual list, either as a full page with a search field and a button
 * for new teams, or as a block of search results. Both variants sort the teams by name and hand
 * them to the same list, whose rows open a team or offer to join it. The current organisation
 * comes from `useOrg`, so these components throw when rendered outside its context. Dialogs aren't
 * rendered here but requested through `ask`.
 */
import { type KeyboardEvent, useMemo, useState } from 'react'
import type { OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import { tp } from '../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../shared/store/index.ts'
import { Button, EmptyState, SearchField, useT, VirtualList } from '../../design/index.ts'
import { compareByName } from '../folders.ts'
import { ListBar } from '../ListBar.tsx'
import { useOrg } from './context.ts'
import { JoinTeamButton } from './Members.tsx'
import { TeamIcon } from './TeamIcon.tsx'

/**
 * Used for the rows of the virtual list and for the total height of the search results, so both
 * change together. Three found teams make a block of 3 × 64 = 192 pixels.
 */
const ROW_HEIGHT = 64
/** The page has a search field if there are more teams than this. */
const TEAMS_WITHOUT_SEARCH = 8

/** Lists all teams of an organisation that the user may see. */
export function TeamsPage({ teams }: { teams: readonly OrgTeam[] }) {
  const t = useT()
  const { ask, info } = useOrg()
  const [text, setText] = useState('')
  // An empty search, or one of spaces only, becomes an empty needle, which every name includes, so
  // the whole list is shown. `filter` returns a new array, so sorting it leaves the `teams` prop
  // untouched.
  const shown = useMemo(() => {
    const needle = normalizeForSearch(text.trim())
    return teams.filter(({ name }) => normalizeForSearch(name).includes(needle)).sort(compareByName)
  }, [teams, text])
  const create = () => ask({ kind: 'create-team' })
  // While `info` is still undefined the role is unknown, so the button stays hidden until the
  // details have arrived.
  const mayCreate = info !== undefined && info.role !== 'guest'
  return (
    <>
      <ListBar title={t('All teams')}>
        {teams.length > TEAMS_WITHOUT_SEARCH && (
          <SearchField
            size="large"
            className="org-team-search"
            aria-label={t('Search teams')}
            placeholder={t('Search teams')}
            value={text}
            onChange={setText}
          />
        )}
        {mayCreate && (
          <Button size="large" variant="primary" icon="24.plus.small" onClick={create}>
            {t('New team')}
          </Button>
        )}
      </ListBar>
      <div className="home-content">
        {shown.length === 0 ? (
          <EmptyState
            size="page"
            icon="24.people"
            title={text ? t('No results') : t('No teams yet')}
            body={text ? undefined : t('A team shares folders and files with its people.')}
            action={mayCreate && !text ? { label: t('New team'), onClick: create } : undefined}
          />
        ) : (
          <TeamList label={t('All teams')} teams={shown} />
        )}
      </div>
    </>
  )
}

/** The teams that match a search. They are shown above the matching folders and files. */
export function TeamSearchResults({ teams }: { teams: readonly OrgTeam[] }) {
  const t = useT()
  // Sorts a copy, because `sort` works in place and the array belongs to the caller.
  const shown = useMemo(() => [...teams].sort(compareByName), [teams])
  return (
    <div className="org-found-teams" style={{ height: shown.length * ROW_HEIGHT }}>
      <TeamList label={t('Teams')} teams={shown} />
    </div>
  )
}

function TeamList({ label, teams }: { label: string; teams: readonly OrgTeam[] }) {
  const { browser } = useOrg()
  return (
    <VirtualList
      role="list"
      label={label}
      count={teams.length}
      rowHeight={ROW_HEIGHT}
      rowId={(index) => teams[index]?.id ?? index}
      renderRow={(index) => {
        const team = teams[index]
        return (
          team && (
            <TeamRow team={team} onOpen={() => browser.goToLocation({ kind: 'team', teamId: team.id })} />
          )
        )
      }}
    />
  )
}

function TeamRow({ team, onOpen }: { team: OrgTeam; onOpen: () => void }) {
  // A request to join that hasn't been granted yet also sets `team.me`, so it must not count as
  // membership.
  const isMember = team.me !== null && !team.me.requested
  // guests can't join a team themselves; they have to be invited
  const mayJoin = useOrg().info?.role !== 'guest'
  const facts = [
    tp(team.memberCount, '1 member', '{n} members'),
    tp(team.projectCount, '1 folder', '{n} folders'),
  ].join(' · ')
  // Enter is kept from key handlers further up. The browser still turns it into a click on the
  // button, so the team opens.
  return (
    <div role="listitem" className="org-team">
      <button
        type="button"
        className="org-team-open"
        onClick={onOpen}
        onKeyDown={(event: KeyboardEvent) => event.key === 'Enter' && event.stopPropagation()}
      >
        <TeamIcon name={team.name} iconUrl={team.icon} size={24} />
        <span>
          <strong>{team.name}</strong>
          <small>{team.description ? `${facts} · ${team.description}` : facts}</small>
        </span>
      </button>
      {!isMember && mayJoin && <JoinTeamButton team={team} />}
    </div>
  )
}
