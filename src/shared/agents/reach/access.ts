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
  github: {
    connected: boolean
    login?: string
    via?: string
    deviceFlow: boolean
    /** Somebody was connected, and the key store no longer opens their token. */
    lost?: true
  }
  /** The proxy may lead to places that this computer can't tell from those of the web. */
  behindProxy: boolean
  screenPermission: 'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown'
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
