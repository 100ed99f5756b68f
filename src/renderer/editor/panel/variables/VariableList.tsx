/*
 * Turns variables, styles and literal choices into one searchable menu, shown as rows or, for
 * colours, as a grid of tiles. The sources are filtered into lines, some of which are headings,
 * and the items in these lines are then indexed separately for the keyboard. Clicks and Enter both
 * end in `pick`, which first has the item brought into the file and then calls the callback for
 * its kind. The focus stays in the search field, so the highlighted item is state of the list and
 * not the focused element.
 */
import { type KeyboardEvent, type ReactNode, useMemo, useRef, useState } from 'react'
import { rgbToHex } from '../../../../shared/design/color.ts'
import { formatSizeAndLineHeight } from '../../../../shared/styles/styles.ts'
import { formatVariableValue } from '../../../../shared/variables/format.ts'
import { splitName } from '../../../../shared/variables/names.ts'
import {
  Button,
  Icon,
  SearchField,
  Spinner,
  Swatch,
  shrinkableListStyle,
  ToggleIconButton,
  tooltipProps,
  useT,
  VirtualList,
} from '../../../design/index.ts'
import type { EditorVariable, StyleRecord } from '../../variables/variable-index.ts'
import { isColor, StyleIcon, VariableIcon } from './asset-icons.tsx'
import {
  type AssetFilter,
  assetListLines,
  indexAfterArrowKey,
  itemPositions,
  type ListItem,
} from './asset-list.ts'
import { useAssetImport, useAssetSources } from './asset-sources.ts'
import './variables.css'
import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'

export interface VariableListProps extends AssetFilter {
  /**
   * Id of the variable to show as checked. `currentStyle` does the same for styles.
   */
  current?: string | null
  /** Id of the layer for which the variables' values are shown, because values depend on the layer's modes. */
  consumer?: string
  /**
   * Gets the variable that the import hands over, which is why it may be called later than the
   * click.
   */
  onPick?: (variable: EditorVariable) => void
  currentStyle?: string | null
  onPickStyle?: (style: StyleRecord) => void
  footer?: ReactNode
  label: string
  /** Message to show instead of an empty list. */
  stylesTab?: string
  /** Opens the libraries. An empty list offers this as a link. */
  onBrowse?: () => void
  /**
   * Called after every completed pick, also that of a literal, so that the owner can close the
   * list.
   */
  onDone?: () => void
}

/**
 * Applies to every line, including headings and lines of tiles, because the virtual list gets one
 * height for all and the height of the box is calculated from it.
 */
const ROW_HEIGHT = 28
/**
 * Equals 13 lines of 28. With the extra 8 that the box adds, 12 lines give 344, while 13 would
 * give 372 and are cut to 364, so the list scrolls from there on.
 */
const MAX_LIST_HEIGHT = 364
const GRID_KEY = 'mirelo.variableGrid'

/**
 * A device without a stored value gets the list, because nothing but '1' means grid.
 */
const isGridPreferred = (): boolean => readDeviceValue(GRID_KEY) === '1'
const saveGridPreference = (on: boolean) => writeDeviceValue(GRID_KEY, on ? '1' : '0')

/**
 * List of variables and styles to choose from. The user can type to search, and choose with the arrow keys and Enter.
 */
