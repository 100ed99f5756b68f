/*
 * Renders the social buttons of the toolbar and lets other code open the menu for new posts
 * through a counter in the UI state. The switches read their state from there too, while the
 * position of the context menu for safe areas is kept locally.
 */
import { type MouseEvent, useEffect, useRef, useState } from 'react'
import { ContextMenu, Icon, MenuButton, ToolButton, useT } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { componentForSlot } from '../../../registry.ts'
import { boardBrand } from '../../../social/board-brand.ts'
import { newPostEntries, runNewPostEntry } from './new-post.ts'
import { applySafeAreaMenuChoice, safeAreaAppearanceMenu, toggleSafeAreas } from './safe-area-appearance.ts'

declare module '../../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Increase this number to open the menu for new posts. */
    socialNewPostMenu?: number
  }
}

/**
 * The entries are passed as a function, so the board's brand is read when the menu asks for them
 * and not when the button renders. `runNewPostEntry` ignores ids that don't start with the prefix
 * for formats.
 */
export function NewPostButton({ placement }: { placement: 'top' | 'bottom' }) {
  const t = useT()
  const ed = useEditor()
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  return (
    <MenuButton
      label={t('New post')}
      tooltip
      className="social-new-post"
      placement={placement}
      disabled={viewOnly}
      entries={() => newPostEntries(boardBrand(ed))}
      onSelect={(id) => runNewPostEntry(ed, id)}
    >
      <Icon name="24.plus" />
    </MenuButton>
  )
}

/** The toolbar buttons for social media posts: a menu for new posts, and switches for the safe areas and the table. */
export function SocialToolbarButtons() {
  const t = useT()
  const ed = useEditor()
  // Safe areas count as shown while the setting is unset, whereas the table counts as hidden.
  const shown = useUi((ui) => ui.socialSafeAreas !== false)
  const table = useUi((ui) => ui.socialTable === true)
  const [at, setAt] = useState<{ x: number; y: number } | null>(null)
  const slot = useRef<HTMLDivElement>(null)
  const asked = useUi((ui) => ui.socialNewPostMenu ?? 0)
  // Starts at the current count, so requests from before mounting don't open the menu. If the
  // count is 3 at first, nothing happens until it becomes 4.
  const seen = useRef(asked)
  useEffect(() => {
    if (asked === seen.current) return
    seen.current = asked
    // Finds the button by the class name set in `NewPostButton`, so the two have to match.
    slot.current?.querySelector<HTMLButtonElement>('.social-new-post')?.click()
  }, [asked])
  const openLook = (event: MouseEvent) => {
    // Keeps the browser's own context menu from opening as well.
    event.preventDefault()
    setAt({ x: event.clientX, y: event.clientY })
  }
  return (
    <div ref={slot} className="social-slot">
      <NewPostButton placement="top" />
      <span onContextMenu={openLook}>
        <ToolButton
          icon="24.safe-area"
          label={t('Safe areas')}
          active={shown}
          onSelect={() => toggleSafeAreas(ed)}
        />
      </span>
      {componentForSlot('view.social-table') && (
        <ToolButton
          icon="24.view.list"
          label={t('Table')}
          active={table}
          onSelect={() => ed.ui.set({ socialTable: !table })}
        />
      )}
      {at && (
        <ContextMenu
          at={at}
          above
          label={t('Safe areas')}
          entries={safeAreaAppearanceMenu(ed)}
          onSelect={(id) => applySafeAreaMenuChoice(ed, id)}
          onClose={() => setAt(null)}
        />
      )}
    </div>
  )
}
