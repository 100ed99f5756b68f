import { anything, list, optional, text } from '../../calls/arguments.ts'
import { type CallsOf, defineCallGroup, typed } from '../../calls/call-group.ts'
import type { AccessLogEntry, AccessState, GithubRepo } from './access.ts'

const texts = (about: string) => optional(list(text(), about))
const view = { result: typed<AccessState>() }

/** Calls with which users see and change what agents may access outside the open file. */
export const reachCalls = defineCallGroup('reach', ['editor', 'home'], {
  view,
  /** Sent after every change of the access settings, in whichever page it was made. */
  onChange: { event: typed<null>() },
  /**
   * Changes the given settings and keeps the others. It can only remove folders: users add them with `addFolder`, which
   * opens a file dialog.
   */
  set: {
    args: {
      policies: optional(anything('"off", "ask" or "allow" by capability')),
      allowedHosts: texts('"localhost:5173"'),
      repos: texts('"owner/name"'),
      folders: texts('paths'),
    },
    ...view,
  },
  addFolder: view,
  /** Returns the log of all accesses, the newest first. */
  log: { result: typed<AccessLogEntry[]>() },
  clearLog: {},
  githubToken: { args: { token: text() }, ...view },
  githubDisconnect: view,
  githubDeviceStart: { result: typed<{ userCode: string; verificationUri: string }>() },
  githubDevicePoll: { result: typed<{ state: 'pending' | 'connected' | 'denied' | 'expired' }>() },
  githubRepos: { result: typed<GithubRepo[]>() },
  /** Opens the macOS settings in which users allow programs to record the screen. */
  openScreenSettings: {},
})

export type ReachCalls = CallsOf<typeof reachCalls>
