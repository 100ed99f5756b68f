/** Access of agents to things outside the open file: websites, repositories, folders and other programs' windows. */

export const REACH_CAPABILITIES = ['web', 'github', 'files', 'apps'] as const
export type ReachCapability = (typeof REACH_CAPABILITIES)[number]
export type ReachPolicy = 'off' | 'ask' | 'allow'

export interface AccessState {
  /** Kinds of access that this version of the application offers. */
  offered: ReachCapability[]
  settings: {
    policies: Record<ReachCapability, ReachPolicy>
    web: { allowedHosts: string[] }
    /** Names of repositories, as "owner/name". */
    github: { repos: string[] }
    files: { folders: string[] }
  }
  /** Kinds of access that an organisation has turned off. */
  forcedOff: ReachCapability[]
  github: {
    connected: boolean
    login?: string
    via?: string
    deviceFlow: boolean
    /** Whether the user has to connect again, because the system's key store can no longer decrypt the stored token. */
    lost?: true
  }
  /**
   * Whether connections use a proxy. The application then can't tell whether a website is on the public web or in the
   * proxy's local network.
   */
  behindProxy: boolean
  screenPermission: 'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown'
}

export interface AccessLogEntry {
  /** Time of the access, in ms since 1970. */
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
