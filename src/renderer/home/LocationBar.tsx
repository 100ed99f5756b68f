/*
 * Turns a location and the browser's sort and filter state into the contents of the bar above the
 * file list. Each selectable menu entry has an id made of a group and a value, and the selection
 * handler splits that id again to decide which setting to change, so both sides must use the same
 * group names. Buttons that create, import or delete go through `runCommand`. Adapting to the
 * available width is left to `ListBar`.
 */
import type { BrowseSort } from '../../shared/store/index.ts'
import { Breadcrumb, Button, FolderGlyph, type MenuEntry, useT } from '../design/index.ts'
import { useFileBrowser, useFileBrowserState } from './browser.ts'
import { runCommand } from './commands.ts'
import type { FolderIndex } from './folders.ts'
import type { HomeFilter } from './items.ts'
import { CollapsingBarButton, ListBar, NewFileButtons, SortAndLayoutControls } from './ListBar.tsx'
import { type HomeLocation, locationTitle, offeredSorts, type SortKey, sortViewOf } from './locations.ts'

/** The sort orders and their names in the menu. */
export const SORT_NAMES: Record<SortKey, string> = {
  alphabetical: 'Name',
  'last-modified': 'Last modified',
  'last-viewed': 'Last viewed',
  'date-created': 'Date created',
  'date-trashed': 'Date deleted',
}
/**
 * These are English source texts that go through `t` during rendering. The `Record` type makes a
 * missing filter a compile error.
 */
const FILTER_NAMES: Record<HomeFilter, string> = {
  all: 'Everything',
  folders: 'Folders',
  design: 'Design files',
  social: 'Social files',
}

interface PlaceBarProps {
  location: HomeLocation
  index: FolderIndex
  sort: BrowseSort
  layout: 'grid' | 'list'
  /** The kinds of items that the location contains. The menu offers them as filters. */
  filters: readonly HomeFilter[]
  /**
   * Hides the sort and layout controls and the button that empties the trash. The buttons for new
   * folders and files stay, so an empty folder can still be filled.
   */
  isEmpty: boolean
}

/** The bar above the file list: the location's name or path, the sort menu, and buttons to create files and folders. */
export function LocationBar({ location, index, sort, layout, filters, isEmpty }: PlaceBarProps) {
  const t = useT()
  const browser = useFileBrowser()
  const filter = useFileBrowserState(({ state }) => state.filter)
  // If there is no view, the menu lists no sort keys but still offers the two orders.
  const view = sortViewOf(location)
  // The lists are empty because these commands apply to the location and not to particular items.
  const act = (id: string) => void runCommand(browser, id, { files: [], folders: [] })

  const path = location.kind === 'folder' ? index.path(location.folderId) : []
  // The first label belongs to the order 'default' and the second to 'reversed'. For names, the
  // default is A to Z; for dates, it is newest first.
  const [newest, oldest] =
    sort.key === 'alphabetical' ? ['A to Z', 'Z to A'] : ['Newest first', 'Oldest first']
  // The filters appear if there are more than two, or if one is active. With only `all` and
  // `design` on offer they are normally hidden, but while `design` is active they stay visible so
  // that it can be switched off.
  const entries: MenuEntry[] = [
    { header: t('Sort by') },
    ...(view ? offeredSorts(view) : []).map((key) => ({
      id: `sort:${key}`,
      label: t(SORT_NAMES[key]),
      checked: key === sort.key,
      radio: true,
    })),
    '-',
    { id: 'order:default', label: t(newest!), checked: sort.order === 'default', radio: true },
    { id: 'order:reversed', label: t(oldest!), checked: sort.order === 'reversed', radio: true },
    ...(filters.length > 2 || filter !== 'all'
      ? [
          '-' as const,
          { header: t('Show') },
          ...filters.map((each) => ({
            id: `show:${each}`,
            label: t(FILTER_NAMES[each]),
            checked: each === filter,
            radio: true,
          })),
        ]
      : []),
  ]
  // With the filter `design` and sorting by name, this gives "Design files · Name" in English.
  const shown =
    filter === 'all' ? t(SORT_NAMES[sort.key]) : `${t(FILTER_NAMES[filter])} · ${t(SORT_NAMES[sort.key])}`
  const choose = (id: string) => {
    // `sort:last-viewed` splits into 'sort' and 'last-viewed'. The values must not contain a
    // colon, because anything after a second one would be lost.
    const [what, value] = id.split(':') as [string, string]
    // Choosing another key also resets the order to its default, while choosing an order keeps the
    // key.
    if (what === 'sort') void browser.setSort({ key: value as SortKey, order: 'default' })
    else if (what === 'order') void browser.setSort({ key: sort.key, order: value as BrowseSort['order'] })
    else browser.set({ filter: value as HomeFilter })
  }

  // `ListBar` wraps a string in a heading itself and allows more width for any other title, so the
  // path brings its own heading role. The root has an empty id, which is falsy and therefore leads
  // to the list of all folders.
  const title =
    path.length > 0 ? (
      <div role="heading" aria-level={1} className="home-title">
        <Breadcrumb
          items={[
            { id: '', label: t('All folders') },
            ...path.map(({ id, name, color }) => ({
              id,
              label: name,
              icon: <FolderGlyph color={color} />,
            })),
          ]}
          onNavigate={(id) =>
            browser.goToLocation(id ? { kind: 'folder', folderId: id } : { kind: 'folders' })
          }
        />
      </div>
    ) : (
      locationTitle(location, index.all as never)
    )
  return (
    <ListBar title={title}>
      {!isEmpty && (
        <SortAndLayoutControls shown={shown} entries={entries} onSelect={choose} layout={layout} />
      )}
      {location.kind === 'trash' && !isEmpty && (
        <Button size="large" onClick={() => act('empty-trash')}>
          {t('Empty trash…')}
        </Button>
      )}
      {(location.kind === 'folders' || location.kind === 'folder') && (
        <CollapsingBarButton icon="24.folder" label={t('New folder')} onClick={() => act('new-folder')} />
      )}
      {(location.kind === 'folder' || location.kind === 'drafts' || location.kind === 'recents') && (
        <NewFileButtons
          onImport={() => act('import')}
          onNew={() => act('new-file')}
          onNewSocial={() => act('new-social-file')}
        />
      )}
    </ListBar>
  )
}
