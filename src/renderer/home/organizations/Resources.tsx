/*
 * Shows what an organisation shares with its people, as two tabs for libraries and private
 * plugins. Resources holds the open tab and gives the library list what it needs, while Plugins
 * loads its own data by organisation and draws one of four states: failed, waiting, empty or the
 * list. Both read the current organisation from the context, so they have to be rendered inside
 * it.
 */
import { useState } from 'react'
import type { PrivatePlugin } from '../../../shared/cloud/orgs/shelf-records.ts'
import { EmptyState, Icon, ScrollArea, Spinner, Tabs, useT } from '../../design/index.ts'
import { Bar } from '../Bar.tsx'
import { Failed } from '../Empty.tsx'
import { useOrg } from './context.ts'
import { orgErrorText } from './errors.ts'
import { useOrgData } from './live.ts'
import { OrgLibraries } from './OrgLibraries.tsx'

/** What an organisation puts at everybody's hand. */
export function Resources() {
  const t = useT()
  const { browser, orgId, ask } = useOrg()
  // Only the open tab is mounted, so the plugins are not requested before their tab is first
  // opened.
  const [tab, setTab] = useState<'libraries' | 'plugins'>('libraries')
  return (
    <>
      <Bar title={t('Resources')} />
      <div className="org-tabs">
        <Tabs
          label={t('Sections')}
          value={tab}
          onChange={setTab}
          tabs={[
            { value: 'libraries', label: t('Libraries') },
            { value: 'plugins', label: t('Plugins') },
          ]}
        />
      </div>
      <ScrollArea className="home-content org-resources">
        {tab === 'libraries' ? (
          <OrgLibraries
            analytics={browser.backend.org.analytics}
            orgId={orgId}
            onOpenLibrary={(key, name) => ask({ kind: 'library-analytics', key, name })}
          />
        ) : (
          <Plugins />
        )}
      </ScrollArea>
    </>
  )
}

function Plugins() {
  const t = useT()
  const { browser, orgId } = useOrg()
  const { plugins } = browser.backend.org
  const { data, error, reload } = useOrgData(
    browser.backend,
    `plugins:${orgId}`,
    () => plugins.listPrivate(orgId) as Promise<PrivatePlugin[]>,
    ({ type }) => type !== 'org.updated',
  )
  // Checked before data, so a failure is shown with a way to retry and not as endless waiting.
  if (error)
    return <Failed title={t('Couldn’t load this page')} body={orgErrorText(error)} onRetry={reload} />
  if (!data)
    return (
      <div className="org-libraries-waiting">
        <Spinner size={24} />
      </div>
    )
  // Comes after the check for missing data, so "No plugins yet" appears only once a list has
  // arrived and is really empty.
  if (data.length === 0)
    return (
      <EmptyState
        size="page"
        icon="24.plugin"
        title={t('No plugins yet')}
        body={t('Plugins that people publish to this organization show up here.')}
      />
    )
  // Blank parts are dropped before joining, so a plugin without a description shows just its
  // publisher, with no dot after the name.
  return (
    <ul className="org-plugins" aria-label={t('Plugins')}>
      {data.map(({ id, name, description, publishedBy }) => (
        <li key={id}>
          <Icon name="24.plugin" />
          <span>
            <strong>{name}</strong>
            <small>{[publishedBy.name, description].filter(Boolean).join(' · ')}</small>
          </span>
        </li>
      ))}
    </ul>
  )
}
