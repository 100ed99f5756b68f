/** How the person's drafts stand with the cloud. */
export interface DraftsStatus {
  /** Whose drafts they are; null for files that lie on this computer alone. */
  uid: string | null
  /** The service was reached at the last try. */
  online: boolean
  /** The list was read, or couldn't be, since the account changed. */
  checked: boolean
  syncedAt: number | null
  migration: { total: number; done: number; failed: number } | null
}

/** How much of this computer's disk the drafts take that the cloud has as well. */
export interface CacheInfo {
  usedBytes: number
  limitBytes: number
  files: number
  /** Those that stay whatever the limit says. */
  pinned: number
}

/** The family "cloud". */
export interface DraftsRepository {
  status(): Promise<DraftsStatus>
  refresh(): Promise<DraftsStatus>
  cacheInfo(): Promise<CacheInfo>
  setCacheLimit(bytes: number): Promise<CacheInfo>
  clearCache(): Promise<CacheInfo>
  /** Before the account is deleted: gets all drafts here, and answers the names of those that didn't come whole. */
  bringAll(): Promise<{ missing: string[] }>
}
export type DraftsEvent = { type: 'status'; status: DraftsStatus } | { type: 'cache'; cache: CacheInfo }
