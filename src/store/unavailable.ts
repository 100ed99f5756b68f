import { t } from '../shared/i18n/index.ts'
import {
  FAMILY_NAMES,
  methodsOf,
  type RepositoryName,
  StoreError,
  type StoreRepositories,
} from '../shared/store/index.ts'

type Repository = Record<string, (...args: unknown[]) => Promise<unknown>>

/** What the personal cloud drafts answer where there is no cloud: everything is on this computer. */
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

const notHere = () => new StoreError('unavailable', t("This service isn't available here"))

/** A file that somebody wants in an organisation must not land among the local ones instead. */
export function refuseOrgPlace(org: unknown): void {
  if (org != null) throw notHere()
}

/**
 * The repositories of services that this store doesn't run. Each method is there and answers "unavailable",
 * so that callers can tell a service that is missing from a call that went wrong.
 */
export function unavailable(name: RepositoryName): Repository {
  const refuse = async () => {
    throw notHere()
  }
  return Object.fromEntries(methodsOf(name).map((method) => [method, refuse]))
}

/** A whole interface from the repositories that the store serves itself. */
export function withServices(
  served: Pick<StoreRepositories, 'files' | 'workspace' | 'blobs'> & Partial<StoreRepositories>,
): StoreRepositories {
  const missing = Object.fromEntries(FAMILY_NAMES.map((name) => [name, unavailable(name)]))
  return { ...missing, cloud: localOnlyCloud, ...served } as StoreRepositories
}
