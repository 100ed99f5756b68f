import { DAY, formatUtcDay } from './calendar.ts'

/** The kinds of library assets whose usage is counted. Variants count as components. */
export const ASSET_TYPES = ['component', 'style', 'variable'] as const
export type AssetType = (typeof ASSET_TYPES)[number]

export const USAGE_ACTIONS = ['insert', 'detach'] as const
export type UsageAction = (typeof USAGE_ACTIONS)[number]

/** The periods for which usage can be shown, in days. */
export const RANGES = [30, 60, 90, 365] as const
export type Range = (typeof RANGES)[number]

/** How often an asset was inserted or detached, as an editor reports it to the store. */
export interface LibraryUsageEvent {
  fileKey: string
  libraryKey: string
  assetKey: string
  assetType: AssetType
  action: UsageAction
  count: number
  /** In milliseconds since 1970. */
  at: number
}

/** How often an asset was inserted or detached in one file on one day, as the store reports it to the service. */
export interface UsageRow {
  day: string
  /** The file's key at the service. */
  file: string
  library: string
  asset: string
  type: AssetType
  action: UsageAction
  count: number
}

/** The highest count that the service accepts in one row. */
export const MAX_ROW_COUNT = 10_000
/** Usage that is older than this isn't reported any more. */
const USAGE_KEEP_DAYS = 30
/** The most rows that are sent to the service in one request. */
export const USAGE_BATCH_ROWS = 500

export const usageRowKey = ({ day, file, library, asset, type, action }: Omit<UsageRow, 'count'>): string =>
  [day, file, library, asset, type, action].join('|')

export const isAssetType = (value: unknown): value is AssetType => ASSET_TYPES.includes(value as AssetType)
export const isUsageAction = (value: unknown): value is UsageAction =>
  USAGE_ACTIONS.includes(value as UsageAction)

/** Returns the first day whose usage is still reported. */
export const firstUsageDay = (now: number): string => formatUtcDay(now - USAGE_KEEP_DAYS * DAY)

/** How many layers of a file use an asset of a library. */
export interface UsedAsset {
  library: string
  asset: string
  type: AssetType
  instances: number
}

/** How many layers of a file use a mode of a library's variable collection. */
export interface UsedMode {
  library: string
  collection: string
  /** The id of the mode. */
  mode: string
  instances: number
}

/** The most rows that are reported for one file, so that the request doesn't exceed the service's limit. */
export const MAX_REPORTED_ROWS = { assets: 5000, modes: 2000 } as const

/** The library assets and modes that one file uses. */
export interface UsageSnapshot {
  assets: UsedAsset[]
  modes: UsedMode[]
  /** A hash of both lists. If it is the same as before, they needn't be sent again. */
  hash: string
}
