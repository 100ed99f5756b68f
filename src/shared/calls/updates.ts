import { group, type } from './group.ts'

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

export const updateCalls = group('updates', ['tabbar'], {
  get: { answers: type<UpdaterStatus>() },
  restart: { note: true },
  onState: { tells: type<UpdaterStatus>() },
})
