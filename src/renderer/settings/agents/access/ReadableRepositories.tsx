/*
 * Lets the user pick the GitHub repositories that agents can read. Repositories of the connected
 * account appear as checkboxes, and granted ones that the account's list lacks appear below as
 * removable entries, so a granted repository isn't shown in both places. Ticking, removing and
 * adding by name all rewrite the same `repos` setting through `change`.
 */
import { useEffect } from 'react'
import type { AccessState } from '../../../../shared/agents/reach/access.ts'
import { isRepoName } from '../../../../shared/agents/reach/hosts.ts'
import { Checkbox, Spinner, showToast, useT } from '../../../design/index.ts'
import { useLoadedData } from '../../../load-and-run.ts'
import { RemovableEntry, Subsection } from '../rows.tsx'
import { AddEntryField } from './AddEntryField.tsx'
import { changeAccessSettings, getAccessCalls } from './access-settings.ts'

/**
 * GitHub ignores letter case in these names, so "Acme/Web" and "acme/web" are one repository.
 */
const isSameRepo = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/** Extracts "owner/name" from a typed name or a pasted GitHub URL. */
const parseRepoName = (text: string): string =>
  text
    .trim()
    .replace(/^https?:\/\/github\.com\//i, '')
    .replace(/(?:\.git|\/)$/, '')

export function ReadableRepositories({ view }: { view: AccessState }) {
  const t = useT()
  const { connected } = view.github
  const { repos } = view.settings.github
  // Without a connection this gives an empty list and makes no call; it loads again when
  // `connected` changes.
  const { data, error } = useLoadedData(
    async () => (connected ? ((await getAccessCalls()?.githubRepos()) ?? []) : []),
    [connected],
  )
  // Runs as an effect so that a failed load shows one toast, not one for each render.
  useEffect(() => {
    if (error) showToast({ kind: 'error', message: error })
  }, [error])
  // While there is no data, each granted repository falls through to the removable entries and can
  // still be removed.
  const own = data ?? []
  const change = (to: (repos: string[]) => string[]) =>
    void changeAccessSettings((calls, { settings }) => calls.set({ repos: to(settings.github.repos) }))
  // The stored spelling may differ from GitHub's. An exact comparison would then remove nothing
  // and leave the box ticked.
  const remove = (name: string) => change((list) => list.filter((each) => !isSameRepo(each, name)))
  return (
    <Subsection title={t('Repositories agents can read')}>
      {repos.length === 0 && <p>{t("No repositories yet: agents can't read any.")}</p>}
      {connected && !data && !error && <Spinner />}
      {own.map(({ fullName, private: isPrivate }) => (
        <Checkbox
          key={fullName}
          label={isPrivate ? `${fullName} · ${t('Private')}` : fullName}
          checked={repos.some((each) => isSameRepo(each, fullName))}
          onChange={(on) => (on ? change((list) => [...list, fullName]) : remove(fullName))}
        />
      ))}
      <ul className="agents-lines">
        {repos
          .filter((name) => !own.some(({ fullName }) => isSameRepo(fullName, name)))
          .map((name) => (
            <RemovableEntry
              key={name}
              text={name}
              onRemove={() => change((list) => list.filter((each) => each !== name))}
            />
          ))}
      </ul>
      <p>{t('Add a public repository by name:')}</p>
      <AddEntryField
        label={t('Repository')}
        placeholder="owner/name"
        read={(text) => {
          const name = parseRepoName(text)
          // Gives null for an invalid name and for one already granted in any letter case, which
          // keeps duplicates out.
          return isRepoName(name) && !repos.some((each) => isSameRepo(each, name)) ? name : null
        }}
        onAdd={(name) => change((list) => [...list, name])}
      />
    </Subsection>
  )
}