export function VariableList(props: VariableListProps) {
  const { types, scope, styleKind, literals, except, current, currentStyle, onDone, footer, onBrowse } = props
  const t = useT()
  const { sources, valueOf } = useAssetSources(props.consumer)
  const [query, setQuery] = useState('')
  // Passed as a function, so that storage is read on the first render and not on each one.
  const [grid, setGrid] = useState(isGridPreferred)
  // Without colours there is no button for the grid, so a stored grid preference must not count
  // either. This is why `lines` is built with `grid && colors`.
  const colors = types.includes('COLOR') || styleKind === 'FILL'
  // `types` is compared by its joined content, because callers may pass a new array on each
  // render. `literals` and `except` are compared by identity, so a new array or object there
  // builds the lines again.
  const lines = useMemo(
    () => assetListLines(sources, { types, scope, styleKind, literals, except }, query, grid && colors),
    [sources, types.join(), scope, styleKind, literals, except, query, grid, colors],
  )
  // Positions of the items alone, each with the index of its line. Arrow keys count in places and
  // skip headings, but scrolling needs `line`. The two indexes must not be mixed up.
  const places = useMemo(() => itemPositions(lines), [lines])
  const checked = (item: ListItem) =>
    item.kind === 'literal'
      ? item.choice.checked
      : item.id === (item.kind === 'style' ? currentStyle : current)
  // An id and not an index, because typing changes the positions. If the search removes the item,
  // `activeAt` becomes -1 and nothing is highlighted.
  const [active, setActive] = useState<string | null>(null)
  const activeAt = places.findIndex(({ item }) => item.id === active)
  const start = places.findIndex(({ item }) => checked(item))
  const box = useRef<HTMLDivElement>(null)

  const { coming, bring } = useAssetImport()
  // Continues with `found` instead of `item`, because an item from a library is first copied into
  // the file. Until the callback runs, nothing is picked and the list stays open.
  const pick = (item: ListItem) =>
    bring(item, (found) => {
      if (found.kind === 'literal') found.choice.run()
      else if (found.kind === 'style') props.onPickStyle?.(found.style)
      else props.onPick?.(found.variable)
      onDone?.()
    })
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes text, arrow keys and Enter belong to it.
    if (event.nativeEvent.isComposing || places.length === 0) return
    // Without a query, the first arrow key moves on from the checked item. With a query, it
    // doesn't, because the user is now looking at search results.
    const next = indexAfterArrowKey(places, activeAt < 0 && !query ? start : activeAt, event.key)
    if (next !== null) {
      setActive(places[next]?.item.id ?? null)
    } else if (event.key === 'Enter' && (event.target as Element).tagName === 'INPUT') {
      // After typing, Enter picks the first result even if none is highlighted. Without a query
      // the index stays -1, so Enter picks nothing until an arrow key was used. The check for
      // INPUT leaves Enter on a focused button to that button.
      const item = places[activeAt < 0 && query ? 0 : activeAt]?.item
      if (item) pick(item)
    } else return
    // Reached only for handled keys. As this runs in the capture phase, stopping the event keeps
    // it from the search field, while other keys return above and are typed as usual.
    event.preventDefault()
    event.stopPropagation()
  }
  const shown = { valueOf, active, coming, checked, pick }
  const some = lines.length > 0
  return (
    // the list handles arrow keys and Enter, although the search field has the focus
    <div ref={box} className="variable-list" onKeyDownCapture={onKeyDown}>
      <div className="variable-search">
        <SearchField autoFocus value={query} onChange={setQuery} className="variable-search-field" />
        {colors && (
          <ToggleIconButton
            icon={grid ? '24.view.list' : '24.view.grid'}
            label={grid ? t('Show as list') : t('Show as grid')}
            pressed={false}
            onClick={() => {
              // Both calls use the `grid` of this render, so the stored and the shown state agree.
              saveGridPreference(!grid)
              setGrid(!grid)
            }}
          />
        )}
      </div>
      {some ? (
        <div
          role="menu"
          aria-label={props.label}
          className="variable-rows"
          style={shrinkableListStyle(Math.min(MAX_LIST_HEIGHT, lines.length * ROW_HEIGHT + 8))}
        >
          <VirtualList
            count={lines.length}
            rowHeight={ROW_HEIGHT}
            scrollToIndex={places[activeAt < 0 ? start : activeAt]?.line}
            renderRow={(at) => {
              const line = lines[at]
              if (!line) return null
              // The kind of a line is told by its members: `library` and `head` mark headings, and
              // what remains has items.
              if ('library' in line)
                return (
                  <div className="variable-library">
                    <Icon name="16.library" />
                    <span>{line.library}</span>
                  </div>
                )
              if ('head' in line)
                return (
                  <div className="variable-head">
                    <span>{line.head}</span>
                    {line.head && line.group && <i>/</i>}
                    {line.group}
                  </div>
                )
              return line.tiles ? (
                <div className="variable-tiles">
                  {line.items.map((item) => (
                    <VariableListTile key={item.id} item={item} {...shown} />
                  ))}
                </div>
              ) : (
                line.items.map((item) => <VariableListRow key={item.id} item={item} {...shown} />)
              )
            }}
          />
        </div>
      ) : (
        <p className="variable-none">
          {query
            ? t('No results for “{query}”', { query })
            : (props.stylesTab ?? t('No variables of this kind yet'))}
          {!query && onBrowse && (
            <Button variant="link" onClick={onBrowse}>
              {t('Browse libraries')}
            </Button>
          )}
        </p>
      )}
      {footer && <footer className="variable-footer">{footer}</footer>}
    </div>
  )
}

