/** Limits for agents' access to things outside the open file. They apply whatever the user has allowed. */

const KIB = 1024
const MIB = KIB * KIB

export const REACH_LIMITS = {
  /** Maximum number of characters of external text in a tool's result. */
  text: 40_000,
  /** Maximum length of an image as base64. Equals 4 MB of data. */
  imageBase64: Math.ceil((4 * MIB) / 3) * 4,
  callsPerTurn: 40,
  /** Maximum duration of a call, in ms. The time that a user takes to answer a question doesn't count. */
  timeoutMs: { web: 120_000, github: 30_000, files: 20_000, apps: 30_000 },
  log: 2000,
  web: {
    loadMs: 30_000,
    bytes: 30 * MIB,
    requests: 500,
    pictures: 60,
    layers: 2000,
    outlineText: 20_000,
    links: 100,
    height: 16_000,
    modelHeight: 8000,
  },
  files: {
    depth: 6,
    listEntries: 1000,
    fileBytes: 10 * MIB,
    searchFiles: 20_000,
    searchFileBytes: MIB,
    searchMatches: 200,
  },
  github: { treeEntries: 2000, searchMatches: 100 },
} as const

/** Maximum number of hosts, repositories and folders that a user can allow. */
export const REACH_MAX = { allowedHosts: 50, repos: 200, folders: 50 } as const
