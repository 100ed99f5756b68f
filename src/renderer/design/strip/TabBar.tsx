/*
 * Draws the strip of tabs with Home, group labels and buttons, and reports what the user does
 * through callbacks. The order of tabs, the active tab and the group being renamed all come from
 * the props, so nothing changes until the caller passes new ones. Two hooks add behaviour: one
 * computes the drag and the shifts of the tabs, the other decides when a tab's hover card appears.
 * They are linked, since a drag disables the card and a press hides it.
 */
import { Fragment, type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { useT } from '../../boot/locale.ts'
import { Icon } from '../icons/Icon.tsx'
import { type StripTab, Tab } from './Tab.tsx'
import { type StripGroup, TabGroupLabel } from './TabGroupLabel.tsx'
import './TabBar.css'
import { useTabHoverCard } from './use-hover-card.ts'
import { useTabDrag } from './use-tab-drag.ts'

type Point = { x: number; y: number }

export interface TabBarProps {
  tabs: StripTab[]
  groups: StripGroup[]
  /** Id of the active tab; "home" for Home. */
  active: string
  fullScreen: boolean
  /** Whether to show a button for the main menu. Only systems without a menu bar of their own need it. */
  windows: boolean
  notice?: ReactNode
  editingGroup: string | null
  onActivate: (id: string) => void
  onClose: (id: string) => void
  /** `index` is the tab's new position, not counting Home. */
  onMove: (id: string, index: number) => void
  onNew: () => void
  onContextMenu: (id: string, at: Point) => void
  onGroupMenu: (id: string, at: Point) => void
  onRenameGroup: (id: string, name: string | null) => void
  onTabsMenu?: (at: Point) => void
  /** Called with an empty id when no tab is hovered anymore. */
  onHover?: (id: string, at: { x: number; keyboard: boolean }) => void
  onMainMenu: (at: Point) => void
}

/**
 * Stands for Home in `active`, `onActivate` and `onContextMenu`, although Home isn't among `tabs`.
 */
const HOME = 'home'

/** Returns the point below a button at which its menu opens, so that the menu doesn't cover the button. */
const pointBelow = (element: HTMLElement): Point => {
  const { left, bottom } = element.getBoundingClientRect()
  return { x: left, y: bottom }
}

/**
 * Activates the previous or next tab when an arrow key is pressed. Home counts as a tab, and the first tab follows the
 * last one.
 */
function activateTabByArrowKey(event: KeyboardEvent<HTMLElement>, onActivate: (id: string) => void) {
  const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  // Taken from the document, so the order is that on screen, with Home first and group labels left
  // out.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')]
  const at = stops.indexOf(document.activeElement as HTMLElement)
  // When the focus is on something other than a tab, such as a button of the strip, the arrow keys
  // keep their usual effect.
  if (!by || at === -1) return
  event.preventDefault()
  // Adding the length avoids a negative index. With 4 stops, going left from 0 gives (0 - 1 + 4) %
  // 4 = 3, and going right from 3 gives 0.
  const next = stops[(at + by + stops.length) % stops.length]!
  next.focus()
  // The element for Home has no `data-tab-id`.
  onActivate(next.dataset.tabId ?? HOME)
}

export function TabBar(props: TabBarProps) {
  const { tabs, groups, active, onActivate, onHover } = props
  const t = useT()
  const list = useRef<HTMLDivElement>(null)
  const drag = useTabDrag(list, tabs, props.onMove)
  // The ids are joined into a string because an array would be new with each render and so hide
  // the card each time. Adding, removing or reordering tabs changes the string.
  const card = useTabHoverCard(onHover, drag.id !== null, tabs.map(({ id }) => id).join())

  useEffect(() => {
    // Ids are escaped because they may contain characters with a meaning in selectors. Home is
    // outside the list, so activating it finds nothing and leaves the scroll position as it is.
    const front = list.current?.querySelector(`[data-tab-id="${CSS.escape(active)}"]`)
    front?.scrollIntoView({ inline: 'nearest', block: 'nearest' })
  }, [active])

  const strip = tabs.map((tab, index) => {
    // The label precedes the first tab of each run of tabs with the same group. If a group's tabs
    // weren't adjacent, its label would appear once for each run, with the same rename state.
    const group = groups.find(({ id }) => id === tab.groupId)
    // Is -1 for a tab outside a split view. Otherwise the order in the strip decides the halves:
    // of partners at 2 and 3, the tab at 2 is the left one.
    const partner = tabs.findIndex(({ id }) => id === tab.splitWith)
    return (
      <Fragment key={tab.id}>
        {group && tabs[index - 1]?.groupId !== group.id && (
          <TabGroupLabel
            group={group}
            editing={props.editingGroup === group.id}
            onMenu={(at) => props.onGroupMenu(group.id, at)}
            onRename={(name) => props.onRenameGroup(group.id, name)}
          />
        )}
        <Tab
          tab={tab}
          active={tab.id === active}
          onActivate={() => onActivate(tab.id)}
          onClose={() => props.onClose(tab.id)}
          onContextMenu={(at) => props.onContextMenu(tab.id, at)}
          onPointerDown={(event) => {
            // Passing the id keeps the card from coming back while the pointer stays on the
            // pressed tab.
            card.hide(tab.id)
            drag.start(event, tab.id)
          }}
          shift={drag.shifts.get(tab.id)}
          dragging={drag.id === tab.id}
          groupColor={group?.color}
          split={partner === -1 ? undefined : partner > index ? 'left' : 'right'}
          splitFront={partner !== -1 && (tab.id === active || tab.splitWith === active)}
          hasCard={onHover !== undefined && tab.kind !== 'new-tab' && tab.kind !== 'developer'}
        />
      </Fragment>
    )
  })

  return (
    <div
      data-ds="TabBar"
      className="ds-strip"
      data-dragging={drag.id === null ? undefined : ''}
      onKeyDown={(event) => activateTabByArrowKey(event, onActivate)}
      {...card.listeners}
    >
      {props.windows && (
        <button
          type="button"
          className="ds-strip-button ds-strip-main"
          aria-label={t('Main menu')}
          title={t('Main menu')}
          onClick={(event) => props.onMainMenu(pointBelow(event.currentTarget))}
        >
          <Icon name="24.menu" />
        </button>
      )}
      <div className="ds-strip-tabs" role="tablist" aria-label={t('Tabs')}>
        <div
          className="ds-strip-home"
          role="tab"
          tabIndex={active === HOME ? 0 : -1}
          aria-selected={active === HOME}
          aria-label={t('Home')}
          title={t('Home')}
          onClick={() => onActivate(HOME)}
          onKeyDown={(event) => {
            if (event.key === 'Enter' || event.key === ' ') onActivate(HOME)
          }}
          onContextMenu={(event) => {
            // Keeps the browser's own menu from opening as well.
            event.preventDefault()
            props.onContextMenu(HOME, { x: event.clientX, y: event.clientY })
          }}
        >
          <Icon name="24.home" />
        </div>
        <div className="ds-strip-list" ref={list} role="presentation">
          {strip}
        </div>
      </div>
      <button
        type="button"
        className="ds-strip-button ds-strip-new"
        aria-label={t('New tab')}
        title={t('New tab')}
        onClick={props.onNew}
      >
        <Icon name="24.plus" />
      </button>
      <span className="ds-strip-room" />
      {props.notice}
      {props.onTabsMenu && (
        <button
          type="button"
          className="ds-strip-button ds-strip-menu"
          aria-label={t('Open and recently closed tabs')}
          title={t('Open and recently closed tabs')}
          onClick={(event) => props.onTabsMenu?.(pointBelow(event.currentTarget))}
        >
          <Icon name="24.chevron.down" />
        </button>
      )}
    </div>
  )
}
