/** How much agents may reach beyond the open file, whatever they were allowed. */

const KIB = 1024
const MIB = KIB * KIB

export const REACH_LIMITS = {
  /** Characters of outside text in one answer. */
  text: 40_000,
  /** Characters that 4 MB take as base64. */
  imageBase64: Math.ceil((4 * MIB) / 3) * 4,
  callsPerTurn: 40,
  /** ms; the owner's own time to read a card doesn't count. */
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

/** As many as the owner may allow. */
export const REACH_MAX = { allowedHosts: 50, repos: 200, folders: 50 } as const
