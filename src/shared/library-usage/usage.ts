import { DAY, utcDay } from './weeks.ts'

/** What is counted of a library: variants count as components too. */
export const ASSET_TYPES = ['component', 'style', 'variable'] as const
export type AssetType = (typeof ASSET_TYPES)[number]

export const USAGE_ACTIONS = ['insert', 'detach'] as const
export type UsageAction = (typeof USAGE_ACTIONS)[number]

/** Days that figures can be asked for. */
export const RANGES = [30, 60, 90, 365] as const
export type Range = (typeof RANGES)[number]

/** How often something was done with an asset, as an editor tells the store. */
export interface LibraryUsageEvent {
  fileKey: string
  libraryKey: string
  assetKey: string
  assetType: AssetType
  action: UsageAction
  count: number
  /** ms since 1970 */
  at: number
}

/** The same added up for one day and file, as the store tells the service. */
export interface UsageRow {
  day: string
  /** The file's key in the cloud. */
  file: string
  library: string
  asset: string
  type: AssetType
  action: UsageAction
  count: number
}

export const MOST_OF_A_ROW = 10_000
/** Older days aren't told any more. */
const USAGE_KEEP_DAYS = 30
/** Rows that go to the service at once. */
export const USAGE_BATCH_ROWS = 500

export const usageRowKey = ({ day, file, library, asset, type, action }: Omit<UsageRow, 'count'>): string =>
  [day, file, library, asset, type, action].join('|')

export const isAssetType = (value: unknown): value is AssetType => ASSET_TYPES.includes(value as AssetType)
export const isUsageAction = (value: unknown): value is UsageAction =>
  USAGE_ACTIONS.includes(value as UsageAction)

/** The first day that still counts. */
export const firstUsageDay = (now: number): string => utcDay(now - USAGE_KEEP_DAYS * DAY)

/** How many layers use an asset of a library. */
export interface UsedAsset {
  library: string
  asset: string
  type: AssetType
  instances: number
}

/** How many layers choose a mode of a library's collection. */
export interface UsedMode {
  library: string
  collection: string
  /** The mode's id, as text. */
  mode: string
  instances: number
}

/** Rows of one file that are told, so that a message stays below what the service takes. */
export const MOST_USED = { assets: 5000, modes: 2000 } as const

/** What one file uses of libraries. */
export interface UsageSnapshot {
  assets: UsedAsset[]
  modes: UsedMode[]
  /** Equal for equal lists. */
  hash: string
}
