/** How the user's drafts are synchronised with the service. */
export interface DraftsStatus {
  /** The account to which the drafts belong. Null if they exist only on this device. */
  uid: string | null
  /** Whether the service could be reached at the last attempt. */
  online: boolean
  /** Whether the list of drafts has been requested since the user changed the account, even if the request failed. */
  checked: boolean
  syncedAt: number | null
  migration: { total: number; done: number; failed: number } | null
}

/** How much space is used on this device by drafts that the service also has. */
export interface CacheInfo {
  usedBytes: number
  limitBytes: number
  files: number
  /** The number of drafts that are kept on this device even if they exceed the limit. */
  pinned: number
}

/** Synchronises drafts with the service. In requests, this repository is called `cloud`. */
export interface DraftsRepository {
  status(): Promise<DraftsStatus>
  refresh(): Promise<DraftsStatus>
  cacheInfo(): Promise<CacheInfo>
  setCacheLimit(bytes: number): Promise<CacheInfo>
  clearCache(): Promise<CacheInfo>
  /**
   * Downloads all drafts before the account is deleted. Returns the names of drafts that couldn't be downloaded
   * completely.
   */
  bringAll(): Promise<{ missing: string[] }>
}
export type DraftsEvent = { type: 'status'; status: DraftsStatus } | { type: 'cache'; cache: CacheInfo }
