import type {
  LibraryActions,
  LibraryAssetUsage,
  LibraryMode,
  LibraryOverview,
  OrgLibraryFigures,
} from '../cloud/analytics-routes.ts'
import type { AssetType, LibraryUsageEvent } from '../library-usage/usage.ts'

/** Selects the usage figures of a library for one kind of asset, over the last `range` days. */
export interface FiguresQuery {
  type: AssetType
  range: number
}

/** Figures about how organisations use their libraries. */
export interface AnalyticsRepository {
  /** Stores events about the use of libraries until they have been sent to the service. */
  record(events: LibraryUsageEvent[]): Promise<void>
  orgOverview(orgId: string, query?: { workspaceId?: string; text?: string }): Promise<OrgLibraryFigures>
  overview(libraryKey: string): Promise<LibraryOverview>
  actions(libraryKey: string, query: FiguresQuery & { compareWith?: string }): Promise<LibraryActions>
  usage(libraryKey: string, assetKey: string): Promise<LibraryAssetUsage>
  modes(libraryKey: string, collectionKey?: string): Promise<LibraryMode[]>
  csv(libraryKey: string, query: FiguresQuery): Promise<string>
}
