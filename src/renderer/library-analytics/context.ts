import type { AnalyticsRepository, LibrariesRepository } from '../../shared/store/index.ts'

/** What the dialog reads: the store's services, as far as there are any. */
export interface FiguresStore {
  analytics: Omit<AnalyticsRepository, 'record'>
  /** For the others that a library is compared with. */
  orgLibraries?: { list(orgId: string): Promise<readonly { key: string; name: string }[]> }
  /** For what the caller doesn't know of the library. */
  libraries?: Pick<LibrariesRepository, 'getRecord'>
}
