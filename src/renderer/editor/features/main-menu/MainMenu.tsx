import { type MouseEvent, useRef, useState } from 'react'
import { ContextMenu, IconButton, RailItem, restoreFocusIfLost, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { createMainMenu, MAIN_MENU_WIDTH, runMenuItem } from '../../menus/index.ts'

/** Provides the main menu, and the state of the button below which it opens. */
function useMainMenu() {
  const t = useT()
  const ed = useEditor()
  const button = useRef<HTMLButtonElement>(null)
  const [at, setAt] = useState<{ x: number; y: number } | null>(null)
  /**
   * The element that gets the focus when the menu closes: the button if it was pressed with the keyboard, otherwise the
   * canvas.
   */
  const opener = useRef<HTMLElement | null>(null)
  const close = () => {
    setAt(null)
    restoreFocusIfLost(opener.current)
  }
  const toggle = ({ detail }: MouseEvent) => {
    opener.current = detail === 0 ? button.current : ed.canvas
    if (at) return close()
    const box = button.current?.getBoundingClientRect()
    // the button in the navigation strip extends to the window's edge, but the menu should keep a distance of 4 px
    if (box) setAt({ x: Math.max(4, box.left), y: box.bottom + 4 })
  }
  const run = (id: string) => {
    if (runMenuItem(ed, id) && !id.startsWith('view.toggle')) ed.focusCanvas()
  }
  const menu = at && (
    <ContextMenu
      at={at}
      entries={createMainMenu(ed)}
      label={t('Main menu')}
      minWidth={MAIN_MENU_WIDTH}
      ignore={button}
      onSelect={run}
      onClose={close}
    />
  )
  return { button, open: at !== null, toggle, menu }
}

/** The main menu's button in the vertical navigation strip. */
export function MainMenuRailItem() {
  const t = useT()
  const { button, open, toggle, menu } = useMainMenu()
  return (
    <>
      <RailItem
        ref={button}
        compact
        icon="24.mirelo"
        label={t('Main menu')}
        active={open}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={toggle}
      />
      {menu}
    </>
  )
}

/** The main menu's button for toolbars, which are used where the vertical navigation strip isn't shown. */
export function MainMenuButton() {
  const t = useT()
  const { button, open, toggle, menu } = useMainMenu()
  return (
    <>
      <IconButton
        ref={button}
        size="large"
        icon="24.mirelo"
        label={t('Main menu')}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={toggle}
      />
      {menu}
    </>
  )
}
