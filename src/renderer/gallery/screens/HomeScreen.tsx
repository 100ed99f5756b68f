/*
 * Renders a still picture of the file browser: a sidebar with search, places and folders, and a
 * main area with sorting, layout and a grid of file cards. Only the cards come from a data list;
 * all other content is written in the markup. There is no state, so the search text, sort order
 * and layout keep their initial values whatever the user does.
 */
import {
  Avatar,
  Button,
  CollectionView,
  FileCard,
  FolderGlyph,
  IconButton,
  SearchField,
  SegmentedControl,
  Select,
  SidebarDivider,
  SidebarItem,
  SidebarSectionHeader,
} from '../../design/index.ts'
import { createDemoThumbnail } from '../sections/InteractiveSamples.tsx'

const nothing = () => {}
/**
 * Each entry holds the file's name, the number from which its thumbnail is made, and the end of
 * the "Edited …" subtitle. `as const` keeps the tuple types, so that the number isn't widened to a
 * string or number when the entry is unpacked. Names must be unique, because they serve as both
 * key and `id`.
 */
const FILES = [
  ['Onboarding', 210, '2 minutes ago'],
  ['Design system', 280, '3 hours ago'],
  ['Website', 20, 'yesterday'],
  ['Icons', 150, '2 days ago'],
  ['Mobile app', 330, '4 days ago'],
  ['Invoices', 45, 'last month'],
] as const

/**
 * The cards' states depend on position: the first file, "Onboarding", is starred and the second,
 * "Design system", is selected. Reordering `FILES` moves these marks to other files.
 */
export const HomeScreen = () => (
  <div className="screen-home">
    <aside>
      <header>
        <Avatar name="Deniz Yılmaz" />
        <strong>Deniz Yılmaz</strong>
        <IconButton icon="24.bell" label="Notifications" tone="secondary" />
      </header>
      <SearchField value="" onChange={nothing} size="large" />
      <SidebarItem icon="24.recent" label="Recents" selected />
      <SidebarItem icon="24.file" label="Drafts" />
      <SidebarItem icon="24.star.outline" label="Starred" />
      <SidebarItem icon="24.trash" label="Trash" />
      <SidebarDivider />
      <SidebarSectionHeader title="Folders" open onOpenChange={nothing} />
      <SidebarItem icon={<FolderGlyph color="blue" />} label="Product" count={12} />
      <SidebarItem icon={<FolderGlyph color="green" />} label="Clients" count={4} />
      <SidebarItem icon={<FolderGlyph />} label="Archive" />
    </aside>
    <main>
      <header>
        <h2>Recents</h2>
        <Select
          label="Sort"
          variant="ghost"
          width={120}
          value="viewed"
          options={[{ value: 'viewed', label: 'Last viewed' }]}
          onChange={nothing}
        />
        <SegmentedControl
          label="Layout"
          value="grid"
          options={[
            { value: 'grid', icon: '24.view.grid', tooltip: 'Grid' },
            { value: 'list', icon: '24.view.list', tooltip: 'List' },
          ]}
          onChange={nothing}
        />
        <Button variant="primary" size="large" icon="24.plus.small">
          New file
        </Button>
      </header>
      <CollectionView label="Files">
        {FILES.map(([name, hue, edited], index) => (
          <FileCard
            key={name}
            id={name}
            title={name}
            subtitle={`Edited ${edited}`}
            thumbnail={createDemoThumbnail(hue)}
            selected={index === 1}
            starred={index === 0}
            onStar={nothing}
          />
        ))}
      </CollectionView>
    </main>
  </div>
)
