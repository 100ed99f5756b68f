import type { AnalyticsRepository, LibrariesRepository } from '../../shared/store/index.ts'

/** The store's services that the analytics dialog uses. */
export interface FiguresStore {
  analytics: Omit<AnalyticsRepository, 'record'>
  /** Lists an organisation's libraries, so that the user can choose one to compare with. */
  orgLibraries?: { list(orgId: string): Promise<readonly { key: string; name: string }[]> }
  /** Looks up the library's name and organisation if the caller doesn't pass them. */
  libraries?: Pick<LibrariesRepository, 'getRecord'>
}
