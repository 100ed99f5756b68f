/*
 * Connects the tab strip to the desktop application. State comes in through the bridge, first by
 * request and then by subscription, and `TabBar` draws it. Actions on tabs go out as bridge calls
 * and aren't applied locally, so the strip changes when the next snapshot arrives. Once the first
 * snapshot is rendered, the desktop side is told that the strip is ready.
 */
import { useEffect, useRef, useState } from 'react'
import type { TabsSnapshot, UpdaterStatus } from '../../shared/bridge.ts'
import { AppUpdateStatus, type StripTab, TabBar, useApplyTheme, useT } from '../design/index.ts'
import { bridgeFor } from '../files/desktop.ts'
import { toStripGroups, toStripTabs, updaterNoticeFor } from './tab-strip.ts'

const NO_TABS: StripTab[] = []

export function TabBarApp() {
  useApplyTheme()
  const t = useT()
  const desktop = bridgeFor.tabbar()
  const [snapshot, setSnapshot] = useState<TabsSnapshot | null>(null)
  const [status, setStatus] = useState<UpdaterStatus | null>(null)
  const [fullScreen, setFullScreen] = useState(false)
  const [editingGroup, setEditingGroup] = useState<string | null>(null)
  // A ref, because changing it needs no new render. It keeps `ready` to one call even if the
  // effect below runs again.
  const told = useRef(false)

  useEffect(() => {
    // a click on the tab strip must not take the keyboard focus from the page: the strip behaves like a window's title
    // bar
    const keep = (event: MouseEvent) => {
      // Input fields are exempt: without the default action, a click couldn't focus them or place
      // the caret.
      if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
    }
    addEventListener('mousedown', keep)
    return () => removeEventListener('mousedown', keep)
  }, [])

  useEffect(() => {
    if (!desktop) return
    let gone = false
    // Guards the replies to `get`, which may arrive after the cleanup. The subscriptions need no
    // guard, because the cleanup removes them.
    const unlessGone =
      <T,>(set: (value: T) => void) =>
      (value: T) => {
        if (!gone) set(value)
      }
    desktop.tabs.get().then(unlessGone(setSnapshot), () => {})
    desktop.updates.get().then(unlessGone(setStatus), () => {})
    const off = [
      desktop.tabs.onState(setSnapshot),
      desktop.tabs.onEditGroup(({ groupId }) => setEditingGroup(groupId)),
      desktop.onWindowState((state) => setFullScreen(state.fullScreen)),
      desktop.updates.onState(setStatus),
    ]
    return () => {
      gone = true
      for (const remove of off) remove()
    }
  }, [desktop])

  // A boolean, so that the effect reacts to the first snapshot and doesn't run again for each
  // later one.
  const live = snapshot !== null
  useEffect(() => {
    if (!live || told.current) return
    told.current = true
    requestAnimationFrame(() => desktop?.ready())
  }, [live, desktop])

  const notice = updaterNoticeFor(status)
  const tabs = desktop?.tabs
  // Positions in the strip are one lower than those sent to the desktop side: moving a tab to 2
  // sends index 3.
  return (
    <TabBar
      tabs={snapshot ? toStripTabs(snapshot, t) : NO_TABS}
      groups={snapshot ? toStripGroups(snapshot, t) : []}
      active={snapshot?.activeTabId ?? 'home'}
      fullScreen={fullScreen || snapshot?.fullScreen === true}
      // show a button for the main menu, because the application has no menu bar of the operating system
      windows={desktop !== undefined}
      notice={notice && <AppUpdateStatus state={notice} onRestart={() => desktop?.updates.restart()} />}
      editingGroup={editingGroup}
      onActivate={(id) => tabs?.activate({ tabId: id })}
      onClose={(id) => tabs?.close({ tabId: id })}
      onMove={(id, to) => tabs?.move({ tabId: id, index: to + 1 })}
      onNew={() => tabs?.newTab()}
      onContextMenu={(id, at) => tabs?.contextMenu({ tabId: id, ...at })}
      onGroupMenu={(id, at) => tabs?.groupMenu({ groupId: id, ...at })}
      onRenameGroup={(id, name) => {
        // Editing ends in either case; a null name leaves the group's name as it was.
        setEditingGroup(null)
        if (name !== null) tabs?.renameGroup({ groupId: id, name })
      }}
      onTabsMenu={tabs && ((at) => tabs.listMenu(at))}
      onHover={tabs && ((id, { x, keyboard }) => tabs.hover({ x, keyboard, ...(id && { tabId: id }) }))}
      onMainMenu={(at) => tabs?.mainMenu(at)}
    />
  )
}
