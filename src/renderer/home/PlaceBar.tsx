/*
 * Renders the heading of a location together with its sort menu, layout switch and action buttons.
 * The bar measures its own width and records the result as attributes on its element, outside
 * React's state, so resizing does not render it again. Menu choices travel as ids such as
 * `order:reversed`, which one handler takes apart and passes to the browser as a sort or filter
 * change. The other actions are commands started by `run`.
 */
import { useLayoutEffect, useRef } from 'react'
import type { BrowseSort } from '../../shared/store/index.ts'
import {
  Breadcrumb,
  Button,
  FolderGlyph,
  Icon,
  type IconName,
  MenuButton,
  type MenuEntry,
  SegmentedControl,
  useT,
} from '../design/index.ts'
import { useBrowser, useBrowserState } from './browser.ts'
import { run } from './commands.ts'
import type { FolderIndex } from './folders.ts'
import type { HomeFilter } from './items.ts'
import { type HomeLocation, locationTitle, offeredSorts, type SortKey, viewOf } from './places.ts'

/**
 * Keyed by the sort keys that `offeredSorts` returns and `sort.key` holds. The texts are
 * translated only when the menu and its label are built.
 */
const SORTS: Record<SortKey, string> = {
  alphabetical: 'Name',
  'last-modified': 'Last modified',
  'last-viewed': 'Last viewed',
  'date-created': 'Date created',
  'date-trashed': 'Date deleted',
}
/**
 * Used both for the menu entries and for the button's label, so a filter has the same name in
 * both.
 */
const FILTERS: Record<HomeFilter, string> = {
  all: 'Everything',
  folders: 'Folders',
  design: 'Design files',
  social: 'Social files',
}

/** With less room than this, in px, the buttons beside the name lose their words. */
const NARROW = 700
/** With less than this the blue one does, too. */
const TIGHT = 480

interface PlaceBarProps {
  location: HomeLocation
  index: FolderIndex
  sort: BrowseSort
  layout: 'grid' | 'list'
  /** Kinds of items there are to choose from. */
  filters: readonly HomeFilter[]
  /**
   * When true, there is nothing to sort or delete, so those controls disappear. The buttons that
   * create or import something do not depend on it.
   */
  isEmpty: boolean
}

