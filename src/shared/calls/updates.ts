/*
 * Declares the calls that pages with the `tabbar` role use to follow and restart the updater.
 * `get` and `onState` share one type, so a fetched status and a pushed one are interchangeable.
 */
import { defineCallGroup, typed } from './call-group.ts'

export type UpdaterState =
  | { kind: 'idle' | 'checking' }
  | { kind: 'downloading'; percent: number; version: string | null }
  | { kind: 'upToDate' | 'ready'; version: string }
  | { kind: 'error'; message: string }
export interface UpdaterStatus {
  enabled: boolean
  state: UpdaterState
  manual: boolean
  current: string
}

export const updateCalls = defineCallGroup('updates', ['tabbar'], {
  get: { result: typed<UpdaterStatus>() },
  restart: { note: true },
  onState: { event: typed<UpdaterStatus>() },
})
