/*
 * Edits the list of GitHub repositories open to agents, drawing on two sources: the connected
 * account's repositories and the names saved in the settings. The account's repositories become
 * checkboxes, ticked if saved; saved names outside the account become lines with a remove action.
 * Each edit is a function from the old list to the new one, which `change` applies to the settings
 * that `changeReach` hands over.
 */
import { useEffect } from 'react'
import type { AccessState } from '../../../../shared/agents/reach/access.ts'
import { isRepoName } from '../../../../shared/agents/reach/hosts.ts'
import { Checkbox, Spinner, showToast, useT } from '../../../design/index.ts'
import { useRead } from '../../../reads.ts'
import { ListLine, Part } from '../rows.tsx'
import { AddLine } from './AddLine.tsx'
import { changeReach, reachCalls } from './box.ts'

/**
 * Names typed by hand and names reported by GitHub can differ in case, and GitHub treats them as
 * equal.
 */
const isSameRepo = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/** Extracts "owner/name" from a typed name or a pasted GitHub URL. */
const parseRepoName = (text: string): string =>
  text
    .trim()
    .replace(/^https?:\/\/github\.com\//i, '')
    .replace(/(?:\.git|\/)$/, '')

export function Repositories({ view }: { view: AccessState }) {
  const t = useT()
  const { connected } = view.github
  const { repos } = view.settings.github
  // A missing connection or missing calls both end as an empty list, not as an error.
  const { data, error } = useRead(
    async () => (connected ? ((await reachCalls()?.githubRepos()) ?? []) : []),
    [connected],
  )
  // Keeping the toast out of the render body stops later renders from repeating it for the same
  // error.
  useEffect(() => {
    if (error) showToast({ kind: 'error', message: error })
  }, [error])
  // Until data is there, saved repositories of the account are listed as plain lines too; they
  // turn into ticked checkboxes once it arrives.
  const own = data ?? []
  const change = (to: (repos: string[]) => string[]) =>
    void changeReach((calls, { settings }) => calls.set({ repos: to(settings.github.repos) }))
  // Unticking "Acme/Web" must also drop a saved "acme/web", because the checkbox counts as ticked
  // for either spelling.
  const remove = (name: string) => change((list) => list.filter((each) => !isSameRepo(each, name)))
  return (
    <Part title={t('Repositories agents can read')}>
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
            <ListLine
              key={name}
              text={name}
              onRemove={() => change((list) => list.filter((each) => each !== name))}
            />
          ))}
      </ul>
      <p>{t('Add a public repository by name:')}</p>
      <AddLine
        label={t('Repository')}
        placeholder="owner/name"
        read={(text) => {
          const name = parseRepoName(text)
          // The duplicate check covers all saved names, including those shown as checkboxes above.
          return isRepoName(name) && !repos.some((each) => isSameRepo(each, name)) ? name : null
        }}
        onAdd={(name) => change((list) => [...list, name])}
      />
    </Part>
  )
}
