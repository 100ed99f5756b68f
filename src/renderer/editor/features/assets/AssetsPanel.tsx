/*
 * Shows the components of the file and its libraries, to be browsed, searched and inserted. A hook
 * collects them as a list of sources with the file's own first. From the search text and the
 * library kept in the ui state, the panel then chooses between cards, the contents of one source
 * and search results. Contents and results both end in the same list of tiles, which takes its
 * handlers from a context. These handlers set the panel's local state for the drag picture, the
 * menu and the details.
 */
import {
  createContext,
  type ReactNode,
  useContext,
  useDeferredValue,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react'
import { computeTileGrid, TILE_GAP } from '../../../../shared/components/asset-lists.ts'
import { t, tp } from '../../../../shared/i18n/index.ts'
import { useLocale } from '../../../boot/locale.ts'
import {
  Button,
  EmptyState,
  Icon,
  IconButton,
  PanelSection,
  Portal,
  SearchField,
  Spinner,
  useT,
} from '../../../design/index.ts'
import { componentIndexOf } from '../../components/index.ts'
import { LazyBlock } from '../../components/LazyBlock.tsx'
import { searchAssets } from '../../components/search.ts'
import { useEditor, usePages, useUi } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { LibraryThumb } from '../../libraries/LibraryThumb.tsx'
import { SimilarAssets } from '../../search/SimilarAssets.tsx'
import { useSimilarComponents } from '../../search/similar-components.ts'
import { AssetDetails, AssetMenu } from './AssetDetails.tsx'
import { AssetPreview, AssetTile, type TileActions } from './AssetTile.tsx'
import './assets.css'
import { type Dragged, handleAssetPress, insertAsset } from './drag-asset.ts'
import {
  type AssetSource,
  groupByPageAndFrame,
  listLibraryComponents,
  type PanelAsset,
} from './panel-assets.ts'

const TILES_PER_BLOCK = 12
const ROWS_PER_BLOCK = 24
/**
 * The row and name heights serve to compute the height of a block from its number of rows, without
 * measuring it.
 */
const ROW_HEIGHT = 32
const TILE_NAME_HEIGHT = 20
/** The number of components that are rendered with the panel. All others are rendered when the user scrolls to them. */
const RENDERED_AT_ONCE = 24
/** The maximum number of search results per library. */
const MAX_RESULTS_PER_LIBRARY = 400

/**
 * There is no usable default: the list of tiles relies on a provider above it, which the panel
 * renders around its body.
 */
const TileActionsContext = createContext<TileActions | null>(null)

/** Returns the components that the panel offers: those of the file, and those of each library that the file uses. */
function useAssetSources(): { sources: AssetSource[]; loading: boolean } {
  const ed = useEditor()
  const locale = useLocale()
  const components = componentIndexOf(ed)
  const version = useSyncExternalStore(components.subscribeAssets, components.getAssetsVersion)
  const { enabled, manifests, names, loading } = useLibraries()
  // The version isn't read inside, but it has to be a dependency: it makes the list be fetched
  // again when the components change.
  const own = useMemo(() => components.assets(), [components, version])
  return useMemo(() => {
    const libraries = enabled.flatMap((library): AssetSource[] => {
      const manifest = manifests.get(library)
      const name = names.get(library) ?? t('Library')
      // A library without a manifest is left out, so it appears as soon as its manifest is there.
      return manifest ? [{ library, name, assets: listLibraryComponents(manifest, library, name) }] : []
    })
    // The file's own source must stay first, because the panel takes it from that position. Its
    // key is the empty string, which the code below tests to tell it from a library.
    return { loading, sources: [{ library: '', name: t('Created in this file'), assets: own }, ...libraries] }
    // the locale is a dependency because the names are translated
  }, [own, enabled, manifests, names, loading, locale])
}

export function AssetsPanel() {
  const t = useT()
  const ed = useEditor()
  const { sources, loading } = useAssetSources()
  const [query, setQuery] = useState('')
  const opened = useUi((ui) => ui.assetsLibrary)
  const view = useUi((ui) => ui.assetsView)
  const [drag, setDrag] = useState<Dragged | null>(null)
  const [menu, setMenu] = useState<{ asset: PanelAsset; x: number; y: number; tile: Element } | null>(null)
  const [details, setDetails] = useState<{ asset: PanelAsset; tile: Element } | null>(null)
  // Kept between renders, because a drag sets state at every move of the pointer. New handlers
  // each time would render all mounted tiles again.
  const actions = useMemo<TileActions>(
    () => ({
      press: (asset, event) => handleAssetPress(ed, asset, event, setDrag),
      insert: (asset) => void insertAsset(ed, asset),
      details: (asset, tile) => setDetails({ asset, tile }),
      menu(asset, event) {
        // Keeps the browser's own context menu from opening.
        event.preventDefault()
        setMenu({ asset, x: event.clientX, y: event.clientY, tile: event.currentTarget })
      },
    }),
    [ed],
  )
  // Null leads back to the cards. The empty string is a real choice and opens the file's own
  // components.
  const open = (library: string | null) => ed.ui.set({ assetsLibrary: library })
  const browse = () => ed.ui.set({ librariesDialog: { tab: 'libraries' } })
  // The field itself follows the query at once, while the results may lag behind during fast
  // typing. A query of nothing but spaces counts as no search.
  const search = useDeferredValue(query.trim())
  const [own, ...libraries] = sources as [AssetSource, ...AssetSource[]]
  // without libraries there is nothing to choose from, so the file's own components are shown at once
  const shown = libraries.length === 0 ? own : sources.find(({ library }) => library === opened)
  const grid = view !== 'list'

  let body: ReactNode
  // An opened source limits the search to itself. Without libraries the next branch does the same,
  // as the file is then the only source.
  if (search && shown && libraries.length > 0)
    body = <SearchResults sources={[shown]} query={search} within={shown} />
  else if (search) body = <SearchResults sources={sources} query={search} />
  else if (shown) body = <LibraryContents source={shown} />
  else body = <LibraryCards sources={sources} onOpen={open} />
  // Only the time before the first library is there counts as waiting. Further libraries join the
  // list without a spinner.
  const waiting = loading && libraries.length === 0
  // While the cards are shown no source is chosen, so the comparison fails and the empty state
  // can't replace them.
  const empty = !search && shown?.assets.length === 0 && !waiting
  // Someone who may only view the file gets no offers to add libraries in the body.
  const looks = isViewOnly(ed)
  return (
    <section className="assets" aria-label={t('Assets')}>
      <header className="assets-header">
        {shown && libraries.length > 0 && (
          <IconButton icon="24.chevron.left" label={t('All libraries')} onClick={() => open(null)} />
        )}
        <h2>{shown && libraries.length > 0 ? shown.name : t('Assets')}</h2>
        <IconButton
          icon={grid ? '24.view.list' : '24.view.grid'}
          label={grid ? t('Show as list') : t('Show as grid')}
          onClick={() => ed.ui.set({ assetsView: grid ? 'list' : 'grid' })}
        />
        <IconButton icon="24.library" label={t('Libraries')} onClick={browse} />
      </header>
      <SearchField
        className="assets-search"
        value={query}
        onChange={setQuery}
        label={t('Search assets')}
        placeholder={t('Search assets')}
      />
      <TileActionsContext value={actions}>
        <div className="assets-body">
          {empty ? (
            <EmptyState
              icon="24.component"
              title={t('No components yet')}
              body={
                looks
                  ? undefined
                  : t(
                      'Make a component of a layer, or add a library: its components can be dragged from here.',
                    )
              }
              action={looks ? undefined : { label: t('Add library'), onClick: browse }}
            />
          ) : (
            body
          )}
          {waiting && <Spinner className="assets-waiting" />}
          {!looks && !search && !empty && !waiting && (!shown || libraries.length === 0) && (
            <Button variant="ghost" icon="24.plus.small" className="assets-more" onClick={browse}>
              {t('Add more libraries')}
            </Button>
          )}
        </div>
      </TileActionsContext>
      {drag && (
        <Portal>
          <span className="asset-ghost" style={{ translate: `${drag.x}px ${drag.y}px` }}>
            <AssetPreview asset={drag.asset} size={96} />
          </span>
        </Portal>
      )}
      {menu && (
        <AssetMenu
          asset={menu.asset}
          point={menu}
          detailsOpen={details?.asset.id === menu.asset.id}
          onDetails={() => setDetails(menu)}
          onClose={() => setMenu(null)}
        />
      )}
      {details && (
        <AssetDetails
          key={details.asset.id}
          asset={details.asset}
          anchor={details.tile}
          onClose={() => setDetails(null)}
          onInsert={() => {
            // The details close first, as inserting from a library is asynchronous and would
            // otherwise leave them open meanwhile.
            setDetails(null)
            actions.insert(details.asset)
          }}
        />
      )}
    </section>
  )
}

function LibraryCards({
  sources,
  onOpen,
}: {
  sources: readonly AssetSource[]
  /**
   * Gets the empty string for the card of the file itself.
   */
  onOpen: (library: string) => void
}) {
  return (
    <ul className="library-cards">
      {sources.map(({ library, name, assets }) => (
        <li key={library}>
          <button
            type="button"
            className="library-card"
            data-library={library}
            onClick={() => onOpen(library)}
          >
            <span className="library-card-picture">
              {library ? (
                <LibraryThumb library={library} />
              ) : assets[0] ? (
                <AssetPreview asset={assets[0]} size={56} />
              ) : (
                <Icon name="24.file" />
              )}
            </span>
            <span className="library-card-name">{name}</span>
            <small>{tp(assets.length, '{n} component', '{n} components')}</small>
          </button>
        </li>
      ))}
    </ul>
  )
}

/** The components of a library or the file, grouped by pages and frames as in the file that contains them. */
function LibraryContents({ source }: { source: AssetSource }) {
  const ed = useEditor()
  const pages = usePages()
  // Holds the groups that are closed, not the open ones, so a group that is new starts open.
  const closed = useUi((ui) => ui.assetsClosed)
  const groups = useMemo(
    () =>
      groupByPageAndFrame(
        source,
        pages.map(({ guid }) => guid),
      ),
    [source, pages],
  )
  const toggle = (id: string, open: boolean, all: boolean) => {
    // Changes a copy, because the set in the ui state is shared and a change within it wouldn't be
    // seen as a new value.
    const next = new Set(closed)
    // With `all`, the groups of this source follow the one that was clicked. Closed groups of
    // other sources stay in the set as they are.
    for (const group of all ? groups.map((each) => each.id) : [id]) {
      if (open) next.delete(group)
      else next.add(group)
    }
    ed.ui.set({ assetsClosed: next })
  }
  // A budget that the open groups use up from top to bottom. With open groups of 10, 20 and 5
  // components they get 24, 14 and -6: the second still renders its blocks at 0 and 12 at once,
  // and the third renders none. Closed groups use up nothing. It starts anew at each render.
  let left = RENDERED_AT_ONCE
  return groups.map(({ id, title, page, assets }) => {
    const open = !closed.has(id)
    const eager = left
    if (open) left -= assets.length
    return (
      <div key={id}>
        {page && <h3 className="assets-page">{page}</h3>}
        <PanelSection
          title={title}
          collapsible
          open={open}
          onOpenChange={(next, all) => toggle(id, next, all)}
          className="assets-group"
        >
          <AssetTiles assets={assets} eager={eager} />
        </PanelSection>
      </div>
    )
  })
}

/** The search results, grouped by library. `within` is set if only one library is searched. */
function SearchResults({
  sources,
  query,
  within: openSource,
}: {
  sources: readonly AssetSource[]
  query: string
  within?: AssetSource
}) {
  const t = useT()
  const ed = useEditor()
  const view = useUi((ui) => ui.assetsView)
  const width = useUi((ui) => ui.leftWidth)
  const found = useMemo(
    () =>
      sources.flatMap(({ library, name, assets }) => {
        // Sources without a hit are dropped, so no section has an empty title.
        const hits = searchAssets(assets, query)
        return hits.length > 0 ? [{ library, name, hits }] : []
      }),
    [sources, query],
  )
  // The file's own components carry an empty library key, so they need a real key here. The
  // library key goes first, then the file key, and a file with neither keeps the empty string.
  const own = ed.source.libraries?.libraryKey ?? ed.source.fileKey ?? ''
  const listed = useMemo(
    () =>
      found.flatMap(({ library, hits }) =>
        hits.map(({ id, remote }) => ({ libraryKey: library || own, nodeId: remote?.guid ?? id })),
      ),
    [found, own],
  )
  // Null stands for a search across all sources. An opened source passes its key, and the file's
  // own source passes the key found above.
  const similar = useSimilarComponents(query, listed, openSource ? openSource.library || own : null)
  // Similar components alone are enough to show results, even if no name matches.
  if (found.length === 0 && similar.length === 0)
    return <EmptyState icon="24.search" title={t('No results for “{query}”', { query })} />
  let left = RENDERED_AT_ONCE
  const sections = found.map(({ library, name, hits }) => {
    const eager = left
    // All hits are subtracted, also those beyond the limit per library. That changes nothing,
    // since the limit is far above the budget. The title likewise counts all hits: with 650 it
    // says 650 and lists 400.
    left -= hits.length
    return (
      <PanelSection key={library} title={`${name} (${hits.length})`} className="assets-group">
        <AssetTiles assets={hits.slice(0, MAX_RESULTS_PER_LIBRARY)} eager={eager} />
      </PanelSection>
    )
  })
  return (
    <>
      {sections}
      <SimilarAssets ed={ed} hits={similar} view={view === 'list' ? 'list' : 'grid'} width={width} />
    </>
  )
}

/**
 * Components as tiles or rows, in blocks. The first blocks are rendered at once, all others when the user scrolls near
 * them.
 */
function AssetTiles({ assets, eager: eagerCount }: { assets: readonly PanelAsset[]; eager: number }) {
  const actions = useContext(TileActionsContext)!
  const grid = useUi((ui) => ui.assetsView !== 'list')
  const width = useUi((ui) => ui.leftWidth)
  // Computed for the list as well, where it goes unused. The memo also keeps the cell the same
  // object, so the memoised tiles don't render again without need.
  const cell = useMemo(() => computeTileGrid('grid', width), [width])
  const size = grid ? TILES_PER_BLOCK : ROWS_PER_BLOCK
  const blocks = []
  // In a grid, 30 components make blocks of 12, 12 and 6 that start at 0, 12 and 24. With an eager
  // count of 14 the first two are rendered at once. A count of zero or less leaves all of them to
  // scrolling.
  for (let at = 0; at < assets.length; at += size) {
    const some = assets.slice(at, at + size)
    // A row that is only partly filled counts in full: 12 tiles in 5 columns take 3 rows.
    const rows = grid ? Math.ceil(some.length / cell.columns) : some.length
    const height = grid ? rows * (cell.height + TILE_NAME_HEIGHT + TILE_GAP) : rows * ROW_HEIGHT
    // The block size is part of the key, so switching between grid and list mounts new blocks
    // instead of reusing those of the other view. The content is a function, so its tiles are only
    // created when the block calls it.
    blocks.push(
      <LazyBlock key={`${some[0]!.id}-${size}`} eager={at < eagerCount} height={height}>
        {() => (
          <div
            className="assets-block"
            data-view={grid ? 'grid' : 'list'}
            style={grid ? { gridTemplateColumns: `repeat(${cell.columns}, ${cell.width}px)` } : undefined}
          >
            {some.map((asset) => (
              <AssetTile key={asset.id} asset={asset} cell={grid ? cell : null} actions={actions} />
            ))}
          </div>
        )}
      </LazyBlock>,
    )
  }
  return blocks
}
