import { useEffect, useRef } from 'react'
import { ContextMenu, Icon, tooltipProps, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { followLink } from '../../links/follow-link.ts'
import { usableLinksOf } from './buttons.ts'
import './canvas-chrome.css'
import './ui.ts'

const HOVER_MARGIN = 6
const HIDE_MS = 250
/** Distance between a link and the chip below it, and between the pointer and the menu. In px. */
const GAP = 4

/** The menu that opens when the user clicks a button on the canvas that has several links. */
export function ButtonLinksMenu() {
  const t = useT()
  const ed = useEditor()
  const menu = useUi((ui) => ui.buttonMenu)
  const links = menu ? usableLinksOf(ed, menu.button) : []
  if (!menu || links.length === 0) return null
  const close = () => ed.ui.set({ buttonMenu: null })
  return (
    <ContextMenu
      context
      label={t('Links')}
      at={{ x: menu.x + GAP, y: menu.y, flipX: menu.x - GAP }}
      entries={links.map(({ index, label }) => ({ id: `link:${index}`, label }))}
      onSelect={(id) => {
        const chosen = links.find(({ index }) => id === `link:${index}`)
        close()
        if (chosen) followLink(ed, chosen.target)
      }}
      onClose={close}
    />
  )
}

/** The chip below a text link on the canvas while the pointer is over the link. It names the target and opens it. */
export function HoveredLinkChip() {
  const ed = useEditor()
  const link = useUi((ui) => ui.canvasLink)
  const chip = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (!link) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const near = (event: PointerEvent) => {
      clearTimeout(timer)
      const own = chip.current?.getBoundingClientRect()
      if (!own) return
      const { clientX: x, clientY: y } = event
      const inside = (left: number, top: number, right: number, bottom: number, margin = HOVER_MARGIN) =>
        x >= left - margin && x <= right + margin && y >= top - margin && y <= bottom + margin
      const [right, bottom] = [link.x + link.width, link.y + link.height]
      const reached =
        inside(link.x, link.y, right, bottom) ||
        inside(own.left, own.top, own.right, own.bottom) ||
        inside(Math.min(link.x, own.left), link.y, Math.max(right, own.right), own.bottom, 0)
      if (!reached) timer = setTimeout(() => ed.ui.set({ canvasLink: null }), HIDE_MS)
    }
    window.addEventListener('pointermove', near)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('pointermove', near)
    }
  }, [ed, link])
  if (!link) return null
  const { target, label, x, y, height } = link
  return (
    <button
      ref={chip}
      type="button"
      className="link-chip"
      style={{ left: x, top: y + height + GAP }}
      {...tooltipProps(target.kind === 'url' ? target.url : label)}
      onClick={() => {
        ed.ui.set({ canvasLink: null })
        followLink(ed, target)
      }}
    >
      <Icon name={target.kind === 'url' ? '24.external' : '24.link'} />
      <span>{label}</span>
    </button>
  )
}
