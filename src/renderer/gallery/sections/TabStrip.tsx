/*
 * Renders the tab bar twice, once as usual and once with its group being renamed, then the update
 * notices on their own. Both bars share the same tabs and active id, so activating, closing or
 * moving a tab in one shows in the other. Other callbacks do nothing.
 */
import { useState } from 'react'
import { AppUpdateStatus, type StripTab, TabBar, type UpdateNotice } from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

/**
 * Start value of the state only; closing and moving build new arrays and leave this one as it is.
 * The groupId "g" must match the group id passed to the bars.
 */
const TABS: StripTab[] = [
  { id: 'p', kind: 'design', title: 'Pinned', pinned: true },
  { id: 'a', kind: 'design', title: 'Design system' },
  { id: 'b', kind: 'design', title: 'A very long name that has to fade out at its end', dirty: true },
  { id: 'c', kind: 'prototype', title: 'Onboarding', groupId: 'g' },
  { id: 'd', kind: 'new-tab', title: 'New tab', groupId: 'g' },
]
/**
 * The kind is used as the React key, so each kind may appear once.
 */
const NOTICES: UpdateNotice[] = [
  { kind: 'ready', version: '1.4' },
  { kind: 'checking' },
  { kind: 'downloading', percent: 42 },
]

export function TabStripSamples() {
  const [tabs, setTabs] = useState(TABS)
  const [active, setActive] = useState('a')
  // The index counts positions in the list without the moved tab. With p, a, b, c, d, move('a', 3)
  // first leaves p, b, c, d and then gives p, b, c, a, d.
  const move = (id: string, index: number) => {
    const others = tabs.filter((tab) => tab.id !== id)
    const moved = tabs.find((tab) => tab.id === id)
    // An unknown id sets the same array again, so nothing changes.
    setTabs(moved ? [...others.slice(0, index), moved, ...others.slice(index)] : tabs)
  }
  return (
    <>
      {[null, 'g'].map((editingGroup) => (
        <SampleRow key={editingGroup} title={editingGroup ? 'renaming a group' : 'tab strip'}>
          <div style={{ width: '100%' }}>
            <TabBar
              tabs={tabs}
              groups={[{ id: 'g', color: 'green', name: 'Review' }]}
              active={active}
              fullScreen={false}
              windows={false}
              editingGroup={editingGroup}
              notice={
                editingGroup ? null : <AppUpdateStatus state={{ kind: 'checking' }} onRestart={() => {}} />
              }
              onActivate={setActive}
              onClose={(id) => setTabs(tabs.filter((tab) => tab.id !== id))}
              onMove={move}
              onNew={() => {}}
              onContextMenu={() => {}}
              onGroupMenu={() => {}}
              onRenameGroup={() => {}}
              onTabsMenu={() => {}}
              onMainMenu={() => {}}
            />
          </div>
        </SampleRow>
      ))}
      <SampleRow title="updates">
        {NOTICES.map((state) => (
          <AppUpdateStatus key={state.kind} state={state} onRestart={() => {}} />
        ))}
      </SampleRow>
    </>
  )
}
