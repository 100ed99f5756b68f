/*
 * Renders one family in the font picker's list, and the menu with that family's styles. A click on
 * the row picks the family, while its arrow button passes the row to `onStyles`, which becomes the
 * menu's `anchor`. The menu measures itself and the row to find its position, and stays hidden
 * until then. It listens on the window to close itself, and reports hovered and clicked styles to
 * the picker, which handles previews and picks.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Icon, IconButton, Portal, useT } from '../../../design/index.ts'
import type { FontFamilyEntry } from './font-families.ts'
import { usePreviewFontFamily } from './font-previews.ts'

const INTERFACE_FONT = 'var(--ds-font-family, inherit)'

interface FontRowProps {
  family: FontFamilyEntry
  /**
   * Whether this is the font of the text, shown by the check mark. `active` is only the highlight
   * of the arrow keys.
   */
  current: boolean
  active: boolean
  stylesOpen: boolean
  onHover: () => void
  onPick: () => void
  onStyles: (row: Element) => void
}

export function FontRow({
  family,
  current: isCurrent,
  active: isHighlighted,
  stylesOpen,
  onHover,
  onPick,
  onStyles: onOpenStyles,
}: FontRowProps) {
  const t = useT()
  // Undefined shows a placeholder instead of the name. Any other empty value shows the name in the
  // interface font.
  const css = usePreviewFontFamily(family)
  const row = useRef<HTMLDivElement>(null)
  return (
    <div
      ref={row}
      role="option"
      aria-selected={isCurrent}
      tabIndex={-1}
      className="font-row"
      data-active={isHighlighted || stylesOpen ? '' : undefined}
      data-family={family.family}
      onPointerEnter={onHover}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onPick}
      onKeyDown={() => {}}
    >
      <span className="font-check">{isCurrent && <Icon name="16.check" />}</span>
      {css === undefined ? (
        <span className="font-loading" role="img" aria-label={family.family} />
      ) : (
        <span className="font-name" style={css ? { fontFamily: `${css}, ${INTERFACE_FONT}` } : undefined}>
          {family.family}
        </span>
      )}
      {family.styles.length > 1 && (
        <IconButton
          icon="24.chevron.right"
          tone="secondary"
          tooltip={false}
          tabIndex={-1}
          label={t('{family} styles', { family: family.family })}
          aria-haspopup="menu"
          aria-expanded={stylesOpen}
          onClick={(event) => {
            // Otherwise the click would reach the row and pick the family.
            event.stopPropagation()
            if (row.current) onOpenStyles(row.current)
          }}
        />
      )}
    </div>
  )
}

interface StylesMenuProps {
  family: FontFamilyEntry
  anchor: Element
  current: string | null
  onHover: (style: string) => void
  onPick: (style: string) => void
  onClose: () => void
}

const WINDOW_MARGIN = 8
const MENU_GAP = 4
/**
 * Used only if the menu's height can't be measured or is 0.
 */
const ESTIMATED_HEIGHT = 200

/** Menu with the styles of one font family, next to the list of families. */
export function FontStylesMenu({
  family,
  anchor,
  current: currentStyle,
  onHover,
  onPick,
  onClose,
}: StylesMenuProps) {
  const t = useT()
  const menu = useRef<HTMLDivElement>(null)
  const [at, setAt] = useState<{ left: number; top: number } | null>(null)
  const preview = usePreviewFontFamily(family)
  // For Google and shared fonts, the style names stay in the interface font.
  const inFace = family.source !== 'google' && family.source !== 'shared' && preview
  // Keeps the first face of each style name, because the name is also the React key and the value
  // given to `onPick`.
  const faces = family.faces.filter(
    (face, index, all) => all.findIndex(({ style }) => style === face.style) === index,
  )
  // Runs before the browser paints, so the menu doesn't appear in a wrong place first.
  useLayoutEffect(() => {
    const row = anchor.getBoundingClientRect()
    const picker = anchor.closest('[data-ds="Popover"]')?.getBoundingClientRect()
    const height = menu.current?.offsetHeight || ESTIMATED_HEIGHT
    // Keeps the menu inside the window. In a window 800 pixels high, a menu of 300 can start at
    // 492 at the lowest, so a row at 600 gets 492 instead of 592. If the menu is taller than the
    // window, the top margin wins.
    const lowest = window.innerHeight - WINDOW_MARGIN - height
    setAt({
      left: (picker ?? row).right + MENU_GAP,
      top: Math.max(WINDOW_MARGIN, Math.min(row.top - WINDOW_MARGIN, lowest)),
    })
  }, [anchor])
  // The listeners below are added once per anchor, and this ref lets them call the latest
  // `onClose`.
  const close = useRef(onClose)
  close.current = onClose
  useEffect(() => {
    // One signal removes both listeners.
    const stop = new AbortController()
    const options = { capture: true, signal: stop.signal }
    window.addEventListener(
      'pointerdown',
      ({ target }) => {
        // Presses on the row are ignored, because its arrow button closes the menu itself. If the
        // press closed it first, the click that follows would open it again.
        if (!menu.current?.contains(target as Node) && !anchor.contains(target as Node)) close.current()
      },
      options,
    )
    // this runs before the font picker's own listener, so the key closes only the menu
    window.addEventListener(
      'keydown',
      (event) => {
        // The left arrow closes the menu, as the right arrow opens it in the picker.
        if (event.key !== 'Escape' && event.key !== 'ArrowLeft') return
        event.preventDefault()
        event.stopPropagation()
        close.current()
      },
      options,
    )
    return () => stop.abort()
  }, [anchor])
  return (
    <Portal anchor={anchor}>
      <div
        ref={menu}
        role="menu"
        aria-label={t('{family} styles', { family: family.family })}
        className="font-styles"
        // keep the focus in the font picker's search field
        onMouseDown={(event) => event.preventDefault()}
        style={{ ...at, visibility: at ? undefined : 'hidden' }}
      >
        {faces.map((face) => (
          <button
            key={face.style}
            type="button"
            role="menuitemradio"
            aria-checked={face.style === currentStyle}
            onPointerEnter={() => onHover(face.style)}
            onClick={() => onPick(face.style)}
          >
            <span className="font-check">{face.style === currentStyle && <Icon name="16.check" />}</span>
            <span
              style={
                inFace
                  ? {
                      fontFamily: `${preview}, ${INTERFACE_FONT}`,
                      fontWeight: face.weight,
                      fontStyle: face.italic ? 'italic' : undefined,
                    }
                  : undefined
              }
            >
              {face.style}
            </span>
          </button>
        ))}
      </div>
    </Portal>
  )
}
