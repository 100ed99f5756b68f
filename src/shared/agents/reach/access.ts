/** What agents may reach beyond the open file, as its owner sees and changes it. */

export const REACH_CAPABILITIES = ['web', 'github', 'files', 'apps'] as const
export type ReachCapability = (typeof REACH_CAPABILITIES)[number]
export type ReachPolicy = 'off' | 'ask' | 'allow'

export interface AccessView {
  /** What this build lets agents do at all. */
  offered: ReachCapability[]
  settings: {
    policies: Record<ReachCapability, ReachPolicy>
    web: { allowedHosts: string[] }
    /** "owner/name". */
    github: { repos: string[] }
    files: { folders: string[] }
  }
  /** An organisation turned them off. */
  forcedOff: ReachCapability[]
  github: { connected: boolean; login?: string; via?: string; deviceFlow: boolean }
  screenPermission: 'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown'
}

/** What isn't named stays. */
export interface AccessPatch {
  policies?: Partial<Record<ReachCapability, ReachPolicy>>
  allowedHosts?: string[]
  repos?: string[]
  folders?: string[]
}

export interface AccessLogEntry {
  /** ms since 1970. */
  at: number
  capability: ReachCapability
  tool: string
  target: string
  outcome: 'ok' | 'refused' | 'denied' | 'error'
  detail?: string
  chatId?: string
  fileKey?: string
  agent?: string
}

export interface GithubRepo {
  fullName: string
  private: boolean
}

/** `window.quorix.agents.reach`, once main answers it. */
export interface ReachCalls {
  view(): Promise<AccessView>
  set(patch: AccessPatch): Promise<AccessView>
  addFolder(): Promise<AccessView>
  /** The newest first. */
  log(): Promise<AccessLogEntry[]>
  clearLog(): Promise<unknown>
  githubToken(token: string): Promise<AccessView>
  githubDisconnect(): Promise<AccessView>
  githubDeviceStart(): Promise<{ userCode: string; verificationUri: string }>
  githubDevicePoll(): Promise<{ state: 'pending' | 'connected' | 'denied' | 'expired' }>
  githubRepos(): Promise<GithubRepo[]>
  openScreenSettings(): Promise<unknown>
}
