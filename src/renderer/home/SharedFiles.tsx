/*
 * Loads the list of shared files through `useOrgData` and shows an error, a spinner, an empty
 * message or a table, checked in that order. The list is loaded again when the page becomes
 * visible and when a notification about an invitation arrives. The selection is local to this
 * component and holds one file at most, while opening a file goes through the browser.
 */
import { useEffect, useMemo, useState } from 'react'
import type { SharedFile } from '../../shared/cloud/records.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import { useLocale } from '../boot/locale.ts'
import {
  CollectionView,
  EmptyState,
  FileKindIcon,
  type ListColumn,
  ListHeader,
  ListRow,
  ScrollArea,
  Spinner,
  useNow,
  useT,
} from '../design/index.ts'
import { useFileBrowser } from './browser.ts'
import { LoadErrorMessage } from './EmptyLocation.tsx'
import { errorText } from './messages.ts'
import { useOrgData } from './organizations/use-org-data.ts'

/** Lists the files that other people have shared with the signed-in user. */
export function SharedFiles() {
  const t = useT()
  const locale = useLocale()
  const browser = useFileBrowser()
  const { shared, notifications } = browser.backend
  const { data, error, reload } = useOrgData(
    browser.backend,
    'shared',
    () => shared.list() as Promise<SharedFile[]>,
  )
  useEffect(() => {
    // there are no events for edits by others, so reload the list when the page becomes visible again
    const look = () => document.visibilityState === 'visible' && reload()
    // `visibilitychange` fires for hiding too, so the handler checks the state and reloads only
    // when the page is visible.
    document.addEventListener('visibilitychange', look)
    // Other kinds of notifications, and calls without an item, are ignored. The returned function
    // ends the subscription.
    const off = notifications.watch(({ item }) => item?.kind === 'invite' && reload())
    // Both listeners have to go when the effect runs again, or one event would cause several
    // reloads.
    return () => {
      document.removeEventListener('visibilitychange', look)
      off()
    }
  }, [notifications, reload])
  // Holds a file's key. If that file is gone after a reload, no row matches and nothing appears
  // selected.
  const [selected, setSelected] = useState<string | null>(null)
  const columns = useMemo<ListColumn[]>(
    () => [
      { id: 'name', label: t('Name') },
      { id: 'owner', label: t('Owner') },
      { id: 'access', label: t('Access'), width: 'minmax(0, 0.8fr)' },
      { id: 'date', label: t('Last modified'), width: 'minmax(120px, 0.8fr)' },
    ],
    // `t` is the same function in every language, so the columns also depend on `locale`
    [t, locale],
  )

  // Checked before the data, so an error takes the place of the list even if there are entries to
  // show.
  if (error) return <LoadErrorMessage body={errorText(error)} onRetry={reload} />
  if (!data)
    return (
      <div className="home-waiting">
        <Spinner size={24} />
      </div>
    )
  // An empty array means that loading has finished without results, unlike missing data, which
  // shows the spinner.
  if (data.length === 0)
    return (
      <EmptyState
        size="page"
        icon="24.file"
        title={t('Nothing shared with you yet')}
        body={t('Files that others invite you to show up here, and those you opened by a link.')}
      />
    )
  return (
    <ScrollArea className="home-shared">
      <CollectionView
        layout="list"
        label={t('Shared')}
        className="home-collection"
        data-layout="list"
        header={<ListHeader columns={columns} />}
        onNavigate={setSelected}
        onClearSelection={() => setSelected(null)}
      >
        {data.map(({ key, name, owner, role, editorType, updatedAt }) => (
          <ListRow
            key={key}
            id={key}
            aria-label={name}
            columns={columns}
            selected={key === selected}
            onSelect={() => setSelected(key)}
            onOpen={() => void browser.openSharedFileByKey(key, {})}
            cells={{
              name: (
                <>
                  <span className="home-row-picture">
                    <FileKindIcon kind={editorType} />
                  </span>
                  <span className="home-row-name">{name}</span>
                </>
              ),
              owner: owner.name || owner.email,
              access: role === 'viewer' ? t('can view') : t('can edit'),
              date: <EditedTime at={updatedAt} />,
            }}
          />
        ))}
      </CollectionView>
    </ScrollArea>
  )
}

/**
 * The later of the two times counts as now, so a file's time that is ahead of this device's clock
 * does not give a negative age. With `at` 1000 and a clock at 990, the age is 0 and not -10.
 */
const EditedTime = ({ at }: { at: number }) => timeAgo(at, Math.max(useNow(at), at))
