import type { AnalyticsRepository, LibrariesRepository } from '../../shared/store/index.ts'

/** The store's services that the analytics dialog uses. */
export interface FiguresStore {
  analytics: Omit<AnalyticsRepository, 'record'>
  /** Lists an organisation's libraries, to compare a library's usage with another one. */
  orgLibraries?: { list(orgId: string): Promise<readonly { key: string; name: string }[]> }
  /** Finds the library's name and organisation if the caller doesn't know them. */
  libraries?: Pick<LibrariesRepository, 'getRecord'>
}
