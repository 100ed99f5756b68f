import { type MouseEvent, useRef, useState } from 'react'
import { ContextMenu, focusOpener, IconButton, RailItem, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { MAIN_MENU_WIDTH, mainMenu, runMenuItem } from '../../menus/index.ts'

/** A menu that hangs below the button that toggles it. */
function useMainMenu() {
  const t = useT()
  const ed = useEditor()
  const button = useRef<HTMLButtonElement>(null)
  const [at, setAt] = useState<{ x: number; y: number } | null>(null)
  /** The keyboard goes back to the button of whoever came by keys, else to the canvas. */
  const opener = useRef<HTMLElement | null>(null)
  const close = () => {
    setAt(null)
    focusOpener(opener.current)
  }
  const toggle = ({ detail }: MouseEvent) => {
    opener.current = detail === 0 ? button.current : ed.canvas
    if (at) return close()
    const box = button.current?.getBoundingClientRect()
    // the strip's button reaches to the window's edge, what shows of it doesn't
    if (box) setAt({ x: Math.max(4, box.left), y: box.bottom + 4 })
  }
  const run = (id: string) => {
    if (runMenuItem(ed, id) && !id.startsWith('view.toggle')) ed.focusCanvas()
  }
  const menu = at && (
    <ContextMenu
      at={at}
      entries={mainMenu(ed)}
      label={t('Main menu')}
      minWidth={MAIN_MENU_WIDTH}
      ignore={button}
      onSelect={run}
      onClose={close}
    />
  )
  return { button, open: at !== null, toggle, menu }
}

/** The main menu's place on the navigation strip. */
export function MainMenu() {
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

/** The same where there is no rail. */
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
