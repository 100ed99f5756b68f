import { type RefObject, useEffect, useRef } from 'react'
import type { CommonBridge } from '../../../shared/bridge.ts'
import { Portal } from '../overlay/portal.tsx'
import { useDismiss } from '../overlay/use-dismiss.ts'
import { MenuPanel, type MenuPanelProps } from './MenuPanel.tsx'
import { toNativeTemplate } from './menu-entries.ts'

export interface ContextMenuProps
  extends Omit<MenuPanelProps, 'onBack' | 'parent' | 'focus' | 'submenu' | 'edges'> {
  /**
   * `native` shows a menu of the operating system, if the application supports that. Otherwise the page draws the menu.
   */
  renderer?: 'dom' | 'native'
  /**
   * The button that opened the menu. Pressing this button doesn't dismiss the menu, because the button's click handler
   * already closes it.
   */
  ignore?: Element | RefObject<Element | null> | null
}

const getNativeMenuPopup = () => (window as { quorix?: Partial<CommonBridge> }).quorix?.menu?.popup

/**
 * A menu at a point of the page. It is open as long as the parent component renders it, so the parent must stop
 * rendering it when `onClose` is called.
 */
export function ContextMenu({ renderer = 'dom', ignore, ...props }: ContextMenuProps) {
  const popup = renderer === 'native' ? getNativeMenuPopup() : undefined
  if (popup) return <NativeMenu popup={popup} {...props} />
  if (props.static) return <MenuPanel {...props} onSelect={createSelectHandler(props)} />
  return (
    // Menus are dark in every theme.
    <Portal theme="dark">
      <FloatingMenu ignore={ignore} {...props} />
    </Portal>
  )
}

const createSelectHandler =
  ({ onSelect, onClose }: Pick<ContextMenuProps, 'onSelect' | 'onClose'>) =>
  (id: string) => {
    onSelect(id)
    onClose()
  }

function FloatingMenu({ ignore, ...props }: Omit<ContextMenuProps, 'renderer'>) {
  const inside = useRef<HTMLDivElement>(null)
  useDismiss(inside, props.onClose, {
    ignore,
    wheel: true,
    blur: true,
    resize: true,
    escape: false,
    menu: true,
  })
  return (
    <div ref={inside} style={{ display: 'contents' }}>
      <MenuPanel {...props} onSelect={createSelectHandler(props)} />
    </div>
  )
}

function NativeMenu({
  popup,
  ...props
}: Omit<ContextMenuProps, 'renderer'> & { popup: CommonBridge['menu']['popup'] }) {
  const latest = useRef(props)
  latest.current = props
  useEffect(() => {
    let shown = true
    const { entries, at } = latest.current
    popup(toNativeTemplate(entries), { x: at.x, y: at.y })
      .catch(() => null)
      .then((id) => {
        if (!shown) return
        if (id) latest.current.onSelect(id)
        latest.current.onClose()
      })
    return () => {
      shown = false
    }
  }, [popup])
  return null
}
