import { useSyncExternalStore } from 'react'
import type { Brand } from '../../shared/brands/records.ts'
import { type BrandsRepository, errorMessageForUsers, StoreError } from '../../shared/store/index.ts'
import { detectStoreMode, getStoreClient } from '../../store/page/index.ts'

type WatchedBrands = BrandsRepository & { watch(listener: (brandId: string) => void): () => void }

/** Creates an empty brand library for pages where the real one isn't available. It rejects all changes. */
function createEmptyBrandsRepository(): WatchedBrands {
  const refuse = async (): Promise<never> => {
    throw new StoreError('invalid', "The brand library isn't built yet")
  }
  return {
    list: async () => [],
    get: async () => null,
    find: async () => ({ brands: [], products: [] }),
    saveBrand: refuse,
    removeBrand: refuse,
    saveProduct: refuse,
    removeProduct: refuse,
    addImage: refuse,
    removeImage: refuse,
    image: refuse,
    watch: () => () => {},
  }
}

/**
 * Whether the brand library is available. Brands are stored on this device's disk, which a page in a plain browser
 * can't access.
 */
export const isBrandLibraryAvailable = (): boolean => detectStoreMode() === 'desktop'
export const brandsRepository = (): WatchedBrands =>
  isBrandLibraryAvailable() ? getStoreClient().brands : createEmptyBrandsRepository()

export const errorText = (error: unknown): string => errorMessageForUsers(error) ?? String(error)

export interface BrandsState {
  /** Null until the brands have been loaded. */
  brands: readonly Brand[] | null
  error: string | null
}

/** The list of all brands. It stays up to date while a component uses it. */
class BrandList {
  #state: BrandsState = { brands: null, error: null }
  #loadCount = 0
  #stop: (() => void) | null = null
  readonly #listeners = new Set<() => void>()

  get = (): BrandsState => this.#state

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    if (!this.#stop) {
      this.#stop = brandsRepository().watch(() => void this.load())
      void this.load()
    }
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size) return
      this.#stop?.()
      this.#stop = null
      this.#loadCount++
    }
  }

  /** Loads the list. If several loads overlap, only the result of the last one is used. */
  async load(): Promise<void> {
    const asked = ++this.#loadCount
    const next = await brandsRepository()
      .list()
      .then(
        (brands): BrandsState => ({ brands, error: null }),
        (error): BrandsState => ({ ...this.#state, error: errorText(error) }),
      )
    if (asked !== this.#loadCount) return
    this.#state = next
    for (const listener of [...this.#listeners]) listener()
  }
}

export const brandList = new BrandList()

/** Returns the list of all brands, and renders the component again when it changes. */
export const useBrands = (): BrandsState => useSyncExternalStore(brandList.subscribe, brandList.get)

/** Returns a brand from the list that was loaded last, without waiting for the store. */
export const findLoadedBrand = (id: string | null | undefined): Brand | null =>
  brandList.get().brands?.find((brand) => brand.id === id) ?? null
export const loadBrand = async (id: string): Promise<Brand | null> => brandsRepository().get(id)
