/*
 * Shows a searchable popover of components from this file and its enabled libraries, as a grid or
 * a list. The source, the open folder and the query together decide which items are shown, and
 * these are cut into blocks that render lazily. A click on an item of this file reports it at
 * once, while a library item is first copied into the file and reported with its new ids. Without
 * `selection` one choice closes the picker; with it, clicks toggle items and the picker stays
 * open. Sources and folders are worked out again on each render, so libraries that load late still
 * appear.
 */
import { type KeyboardEvent, useRef, useState, useSyncExternalStore } from 'react'
import { compareNames } from '../../../../shared/text-rules.ts'
import {
  Button,
  Icon,
  IconButton,
  moveFocusByKey,
  Popover,
  type PopoverProps,
  SearchField,
  Select,
  Spinner,
  showToast,
  ToggleIconButton,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'
import { isPreferredAsset } from '../../components/actions.ts'
import { ComponentPreview, LibraryAssetPreview } from '../../components/asset-previews.tsx'
import { type ComponentAsset, componentIndexOf } from '../../components/component-index.ts'
import { LazyBlock } from '../../components/LazyBlock.tsx'
import { nameWithoutFolders } from '../../components/labels.ts'
import { propertyOwnerOf, readLayerRecord } from '../../components/read-components.ts'
import { searchAssets } from '../../components/search.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, usePages } from '../../controller/hooks.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { importAsset } from '../../libraries/import-assets.ts'
import { childIds } from '../hooks.ts'
import { libraryPickerItems, type PickerItem } from './picker-items.ts'
import { contentsOfLevel, initialLevel, type PickerLevel, pagesOf, parentLevel } from './picker-levels.ts'
import './picker.css'

export interface ComponentPickerProps {
  anchor: Element | DOMRect
  /** Title of the popover, already translated. */
  title: string
  /** Id of the component or component set in use, which is marked in the list. */
  current: string | null
  /** Keys of the components to list under "Preferred". */
  preferred?: readonly string[]
  /**
   * Called for a single choice, just before the picker closes. It isn't called when `selection` is
   * given.
   */
  onPick?: (asset: ComponentAsset) => void
  /** Lets the user choose several components. The picker then stays open after each choice. */
  selection?: {
    isSelected: (asset: ComponentAsset) => boolean
    /**
     * Each click reports one component, in `added` if it wasn't selected and in `removed` if it
     * was.
     */
    onChange: (added: readonly ComponentAsset[], removed: readonly ComponentAsset[]) => void
  }
  /**
   * Also called after a single choice, so `onPick` doesn't need to close the picker itself.
   */
  onClose: () => void
}

/**
 * This value and the next share one value space with the library keys, both in the source menu and
 * as keys of `levels`.
 */
const PREFERRED = 'preferred'
const THIS_FILE = 'file'
/**
 * The stored value "1" means the list view. No stored value means the grid.
 */
const LIST_VIEW_KEY = 'mirelo.componentList'
/** Number of components in a block. A block is rendered only once it comes near the visible area. */
const BLOCK_SIZE = 40
/**
 * Used only to estimate the height of a block before it renders: 40 items in 3 columns make 14
 * rows of 80 px, so 1120 px. It has to agree with the columns of the grid's styles.
 */
const COLUMNS = 3

/**
 * Returns the position for a popover below its button. Its right edge is 40 px to the left of the right panel's edge.
 */
export function popoverAnchorBelow(anchor: Element | DOMRect): PopoverProps['anchor'] {
  // A rectangle is taken as the final position and returned unchanged.
  if (!(anchor instanceof Element)) return anchor
  const panel = anchor.closest('[data-panel="right"]')
  // Outside the right panel, the window's right edge is used instead. With an edge at 1440 and a
  // button that ends at 200, the result is an empty rectangle at 1400, 200.
  const x = (panel?.getBoundingClientRect().right ?? innerWidth) - 40
  return new DOMRect(x, anchor.getBoundingClientRect().bottom, 0, 0)
}

/** Returns the library and key of a component that was copied from a library, or null for any other component. */
function librarySourceOf(ed: EditorController, componentId: string | null) {
  const main = componentId ? readLayerRecord(ed, componentId) : null
  // The library and key are read from the record that owns the component's properties, which can
  // differ from the component itself. Without a component, both stay undefined and the result is
  // null.
  const { sourceLibraryKey: library, key } = (main && propertyOwnerOf(ed, main)) ?? {}
  return library ? { library, key } : null
}

/**
 * Popover for choosing a component of this file or of its libraries. A component from a library is copied into the file
 * first.
 */
export function ComponentPicker(props: ComponentPickerProps) {
  const { anchor, title, current, preferred = [], selection, onClose } = props
  const t = useT()
  const ed = useEditor()
  const components = componentIndexOf(ed)
  // Renders again when the index of components changes. The version itself isn't used; the list is
  // read right after.
  useSyncExternalStore(components.subscribeAssets, components.getAssetsVersion)
  const assets = components.assets()
  const libraries = useLibraries()
  const pages = usePages()

  // Computed once, so the popover stays in place if the button moves or goes away during later
  // renders.
  const [place] = useState(() => popoverAnchorBelow(anchor))
  const [query, setQuery] = useState('')
  // Null until the user chooses a source. Until then the default is worked out on each render and
  // can still change as libraries load.
  const [chosen, setSource] = useState<string | null>(null)
  const [grid, setGrid] = useState(() => readDeviceValue(LIST_VIEW_KEY) !== '1')
  /** The folder that is open in each source (this file, or one of the libraries). */
  const [levels, setLevels] = useState<Readonly<Record<string, PickerLevel>>>(() => ({
    [THIS_FILE]: initialLevel(
      assets,
      assets.find(({ id, target }) => id === current || target === current),
    ),
  }))
  // Id of the library item that is being copied, or null. That item shows a spinner.
  const [copyingId, setComing] = useState<string | null>(null)
  // A ref rather than state, because `pick` reads it after waiting for a copy. A state value would
  // still be the one from the render in which the click happened.
  const open = useRef(true)
  const close = () => {
    open.current = false
    onClose()
  }

  // Items of this file carry no `library`. `pick` and `isCurrent` rely on this to tell them from
  // library items.
  const own = assets.map((asset): PickerItem => ({ id: asset.id, asset }))
  const offered = libraries.enabled.map((library) => {
    const name = libraries.names.get(library) ?? t('Library')
    return { library, name, items: libraryPickerItems(library, name, libraries.manifests.get(library)) }
  })
  const everything = [...own, ...offered.flatMap(({ items }) => items)]
  // include the libraries, because a component from a library can prefer components that only the library has
  const preferredItems = everything.filter(({ asset }) =>
    preferred.some((key) => isPreferredAsset(asset, { key })),
  )
  const used = librarySourceOf(ed, current)
  /**
   * Returns the source to show until the user chooses one: the preferred components, the library of the component in
   * use, or this file.
   */
  const defaultSource = (): string => {
    // When several components can be chosen, the picker doesn't start on the preferred ones, but
    // they can still be picked as a source.
    if (preferredItems.length > 0 && !selection) return PREFERRED
    // For a component copied from a library, this finds that library if it's enabled. Otherwise a
    // library is used only if the file has no components, and then the first with items: with 0 in
    // the first and 12 in the second, the second opens.
    const around = offered.find(({ library, items }) =>
      used ? library === used.library : own.length === 0 && items.length > 0,
    )
    return around?.library ?? THIS_FILE
  }
  const source = chosen ?? defaultSource()
  // The preferred source isn't a library, so this falls back to the file's own items. `shown`
  // handles the preferred items separately, before it uses these.
  const around = offered.find(({ library }) => library === source)?.items ?? own
  const among = around.map(({ asset }) => asset)
  // This file offers its real pages, while the pages of a library are derived from its components.
  const places = source === THIS_FILE ? pages : pagesOf(among)
  // determine the start folder each time instead of storing it in `levels`, because a library's components may still be
  // loading
  const level =
    levels[source] ??
    initialLevel(
      among,
      among.find(({ key }) => used?.library === source && key === used.key),
    )
  // Stored per source, so returning to a source opens the folder that was left there.
  const setLevel = (next: PickerLevel) => setLevels({ ...levels, [source]: next })
  const wanted = query.trim()
  const shown = (): { items: PickerItem[]; folders: ReturnType<typeof contentsOfLevel>['folders'] } => {
    const offersOf = (offered: readonly PickerItem[], listed: readonly ComponentAsset[]) => {
      // The map is keyed by the asset objects themselves. The assertion below holds only while
      // searching and listing return the same objects they were given, not copies.
      const offers = new Map(offered.map((each) => [each.asset, each]))
      return listed.map((asset) => offers.get(asset)!)
    }
    if (wanted) {
      // A search covers this file and all enabled libraries, whichever of them is the source. Only
      // the preferred source limits it to its own items.
      const searched = source === PREFERRED ? preferredItems : everything
      const found = searchAssets(
        searched.map(({ asset }) => asset),
        wanted,
      )
      return { items: offersOf(searched, found), folders: [] }
    }
    if (source === PREFERRED) {
      // Compares the names as they are shown, without their folders, so components from different
      // folders mix in one alphabetical list.
      const byLabel = (a: PickerItem, b: PickerItem) =>
        compareNames(nameWithoutFolders(a.asset.name), nameWithoutFolders(b.asset.name))
      return { items: [...preferredItems].sort(byLabel), folders: [] }
    }
    const { items, folders } = contentsOfLevel(among, level, places)
    return { items: offersOf(around, items), folders }
  }
  const { items, folders } = shown()

  const passOn = (asset: ComponentAsset, chosen: boolean) => {
    // With `selection`, a click toggles: an item that was chosen is reported as removed, any other
    // as added. Returning here keeps the picker open.
    if (selection) return selection.onChange(chosen ? [] : [asset], chosen ? [asset] : [])
    props.onPick?.(asset)
    close()
  }
  const pick = async (item: PickerItem) => {
    const chosen = selection?.isSelected(item.asset) ?? false
    // Nothing needs copying for an item of this file, or for one that is being deselected.
    if (!item.library || chosen) return passOn(item.asset, chosen)
    setComing(item.id)
    // A failed copy becomes a message and null instead of an exception, so the code below still
    // runs and removes the spinner.
    const copy = await importAsset(ed, item.library, item.asset.key ?? '').catch(() => {
      showToast({ kind: 'error', message: t("This couldn't be brought from the library") })
      return null
    })
    // The picker may have closed, or the document gone away, during the wait. The result is then
    // dropped without calling back or setting state.
    if (!open.current || ed.engine.destroyed) return
    setComing(null)
    if (!copy) return
    // The copy of a set is the set itself, so its first child becomes the target. An empty set is
    // its own target.
    const target = item.asset.kind === 'set' ? (childIds(ed, copy)[0] ?? copy) : copy
    // The name and key stay those of the library's component, but both ids now refer to layers in
    // this file.
    passOn({ ...item.asset, id: copy, target }, false)
  }

  const isCurrent = ({ asset, library }: PickerItem) => {
    if (selection) return selection.isSelected(asset)
    // `current` is an id in this file, so a library item is recognized by its library and key
    // instead.
    if (library) return library === used?.library && asset.key === used.key
    // `current` may be the id of a set or of the component an item stands for, so both are
    // compared.
    return asset.id === current || asset.target === current
  }
  const item = (each: PickerItem) => {
    const label = nameWithoutFolders(each.asset.name)
    const size = grid ? 64 : 40
    return (
      <button
        key={each.id}
        type="button"
        role={selection ? 'menuitemcheckbox' : 'menuitemradio'}
        aria-checked={isCurrent(each)}
        aria-busy={copyingId === each.id || undefined}
        aria-label={grid ? label : undefined}
        className="picker-item"
        onClick={() => void pick(each)}
        {...(grid && tooltipProps(label))}
      >
        {each.published ? (
          <LibraryAssetPreview asset={each.published} size={size} />
        ) : (
          <ComponentPreview asset={each.asset} size={size} />
        )}
        <span className="picker-item-name">{label}</span>
        {copyingId === each.id ? <Spinner /> : selection && isCurrent(each) && <Icon name="24.check" />}
      </button>
    )
  }
  // 95 items make three blocks of 40, 40 and 15. An empty list makes none.
  const blocks = Array.from({ length: Math.ceil(items.length / BLOCK_SIZE) }, (_, at) =>
    items.slice(at * BLOCK_SIZE, (at + 1) * BLOCK_SIZE),
  )
  // Runs in the capture phase, so it sees a key before the search field does.
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    // While text is being composed with an input method, Enter and the arrows belong to that
    // method.
    if (event.nativeEvent.isComposing) return
    // Once focus has left the search field, keys move it among the folders and items.
    if ((event.target as Element).tagName !== 'INPUT')
      return void moveFocusByKey(event, '[data-row], .picker-item', () => true)
    // Folders come before items in the list, so this is the first folder if there is one. During a
    // search no folders are shown, and Enter picks the first result.
    const first = event.currentTarget.querySelector<HTMLElement>('[data-row], .picker-item')
    if (event.key === 'ArrowDown') first?.focus()
    else if (event.key === 'Enter' && wanted) first?.click()
    else return
    // Reached only for the keys handled above. Other keys go on to the search field.
    event.preventDefault()
    event.stopPropagation()
  }

  // This file is always offered, and the source menu appears only if there is something else to
  // choose.
  const sources = [
    ...(preferredItems.length > 0 ? [{ value: PREFERRED, label: t('Preferred') }] : []),
    { value: THIS_FILE, label: t('This file') },
    ...offered.map(({ library, name }) => ({ value: library, label: name })),
  ]
  // A level without a page is the top one, where the rows are pages rather than folders.
  const isTop = level.page === null
  const onLevels = !wanted && source !== PREFERRED && !isTop
  const heading = level.path.at(-1) ?? places.find(({ guid }) => guid === level.page)?.name
  // Going up from a folder is always possible. From a page it's offered only if the components lie
  // on more than one page, since the top level would otherwise list a single row.
  const canGoUp = level.path.length > 0 || new Set(among.map(({ page }) => page)).size > 1
  return (
    <Popover
      anchor={place}
      ignore={anchor instanceof Element ? anchor : null}
      placement="bottom-end"
      gap={4}
      width={256}
      title={title}
      onClose={close}
    >
      <div className="picker" onKeyDownCapture={onKeyDown}>
        <div className="picker-tools">
          <SearchField autoFocus value={query} onChange={setQuery} />
          <ToggleIconButton
            icon={grid ? '24.view.list' : '24.view.grid'}
            label={grid ? t('Show as list') : t('Show as grid')}
            pressed={false}
            onClick={() => {
              writeDeviceValue(LIST_VIEW_KEY, grid ? '1' : null)
              setGrid(!grid)
            }}
          />
        </div>
        {sources.length > 1 && (
          <div className="picker-source">
            <Select
              label={t('Library')}
              variant="ghost"
              value={source}
              options={sources}
              onChange={setSource}
            />
          </div>
        )}
        {onLevels && canGoUp && (
          <header className="picker-level">
            <IconButton
              icon="24.chevron.left"
              label={t('Back')}
              onClick={() => setLevel(parentLevel(level))}
            />
            <h3>{heading}</h3>
          </header>
        )}
        <div className="picker-scroll" role="menu" aria-label={title}>
          {folders.map((folder) => (
            <button
              key={folder.name + folder.level.page}
              type="button"
              role="menuitem"
              data-row=""
              className="picker-folder"
              onClick={() => setLevel(folder.level)}
            >
              <Icon name={isTop ? '16.page' : '16.folder'} />
              <span>{folder.name}</span>
              <Icon name="16.chevron.right" />
            </button>
          ))}
          {blocks.map((block, at) => (
            <LazyBlock
              key={block[0]?.id}
              eager={at === 0}
              height={grid ? Math.ceil(block.length / COLUMNS) * 80 : block.length * 48}
            >
              {() => (
                <div className="picker-items" data-grid={grid ? '' : undefined}>
                  {block.map(item)}
                </div>
              )}
            </LazyBlock>
          ))}
          {items.length + folders.length === 0 && (
            <p className="picker-none">
              {wanted ? t('No results for “{query}”', { query: wanted }) : t('No components yet')}
              {wanted && source === PREFERRED && (
                <Button variant="link" onClick={() => setSource(THIS_FILE)}>
                  {t('Search everywhere')}
                </Button>
              )}
            </p>
          )}
        </div>
      </div>
    </Popover>
  )
}
