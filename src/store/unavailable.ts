import { t } from '../shared/i18n/index.ts'
import {
  FAMILY_NAMES,
  methodsOf,
  type RepositoryName,
  StoreError,
  type StoreRepositories,
} from '../shared/store/index.ts'

type Repository = Record<string, (...args: unknown[]) => Promise<unknown>>

/** Status of personal cloud drafts in a store without a cloud service. All files are on this device. */
const OFFLINE = { uid: null, online: false, checked: false, syncedAt: null, migration: null }
const DEFAULT_CACHE_LIMIT_BYTES = 5 * 1024 ** 3
const NO_CACHE = { usedBytes: 0, limitBytes: DEFAULT_CACHE_LIMIT_BYTES, files: 0, pinned: 0 }

const localOnlyCloud: Repository = {
  status: async () => ({ ...OFFLINE }),
  refresh: async () => ({ ...OFFLINE }),
  cacheInfo: async () => ({ ...NO_CACHE }),
  setCacheLimit: async () => ({ ...NO_CACHE }),
  clearCache: async () => ({ ...NO_CACHE }),
  bringAll: async () => ({ missing: [] }),
}

const unavailableError = () => new StoreError('unavailable', t("This service isn't available here"))

/** Throws if a file is meant for an organisation. Without the cloud it would end up among the local files instead. */
export function refuseOrganisationFile(org: unknown): void {
  if (org != null) throw unavailableError()
}

/**
 * Creates a substitute for a service that this store doesn't run. All its methods fail with the code "unavailable", so
 * callers can tell a missing service from a failed request.
 */
export function createUnavailableRepository(name: RepositoryName): Repository {
  const refuse = async () => {
    throw unavailableError()
  }
  return Object.fromEntries(methodsOf(name).map((method) => [method, refuse]))
}

/** Completes the interface of a store: services that it doesn't run are replaced by ones that always fail. */
export function fillMissingRepositories(
  served: Pick<StoreRepositories, 'files' | 'workspace' | 'blobs'> & Partial<StoreRepositories>,
): StoreRepositories {
  const missing = Object.fromEntries(FAMILY_NAMES.map((name) => [name, createUnavailableRepository(name)]))
  return { ...missing, cloud: localOnlyCloud, ...served } as StoreRepositories
}
