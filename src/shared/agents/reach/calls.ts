import { anything, list, optional, text } from '../../calls/args.ts'
import { type CallsOf, group, type } from '../../calls/group.ts'
import type { AccessLogEntry, AccessView, GithubRepo } from './access.ts'

const texts = (about: string) => optional(list(text(), about))
const view = { answers: type<AccessView>() }

/** Calls with which users see and change what agents may access outside the open file. */
export const reachCalls = group('reach', ['editor', 'home'], {
  view,
  /** Sent after every change of the access settings, in whichever page it was made. */
  onChange: { tells: type<null>() },
  /**
   * Changes the given settings and keeps the others. It can only remove folders: users add them with `addFolder`, which
   * opens a file dialog.
   */
  set: {
    takes: {
      policies: optional(anything('"off", "ask" or "allow" by capability')),
      allowedHosts: texts('"localhost:5173"'),
      repos: texts('"owner/name"'),
      folders: texts('paths'),
    },
    ...view,
  },
  addFolder: view,
  /** Returns the log of all accesses, the newest first. */
  log: { answers: type<AccessLogEntry[]>() },
  clearLog: {},
  githubToken: { takes: { token: text() }, ...view },
  githubDisconnect: view,
  githubDeviceStart: { answers: type<{ userCode: string; verificationUri: string }>() },
  githubDevicePoll: { answers: type<{ state: 'pending' | 'connected' | 'denied' | 'expired' }>() },
  githubRepos: { answers: type<GithubRepo[]>() },
  /** Opens the macOS settings in which users allow programs to record the screen. */
  openScreenSettings: {},
})

export type ReachCalls = CallsOf<typeof reachCalls>
