/*
 * Shows an organisation's resources in two tabs: usage of its libraries, and a list of its
 * plugins. The plugin list joins two requests, one for private plugins and one for approvals, into
 * rows sorted by name, and loads them again when the plugin service reports a change in this
 * organisation. Just the chosen tab is mounted, so the plugins are neither loaded nor watched
 * before their tab is opened.
 */
import { useEffect, useState } from 'react'
import type { PluginApproval, PrivatePlugin } from '../../../shared/cloud/orgs/library-plugin-records.ts'
import { Badge, EmptyState, Icon, ScrollArea, Spinner, Tabs, useT } from '../../design/index.ts'
import { LoadErrorMessage } from '../EmptyLocation.tsx'
import { compareByName } from '../folders.ts'
import { ListBar } from '../ListBar.tsx'
import { useOrg } from './context.ts'
import { orgErrorMessage } from './errors.ts'
import { OrgLibraryAnalytics } from './OrgLibraryAnalytics.tsx'
import { useOrgData } from './use-org-data.ts'

/** Shows the libraries and plugins that an organisation offers to its members. */
export function LibrariesAndPlugins() {
  const t = useT()
  const { browser, orgId, ask } = useOrg()
  const [tab, setTab] = useState<'libraries' | 'plugins'>('libraries')
  return (
    <>
      <ListBar title={t('Resources')} />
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
          <OrgLibraryAnalytics
            analytics={browser.backend.org.analytics}
            orgId={orgId}
            onOpenLibrary={(key, name) => ask({ kind: 'library-analytics', key, name })}
          />
        ) : (
          <OrgPluginList />
        )}
      </ScrollArea>
    </>
  )
}

/**
 * One line of the plugin list. about is empty for a plugin that is known just from its approval,
 * as approvals supply no more than an id and a name here.
 */
interface Row {
  id: string
  name: string
  about: string
  isApproved: boolean
}

/**
 * Returns the organisation's private plugins together with the plugins that its admins have approved, sorted by name.
 */
function mergePluginLists(
  privatePlugins: readonly PrivatePlugin[],
  approvals: readonly PluginApproval[],
): Row[] {
  // Approvals go in first, so that the second loop can tell from rows.has(id) whether a private
  // plugin is approved. With approvals for A and B and private plugins B and C, the result is A
  // approved, B approved with its description, and C not approved. Private items of another kind
  // are skipped.
  const rows = new Map<string, Row>()
  for (const { pluginId: id, name } of approvals) rows.set(id, { id, name, about: '', isApproved: true })
  for (const { id, kind, name, description, publishedBy } of privatePlugins)
    if (kind === 'plugin')
      rows.set(id, {
        id,
        name,
        about: [publishedBy.name, description].filter(Boolean).join(' · '),
        isApproved: rows.has(id),
      })
  return [...rows.values()].sort(compareByName)
}

function OrgPluginList() {
  const t = useT()
  const { browser, orgId } = useOrg()
  const { plugins } = browser.backend.org
  const { data, error, reload } = useOrgData(
    browser.backend,
    `plugins:${orgId}`,
    async () => {
      // If the approvals can't be loaded, the private plugins are still listed, though without
      // badges for approval. If the private plugins can't be loaded, the whole request fails and
      // the error message appears.
      const [own, approved] = await Promise.all([
        plugins.listPrivate(orgId),
        plugins.approved(orgId, 'plugin').catch(() => []),
      ])
      return mergePluginLists(own, approved)
    },
    ({ type }) => type !== 'org.updated' && type !== 'orgs.changed',
  )
  // The watcher also hears about other organisations, so the id is compared before loading again.
  // Its return value serves as the effect's cleanup.
  useEffect(
    () => plugins.watch((event) => event.what === 'org' && event.orgId === orgId && reload()),
    [plugins, orgId, reload],
  )
  // The error is checked before the data, so it wins if both are present.
  if (error)
    return (
      <LoadErrorMessage title={t('Couldn’t load this page')} body={orgErrorMessage(error)} onRetry={reload} />
    )
  if (!data)
    return (
      <div className="org-libraries-waiting">
        <Spinner size={24} />
      </div>
    )
  if (data.length === 0)
    return (
      <EmptyState
        size="page"
        icon="24.plugin"
        title={t('No plugins yet')}
        body={t(
          'Plugins that people publish to this organization, and those that its admins approve, show up here.',
        )}
      />
    )
  return (
    <ul className="org-plugins" aria-label={t('Plugins')}>
      {data.map(({ id, name, about, isApproved }) => (
        <li key={id}>
          <Icon name="24.plugin" />
          <span>
            <strong>{name}</strong>
            {about && <small>{about}</small>}
          </span>
          {isApproved && <Badge>{t('Approved')}</Badge>}
        </li>
      ))}
    </ul>
  )
}
