/*
 * Lets the user search, filter, preview and pick a font in a popover. The filter and the query
 * determine `shown`, and all row indexes refer to this list. The search field keeps the focus,
 * while `onKeyDown` moves the highlighted row and handles picking. Hovering or moving to a row
 * schedules a preview, and a pick cancels the scheduled one before it calls `onPick`. The styles
 * of a family open in a separate menu, which uses the same `preview` and `pick` with an exact
 * style.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { closestStyleName } from '../../../../shared/fonts/match.ts'
import {
  Button,
  Icon,
  MenuButton,
  Popover,
  SearchField,
  shrinkableListStyle,
  useT,
  VirtualList,
} from '../../../design/index.ts'
import { fonts } from '../../fonts/index.ts'
import { FontRow, FontStylesMenu } from './FontRow.tsx'
import {
  ALL_FONTS,
  type FileFamilies,
  FONT_FILTERS,
  type FontFamilyEntry,
  type FontName,
  filterFamilies,
  fontFilterMenuEntries,
} from './font-families.ts'
import './type.css'
import { getFontUploader, useUploadedFamilies } from './uploaded-fonts.ts'

export interface FontPickerProps {
  anchor: Element
  family: string | null
  style: string | null
  list: FontFamilyEntry[] | null
  fileFamilies: () => FileFamilies
  onPreview?: (font: FontName | null) => void
  onPick: (font: FontName) => void
  onClose: () => void
}

const ROW_HEIGHT = 32
/**
 * Three results give a height of 3 × 32 + 8 = 104. From 11 results on it stays at 11 × 32 + 8 =
 * 360 and the list scrolls.
 */
const MAX_VISIBLE_ROWS = 11
/**
 * How long the pointer must stay on a font before it is previewed, so that moving down the list doesn't preview every
 * font.
 */
const PREVIEW_DELAY_MS = 60
/**
 * Kept outside of the component, so the picker opens with the filter that was chosen last.
 */
let lastFilter: string = ALL_FONTS