interface ItemProps {
  item: ListItem
  valueOf: (variable: EditorVariable) => unknown
  active: string | null
  /** Id of the item that is being copied from its library into the file. */
  coming: string | null
  checked: (item: ListItem) => boolean
  pick: (item: ListItem) => void
}

const itemName = (item: ListItem): string =>
  item.kind === 'literal' ? item.choice.label : item.kind === 'style' ? item.style.name : item.variable.name

/** Returns the button properties that rows and tiles have in common. */
function itemButtonProps({ item, active, coming, checked, pick }: ItemProps) {
  // The full name, with its groups, goes into the data attributes, while rows show just the last
  // part.
  const full = itemName(item)
  const remote =
    item.kind === 'literal' ? undefined : (item.kind === 'style' ? item.style : item.variable).remote
  // `undefined` leaves an attribute out, whereas `aria-checked` is also written when false. The
  // tab index of -1 keeps items out of the tab order, as the keyboard reaches them through
  // `active`.
  return {
    type: 'button' as const,
    role: 'menuitemradio',
    'aria-checked': checked(item),
    'aria-busy': coming === item.id || undefined,
    tabIndex: -1,
    'data-active': active === item.id ? '' : undefined,
    'data-variable': item.kind === 'variable' ? full : undefined,
    'data-style': item.kind === 'style' ? full : undefined,
    'data-library': remote?.libraryName,
    onClick: () => pick(item),
  }
}

function VariableListRow(props: ItemProps) {
  const { item, coming, checked, valueOf } = props
  // Styles and literals have no variable to resolve. They don't show this value, so null is
  // enough.
  const value = item.kind === 'variable' ? valueOf(item.variable) : null
  return (
    <button className="variable-row" {...itemButtonProps(props)}>
      <span className="variable-check">
        {coming === item.id ? <Spinner /> : checked(item) && <Icon name="16.check" />}
      </span>
      {item.kind === 'variable' && <VariableIcon type={item.variable.type} value={value} />}
      {item.kind === 'style' && <StyleIcon style={item.style} />}
      <span className="variable-name">{splitName(itemName(item)).leaf}</span>
      {item.kind === 'variable' && item.variable.type !== 'COLOR' && (
        <span className="variable-value">{formatVariableValue(item.variable.type, value)}</span>
      )}
      {item.kind === 'style' && item.style.kind === 'TEXT' && (
        <span className="variable-value">{formatSizeAndLineHeight(item.style.node as never)}</span>
      )}
    </button>
  )
}

function VariableListTile(props: ItemProps) {
  const { item, valueOf } = props
  // Anything that isn't a colour, literals included, gets an opaque white swatch. For a colour,
  // alpha 0.5 becomes an opacity of 50, and a missing alpha counts as 1.
  const value = item.kind === 'variable' ? valueOf(item.variable) : null
  // A tile has no text, so the full name labels it for screen readers and the tooltip shows the
  // last part.
  const full = itemName(item)
  return (
    <button
      className="variable-tile"
      aria-label={full}
      {...itemButtonProps(props)}
      {...tooltipProps(splitName(full).leaf)}
    >
      {item.kind === 'style' ? (
        <StyleIcon style={item.style} />
      ) : (
        <Swatch
          size={16}
          color={isColor(value) ? rgbToHex(value) : '#ffffff'}
          opacity={isColor(value) ? (value.a ?? 1) * 100 : 100}
        />
      )}
    </button>
  )
}
