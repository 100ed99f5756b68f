import { anything, list, optional, text } from '../../calls/args.ts'
import { type CallsOf, group, type } from '../../calls/group.ts'
import type { AccessLogEntry, AccessView, GithubRepo } from './access.ts'

const texts = (about: string) => optional(list(text(), about))
const view = { answers: type<AccessView>() }

/** What the owner sees and decides of what agents reach beyond the open file. */
export const reachCalls = group('reach', ['editor', 'home'], {
  view,
  /** Something of it is another: a page or a card in a chat changed it. */
  onChange: { tells: type<null>() },
  /** What isn't named stays. Folders are only taken away here: `addFolder` lets the owner pick them. */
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
  /** The newest first. */
  log: { answers: type<AccessLogEntry[]>() },
  clearLog: {},
  githubToken: { takes: { token: text() }, ...view },
  githubDisconnect: view,
  githubDeviceStart: { answers: type<{ userCode: string; verificationUri: string }>() },
  githubDevicePoll: { answers: type<{ state: 'pending' | 'connected' | 'denied' | 'expired' }>() },
  githubRepos: { answers: type<GithubRepo[]>() },
  /** Where macOS lets programs see other windows. */
  openScreenSettings: {},
})

export type ReachCalls = CallsOf<typeof reachCalls>
