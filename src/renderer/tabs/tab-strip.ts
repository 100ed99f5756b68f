/*
 * Converts the snapshot of tabs and the updater's status into the data that the tab strip's
 * components take. The functions are pure and keep no state. Those that produce text get the
 * translator as an argument, so a caller can pass the one for its current language.
 */
import type { SnapshotTab, TabsSnapshot, UpdaterStatus } from '../../shared/bridge.ts'
import type { t as translate } from '../../shared/i18n/index.ts'
import type { StripGroup, StripTab, UpdateNotice } from '../design/index.ts'

type T = typeof translate

/**
 * The kind is checked before the status, so a new or developer tab keeps its fixed title even when
 * it has crashed.
 */
function tabTitle({ kind, status, title }: SnapshotTab, t: T): string {
  if (kind === 'new-tab') return t('New tab')
  if (kind === 'developer') return t('Developer')
  const name = title || t('Untitled')
  if (status === 'crashed') return t('{title} — crashed', { title: name })
  return status === 'unresponsive' ? t('{title} — not responding', { title: name }) : name
}

/**
 * Leaves out the home tab and keeps the order of the others. Kinds without a case of their own,
 * such as 'file', become 'design'.
 */
export function toStripTabs(snapshot: TabsSnapshot, t: T): StripTab[] {
  return snapshot.tabs
    .filter((tab) => tab.kind !== 'home')
    .map((tab) => ({
      id: tab.id,
      kind:
        tab.kind === 'prototype' || tab.kind === 'new-tab' || tab.kind === 'developer' ? tab.kind : 'design',
      title: tabTitle(tab, t),
      ...(tab.pinned ? { pinned: true } : {}),
      ...(tab.groupId ? { groupId: tab.groupId } : {}),
      ...(tab.splitWith ? { splitWith: tab.splitWith } : {}),
    }))
}

export const toStripGroups = (snapshot: TabsSnapshot, t: T): StripGroup[] =>
  snapshot.groups.map(({ id, color, name, number }) => ({
    id,
    color,
    name: name || t('Group {number}', { number }),
  }))

/**
 * Returns the notice about updates for the tab strip. A downloaded update is always shown. Checks and downloads in
 * progress are shown only if the user started the check.
 */
export function updaterNoticeFor(status: UpdaterStatus | null): UpdateNotice | null {
  if (!status?.enabled) return null
  const { state, manual } = status
  if (state.kind === 'ready') return { kind: 'ready', version: state.version }
  if (!manual) return null
  if (state.kind === 'checking') return { kind: 'checking' }
  // Other states, such as 'upToDate', give no notice even after a manual check.
  return state.kind === 'downloading' ? { kind: 'downloading', percent: state.percent } : null
}