/** Popover for choosing a font. It shows the name of each family in the family's own font. */
export function FontPicker(props: FontPickerProps) {
  const { anchor, family, style, list, fileFamilies, onPreview, onPick, onClose } = props
  const t = useT()
  const [query, setQuery] = useState('')
  const [filter, setFilter] = useState(lastFilter)
  // React calls `fileFamilies` once for the initial state. The fonts of the file therefore stay
  // the same while the picker is open, even if previews change the text.
  const [inFile] = useState(fileFamilies)
  const uploaded = useUploadedFamilies(list, filter === 'uploaded')
  // Uploaded fonts have their own list, so for them only the query filters.
  const shown = useMemo(
    () =>
      filter === 'uploaded'
        ? filterFamilies(uploaded, ALL_FONTS, query)
        : filterFamilies(list ?? [], filter, query, inFile),
    [list, uploaded, filter, query, inFile],
  )
  const upload = filter === 'uploaded' ? getFontUploader() : null
  // Index of the current font, or -1 if the filter hides it or the family is mixed. Upper and
  // lower case don't matter.
  const at = shown.findIndex((each) => each.family.toLowerCase() === family?.toLowerCase())
  // Family highlighted with the arrow keys. It is stored by name because its index changes with
  // each search.
  const [active, setActive] = useState<string | null>(null)
  const activeAt = shown.findIndex((each) => each.family === active)
  // scroll to the first result of a search, otherwise to the current font
  const inView = activeAt >= 0 ? activeAt : query ? 0 : at
  // A change of the query creates a new object even if the index stays 0, so the list is asked to
  // scroll again.
  const scrollTo = useMemo(() => ({ index: inView }), [inView, query])
  const [styles, setStyles] = useState<{ family: FontFamilyEntry; anchor: Element } | null>(null)
  const body = useRef<HTMLDivElement>(null)

  const pending = useRef<ReturnType<typeof setTimeout>>(undefined)
  const previewed = useRef<string | null>(null)
  // Without an exact style, takes the family's style closest to the one the text had when the
  // picker opened. `nearest` tells the receiver that the user didn't choose this style.
  const fontOf = ({ family, styles }: FontFamilyEntry, exact?: string): FontName =>
    exact
      ? { family, style: exact }
      : { family, style: closestStyleName(styles, style ?? 'Regular'), nearest: true }
  // Schedules a preview of a font, or the end of the preview for null. Each call replaces the one
  // that is waiting. Ending is delayed too, so moving quickly from the list to the styles menu
  // doesn't show the original font in between.
  const preview = (entry: FontFamilyEntry | null, exact?: string) => {
    clearTimeout(pending.current)
    if (!onPreview) return
    const name = entry && `${entry.family}\n${exact ?? ''}`
    // Returning to the font that is already previewed only cancels the waiting change.
    if (name === previewed.current) return
    pending.current = setTimeout(() => {
      previewed.current = name
      onPreview(entry && fontOf(entry, exact))
    }, PREVIEW_DELAY_MS)
  }
  // A preview must not start after the picker has closed.
  useEffect(() => () => clearTimeout(pending.current), [])

  const pick = (entry: FontFamilyEntry, exact?: string) => {
    // Otherwise a waiting preview could run after the pick and replace the picked font.
    clearTimeout(pending.current)
    onPick(fontOf(entry, exact))
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // While the styles menu is open, the keys belong to that menu. During text composition they
    // belong to the input method.
    if (event.nativeEvent.isComposing || styles) return
    const move = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const current = shown[activeAt]
    if (move) {
      // Without a highlighted row, a search starts before its first result, so the down arrow goes
      // to index 0. Otherwise the keys start from the current font: from index 4, down goes to 5.
      const from = activeAt >= 0 ? activeAt : query ? -1 : at
      // Stops at both ends of the list. If the list is empty, the index is -1 and there is no next
      // font.
      const next = shown[Math.min(shown.length - 1, Math.max(0, from + move))]
      if (next) {
        setActive(next.family)
        preview(next)
      }
    } else if (event.key === 'Enter' && (current ?? (query && shown[0]))) pick(current ?? shown[0]!)
    else if (event.key === 'ArrowRight' && current && current.styles.length > 1) {
      // `JSON.stringify` puts the family name in quotes for the selector. The row may be missing,
      // because the virtual list doesn't render all rows.
      const row = body.current?.querySelector(`[data-family=${JSON.stringify(current.family)}]`)
      if (row) setStyles({ family: current, anchor: row })
    } else return
    // Only handled keys get here, so the others still type or move the caret in the search field.
    event.preventDefault()
    event.stopPropagation()
  }
  const filterLabel = FONT_FILTERS.find(({ value }) => value === filter)?.label ?? 'All fonts'
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      title={t('Fonts')}
      reserveHeight={440}
      onClose={onClose}
    >
      <div
        ref={body}
        className="font-picker"
        onKeyDownCapture={onKeyDown}
        // keep the focus in the search field when the user clicks between rows
        onMouseDown={(event) => {
          if (!(event.target as Element).closest('input, button')) event.preventDefault()
        }}
      >
        <div className="font-picker-head">
          <SearchField autoFocus value={query} onChange={setQuery} placeholder={t('Search fonts')} />
          <MenuButton
            className="font-filter"
            label={t('Show fonts')}
            entries={fontFilterMenuEntries(fonts.scope()?.orgName ?? null).map((entry) =>
              typeof entry === 'object' && 'id' in entry ? { ...entry, checked: entry.id === filter } : entry,
            )}
            onSelect={(id) => {
              lastFilter = id
              setFilter(id)
            }}
          >
            <span>{t(filterLabel)}</span>
            <Icon name="16.chevron.down" />
          </MenuButton>
        </div>
        {shown.length > 0 ? (
          <div
            role="listbox"
            aria-label={t('Fonts')}
            className="font-rows"
            style={shrinkableListStyle(Math.min(MAX_VISIBLE_ROWS, shown.length) * ROW_HEIGHT + 8)}
            onPointerLeave={() => preview(null)}
          >
            <VirtualList
              count={shown.length}
              rowHeight={ROW_HEIGHT}
              scrollToIndex={scrollTo}
              renderRow={(index) => {
                const entry = shown[index]
                return (
                  entry && (
                    <FontRow
                      family={entry}
                      current={index === at}
                      active={entry.family === active}
                      stylesOpen={styles?.family === entry}
                      onHover={() => preview(entry)}
                      onPick={() => pick(entry)}
                      onStyles={(row) =>
                        setStyles(styles?.family === entry ? null : { family: entry, anchor: row })
                      }
                    />
                  )
                )
              }}
            />
          </div>
        ) : (
          <p className="font-none">
            {list === null
              ? t('Loading fonts…')
              : query
                ? t('No fonts match “{query}”', { query })
                : filter === 'uploaded'
                  ? t('Fonts you upload show here, and in every file you open')
                  : t('No fonts here')}
          </p>
        )}
        {upload && (
          <div className="font-upload">
            <Button onClick={upload}>{t('Upload font')}</Button>
          </div>
        )}
        {styles && (
          <FontStylesMenu
            family={styles.family}
            anchor={styles.anchor}
            current={styles.family.family === family ? style : null}
            onHover={(exact) => preview(styles.family, exact)}
            onPick={(exact) => pick(styles.family, exact)}
            onClose={() => setStyles(null)}
          />
        )}
      </div>
    </Popover>
  )
}
