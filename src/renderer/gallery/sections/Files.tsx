/*
 * Shows the file browser pieces: a grid of cards, a list with a header, thumbnails, breadcrumbs,
 * and the rail and sidebar. Grid and list are two views of the same six names and share one
 * selection, so selecting in one marks the item in the other. The handlers are built once as
 * collection and item and spread into both views, and the selected names are printed below the
 * grid.
 */
import { type KeyboardEvent, type MouseEvent, useState } from 'react'
import {
  Breadcrumb,
  CollectionView,
  FileCard,
  FileRow,
  FOLDER_COLOR_IDS,
  FolderCard,
  FolderIcon,
  ListHeader,
  ListRow,
  Rail,
  RailItem,
  RailSeparator,
  RailSpacer,
  SidebarItem,
  SidebarSectionHeader,
  type SortState,
  sortAfterClick,
  useListSelection,
  useT,
} from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'
import { LiveInlineEdit, ThumbnailSamples } from './InteractiveSamples.tsx'

/**
 * Covers both ways in which an item can report a selection, by pointer and by keyboard.
 */
type SelectEvent = MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>

/**
 * The names also serve as React keys and selection ids, so they must be unique. Their order has
 * meaning too: the first three become file cards, the rest folder cards, and index 5 is the muted
 * row of the list.
 */
const FILES = ['Design system', 'Onboarding', 'Icons', 'Website', 'Mobile app', 'Archive']

export function FileSamples() {
  const t = useT()
  // The hook receives the ids in display order, the same order in which both views draw them, and
  // starts with Onboarding selected. Keep the two orders equal, since extendTo and selectAll work
  // from the list given here.
  const { selected, isSelected, select, set, clear, selectAll, extendTo } = useListSelection(FILES, [
    'Onboarding',
  ])
  // Opening one of the three file cards sets this flag, but the first card alone turns it into an
  // edit field. Finishing the rename just clears the flag; the titles come from the constant
  // FILES.
  const [renaming, setRenaming] = useState(false)
  // Read by the list header alone: sortAfterClick derives the next state from the current one and
  // the clicked column. The rows stay in the order of FILES whatever it holds.
  const [sort, setSort] = useState<SortState>({ column: 'name', direction: 'ascending' })
  // Header and rows get the same array, which keeps their columns in line. Each id must equal a
  // key of the cells object of the rows: name, edited, size. The as const on 'end' stops it from
  // widening to string.
  const columns = [
    { id: 'name', label: t('Name'), sortable: true },
    { id: 'edited', label: t('Last modified'), sortable: true },
    { id: 'size', label: t('Size'), align: 'end' as const, width: 80 },
  ]
  // Spread into both collection views, so navigation, clearing, select all and marquee act on the
  // shared selection from either one.
  const collection = {
    onNavigate: extendTo,
    onClearSelection: clear,
    onSelectAll: selectAll,
    // The arrow hands on just the ids, whatever else the view may pass along.
    onMarquee: (ids: string[]) => set(ids),
  }
  // Builds the selection props of one item. It is spread last into cards and rows, so its id,
  // selected and onSelect win over props of the same name placed before it.
  const item = (id: string) => ({
    id,
    selected: isSelected(id),
    onSelect: (event: SelectEvent) => select(id, event),
  })
  // The index restarts in the second slice: Website, Mobile app and Archive get 0, 1 and 2, hence
  // file counts of 2, 3 and 4 and the folder colours at positions 2, 5 and 8. In the path row the
  // length picks the case: the breadcrumb with five items is large and has a menu, the one with
  // three has neither.
  return (
    <>
      <SampleRow title="grid">
        <CollectionView label={t('Files')} style={{ width: '100%' }} {...collection}>
          {FILES.slice(0, 3).map((name, at) => (
            <FileCard
              key={name}
              title={name}
              subtitle={t('Edited {time}', { time: '3 hours ago' })}
              starred={at === 0}
              onStar={() => {}}
              renaming={renaming && at === 0}
              onRename={() => setRenaming(false)}
              onOpen={() => setRenaming(true)}
              branches={at === 2 ? { count: 3, onMenu: () => {} } : undefined}
              {...item(name)}
            />
          ))}
          {FILES.slice(3).map((name, at) => (
            <FolderCard
              key={name}
              title={name}
              subtitle={t('{n} files', { n: at + 2 })}
              color={FOLDER_COLOR_IDS[at * 3 + 2]}
              {...item(name)}
            />
          ))}
        </CollectionView>
        <output data-testid="selected">{selected.join(',')}</output>
      </SampleRow>
      <SampleRow title="list">
        <CollectionView
          layout="list"
          label={t('Files')}
          style={{ width: 560 }}
          header={
            <ListHeader
              columns={columns}
              sort={sort}
              onSort={(column) => setSort(sortAfterClick(sort, column))}
            />
          }
          {...collection}
        >
          {FILES.map((name, at) => (
            <ListRow
              key={name}
              columns={columns}
              muted={at === 5}
              cells={{ name, edited: '3 hours ago', size: `${at + 2} MB` }}
              {...item(name)}
            />
          ))}
        </CollectionView>
        <div role="listbox" aria-label={t('Files')} style={{ width: 240 }}>
          <FileRow id="a" title="Design system" subtitle="Drafts" />
          <FileRow id="b" title="Onboarding" subtitle="Drafts" selected />
        </div>
      </SampleRow>
      <SampleRow title="pictures, names">
        <ThumbnailSamples />
        <LiveInlineEdit />
      </SampleRow>
      <SampleRow title="path">
        {[3, 5].map((length) => (
          <Breadcrumb
            key={length}
            label={`${t('Breadcrumb')} ${length}`}
            items={FILES.slice(0, length).map((name) => ({ id: name, label: name }))}
            menu={length === 5 ? [{ id: 'rename', label: t('Rename') }] : undefined}
            size={length === 5 ? 'large' : 'default'}
            onNavigate={() => {}}
          />
        ))}
      </SampleRow>
      <SampleRow title="places">
        <div style={{ display: 'flex', height: 280 }}>
          <Rail>
            <RailItem icon="24.rail.file" label={t('File')} active />
            <RailItem icon="24.library" label={t('Assets')} shortcut="Alt+2" />
            <RailItem icon="24.agents" label={t('Agents')} badge />
            <RailSeparator />
            <RailSpacer />
            <RailItem icon="24.settings" label={t('Settings')} compact />
          </Rail>
        </div>
        <div style={{ width: 224 }}>
          <SidebarItem icon="24.recent" label={t('Recents')} selected />
          <SidebarItem icon="24.file" label={t('Drafts')} count={12} />
          <SidebarSectionHeader title={t('Folders')} open onOpenChange={() => {}} />
          <SidebarItem icon="24.folder" label="Website" indent={1} />
          <SidebarItem icon="24.folder" label="Mobile app" indent={2} dropTarget />
        </div>
        <div style={{ display: 'flex', gap: 8 }}>
          {FOLDER_COLOR_IDS.map((color) => (
            <FolderIcon key={color} color={color} size={24} />
          ))}
        </div>
      </SampleRow>
    </>
  )
}
