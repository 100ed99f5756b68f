import type { MouseEvent, PointerEvent } from 'react'
import { STRINGS } from '../../../shared/design/strings.ts'
import { useT } from '../../boot/locale.ts'
import { Icon } from '../icons/Icon.tsx'

export interface StripTab {
  id: string
  kind: 'design' | 'prototype' | 'new-tab' | 'developer'
  /** Already translated and marked for a page that crashed or hangs. */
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
  /** In px: how far it gives way to a tab that is dragged past it. */
  shift?: number
  dragging?: boolean
  hover?: boolean
  groupColor?: string
  /** Which half of a split it is. */
  split?: 'left' | 'right'
  /** The split is in front, though this half may not be. */
  splitFront?: boolean
  /** A card says the whole title; without one the browser's tooltip does. */
  hasCard?: boolean
}

const ICONS = {
  prototype: '16.play',
  'new-tab': '16.page',
  developer: '16.component',
  design: '16.design',
} as const

const flag = (on: boolean | undefined) => (on ? '' : undefined)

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
      // the button that closes it is no part of its name
      aria-label={pinned ? t('Pinned tab: {tabTitle}', { tabTitle: tab.title }) : name}
      title={props.hasCard ? undefined : tab.title}
      data-dirty={flag(tab.dirty)}
      data-dragging={flag(dragging)}
      data-hover={flag(props.hover)}
      data-pinned={flag(pinned)}
      data-grouped={props.groupColor}
      data-split={props.split}
      data-split-front={flag(props.splitFront)}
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
      <Icon name={ICONS[tab.kind]} className="ds-strip-tab-icon" />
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
      // neither a drag nor the tab's own click begins here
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
