import type { MouseEvent, PointerEvent } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { Icon } from '../icons/Icon.tsx'

export interface StripTab {
  id: string
  kind: 'design' | 'prototype' | 'new-tab' | 'developer'
  /** The translated title. If the page has crashed or doesn't respond, the title says so. */
  title: string
  pinned?: boolean
  dirty?: boolean
  groupId?: string
  splitWith?: string
}

export interface TabProps {
  tab: StripTab
  active: boolean
  onActivate: () => void
  onClose: () => void
  onContextMenu: (at: { x: number; y: number }) => void
  onPointerDown?: (event: PointerEvent<HTMLElement>) => void
  /** How far the tab is shifted to make space for another tab that is being dragged past it, in px. */
  shift?: number
  dragging?: boolean
  hover?: boolean
  groupColor?: string
  /** Which half of a split view the tab shows. */
  split?: 'left' | 'right'
  /** Whether the tab belongs to the split view that is currently shown, even if the other half is the active tab. */
  splitFront?: boolean
  /** Whether a card with the full title appears on hover. Otherwise the browser's own tooltip shows it. */
  hasCard?: boolean
}

const TAB_ICONS = {
  prototype: '16.play',
  'new-tab': '16.page',
  developer: '16.component',
  design: '16.design',
} as const

const flagAttribute = (on: boolean | undefined) => (on ? '' : undefined)

export function Tab(props: TabProps) {
  const { tab, active, onActivate, onClose, onContextMenu, shift = 0, dragging } = props
  const t = useT()
  const pinned = tab.pinned === true
  const name = tab.dirty ? `${tab.title}, ${t(STRINGS.unsaved)}` : tab.title
  return (
    <div
      data-ds="Tab"
      className="ds-strip-tab"
      data-tab-id={tab.id}
      data-kind={tab.kind}
      role="tab"
      tabIndex={active ? 0 : -1}
      aria-selected={active}
      // Screen readers would otherwise add the label of the close button to the tab's name.
      aria-label={pinned ? t('Pinned tab: {tabTitle}', { tabTitle: tab.title }) : name}
      title={props.hasCard ? undefined : tab.title}
      data-dirty={flagAttribute(tab.dirty)}
      data-dragging={flagAttribute(dragging)}
      data-hover={flagAttribute(props.hover)}
      data-pinned={flagAttribute(pinned)}
      data-grouped={props.groupColor}
      data-split={props.split}
      data-split-front={flagAttribute(props.splitFront)}
      style={shift ? { translate: `${shift}px` } : undefined}
      onPointerDown={props.onPointerDown}
      onClick={onActivate}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return
        event.preventDefault()
        onActivate()
      }}
      onAuxClick={(event) => {
        if (event.button === 1) onClose()
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        onContextMenu({ x: event.clientX, y: event.clientY })
      }}
    >
      <Icon name={TAB_ICONS[tab.kind]} className="ds-strip-tab-icon" />
      {!pinned && (
        <span className="ds-strip-tab-title">
          <span>{tab.title}</span>
          {tab.dirty && <i className="ds-strip-tab-dot" role="img" aria-label={t(STRINGS.unsaved)} />}
          <CloseButton label={t('Close {title}', { title: tab.title })} onClose={onClose} />
        </span>
      )}
    </div>
  )
}

function CloseButton({ label, onClose }: { label: string; onClose: () => void }) {
  const stop = (event: MouseEvent) => event.stopPropagation()
  return (
    <button
      type="button"
      className="ds-strip-close"
      tabIndex={-1}
      aria-label={label}
      // Pressing the close button neither starts a drag nor activates the tab.
      onPointerDown={stop}
      onClick={(event) => {
        stop(event)
        onClose()
      }}
    >
      <Icon name="24.close.small" />
    </button>
  )
}