/** The place's name, how it is shown, and what can be made here. */
export function PlaceBar({ location, index, sort, layout, filters, isEmpty }: PlaceBarProps) {
  const t = useT()
  const browser = useBrowser()
  const filter = useBrowserState(({ state }) => state.filter)
  const view = viewOf(location)
  // Gives the layout effect access to the element whose width decides how much text the buttons
  // show.
  const bar = useRef<HTMLDivElement>(null)
  // a container query would do, but it forgets the interface's scale when the page opens
  useLayoutEffect(() => {
    const element = bar.current
    if (!element) return
    const measure = () => {
      // The second argument sets or removes the attribute, so repeated calls are harmless. At 600
      // px only `data-narrow` is set, at 400 px both are, and at exactly 700 px neither is.
      element.toggleAttribute('data-narrow', element.clientWidth < NARROW)
      element.toggleAttribute('data-tight', element.clientWidth < TIGHT)
    }
    // A layout effect runs before the browser paints, so measuring here gives the first visible
    // frame the right attributes.
    measure()
    const sizes = new ResizeObserver(measure)
    // From here on, each change of the element's size measures again.
    sizes.observe(element)
    // Ends the observation when the bar unmounts. The effect has no dependencies, so one observer
    // serves the bar for as long as it is mounted.
    return () => sizes.disconnect()
  }, [])
  // Passes no files or folders, so the command gets only its id and the browser to work with.
  const act = (id: string) => void run(browser, id, { files: [], folders: [] })

  // Only a folder has a path. With an empty path, the bar shows a plain heading instead of the
  // breadcrumb.
  const path = location.kind === 'folder' ? index.path(location.folderId) : []
  // What the two orders mean depends on the key, so their labels change with it: 'default' reads
  // "A to Z" for names but "Newest first" for any date.
  const [newest, oldest] =
    sort.key === 'alphabetical' ? ['A to Z', 'Z to A'] : ['Newest first', 'Oldest first']
  // Every entry that can be chosen has a prefix that `choose` tests: 'sort', 'order' or 'show'.
  // Headers and separators have no id. An active filter keeps its group in the menu even if two or
  // fewer filters are offered, as the user could not reset it here otherwise.
  const entries: MenuEntry[] = [
    { header: t('Sort by') },
    ...(view ? offeredSorts(view) : []).map((key) => ({
      id: `sort:${key}`,
      label: t(SORTS[key]),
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
            label: t(FILTERS[each]),
            checked: each === filter,
            radio: true,
          })),
        ]
      : []),
  ]
  // The filter is named only if it hides something: "Last modified" becomes "Folders · Last
  // modified" once only folders are shown.
  const shown = filter === 'all' ? t(SORTS[sort.key]) : `${t(FILTERS[filter])} · ${t(SORTS[sort.key])}`
  const choose = (id: string) => {
    // The cast promises exactly two parts, which holds as long as each id contains one colon:
    // `show:design` gives 'show' and 'design'.
    const [what, value] = id.split(':') as [string, string]
    // A new sort key starts in its default order, so a reversed name order does not carry over to
    // dates. The next branch does the opposite and keeps the key. Anything else is taken as a
    // filter, so a new group of entries needs its own branch before the last one.
    if (what === 'sort') void browser.setSort({ key: value as SortKey, order: 'default' })
    else if (what === 'order') void browser.setSort({ key: sort.key, order: value as BrowseSort['order'] })
    else browser.set({ filter: value as HomeFilter })
  }

  // In the breadcrumb, the entry for all folders has an empty id. `onNavigate` treats that as no
  // folder and goes to the overview.
  return (
    <div ref={bar} className="home-placebar">
      {path.length > 0 ? (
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
            onNavigate={(id) => browser.go(id ? { kind: 'folder', folderId: id } : { kind: 'folders' })}
          />
        </div>
      ) : (
        <h1 className="home-title">{locationTitle(location, index.all as never)}</h1>
      )}
      {!isEmpty && (
        <>
          <MenuButton
            label={`${shown}, ${t('Sort and filter')}`}
            tooltip={t('Sort and filter')}
            entries={entries}
            onSelect={choose}
            align="end"
            className="home-sort"
          >
            <Icon name="24.sort" className="home-if-narrow" />
            <span className="home-if-wide">{shown}</span>
            <Icon name="16.chevron.down" className="home-if-wide" />
          </MenuButton>
          <SegmentedControl
            label={t('Layout')}
            value={layout}
            onChange={(next) => void browser.setLayout(next)}
            options={[
              { value: 'grid', icon: '24.view.grid', tooltip: t('Grid') },
              { value: 'list', icon: '24.view.list', tooltip: t('List') },
            ]}
          />
        </>
      )}
      {location.kind === 'trash' && !isEmpty && (
        <Button size="large" onClick={() => act('empty-trash')}>
          {t('Empty trash…')}
        </Button>
      )}
      {(location.kind === 'folders' || location.kind === 'folder') && (
        <Secondary icon="24.folder" label={t('New folder')} onClick={() => act('new-folder')} />
      )}
      {(location.kind === 'folder' || location.kind === 'drafts' || location.kind === 'recents') && (
        <>
          <Secondary
            icon="24.upload"
            label={t('Import')}
            tooltip={t('Import .fig files')}
            onClick={() => act('import')}
          />
          <Button
            size="large"
            variant="primary"
            icon="24.plus.small"
            aria-label={t('New design file')}
            onClick={() => act('new-file')}
          >
            <span className="home-unless-tight">{t('New design file')}</span>
          </Button>
        </>
      )}
    </div>
  )
}

/**
 * The label is also the accessible name, so the button keeps its name when only the icon is
 * visible. If no tooltip is given, the label serves as one.
 */
interface SecondaryProps {
  icon: IconName
  label: string
  tooltip?: string
  onClick: () => void
}

/** A button that leaves its words out where the place's name needs the room. */
const Secondary = ({ icon, label, tooltip = label, onClick }: SecondaryProps) => (
  <Button size="large" aria-label={label} tooltip={tooltip} onClick={onClick}>
    <Icon name={icon} className="home-if-narrow" />
    <span className="home-if-wide">{label}</span>
  </Button>
)
