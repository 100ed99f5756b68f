import { useSyncExternalStore } from 'react'
import type { Brand } from '../../shared/brands/records.ts'
import { type BrandsRepository, failureText, StoreError } from '../../shared/store/index.ts'
import { getStoreClient, storeMode } from '../../store/page/index.ts'

type Watched = BrandsRepository & { watch(listener: (brandId: string) => void): () => void }

/** Where the store keeps no brands: there are none, and none can be made. */
function brandsUnavailable(): Watched {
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

/** Brands lie on this computer's disk, which a browser's page doesn't reach. */
export const hasBrands = (): boolean => storeMode() === 'desktop'
export const brandsRepo = (): Watched => (hasBrands() ? getStoreClient().brands : brandsUnavailable())

export const problemText = (error: unknown): string => failureText(error) ?? String(error)

export interface BrandsState {
  /** Null until the first answer. */
  brands: readonly Brand[] | null
  error: string | null
}

/** The list as the store has it, for as long as somebody on the page looks at it. */
class BrandList {
  #state: BrandsState = { brands: null, error: null }
  #asked = 0
  #stop: (() => void) | null = null
  readonly #listeners = new Set<() => void>()

  get = (): BrandsState => this.#state

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    if (!this.#stop) {
      this.#stop = brandsRepo().watch(() => void this.load())
      void this.load()
    }
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size) return
      this.#stop?.()
      this.#stop = null
      this.#asked++
    }
  }

  /** Answers that a later question has overtaken count for nothing. */
  async load(): Promise<void> {
    const asked = ++this.#asked
    const next = await brandsRepo()
      .list()
      .then(
        (brands): BrandsState => ({ brands, error: null }),
        (error): BrandsState => ({ ...this.#state, error: problemText(error) }),
      )
    if (asked !== this.#asked) return
    this.#state = next
    for (const listener of [...this.#listeners]) listener()
  }
}

export const brandList = new BrandList()

/** All brands, live. */
export const useBrands = (): BrandsState => useSyncExternalStore(brandList.subscribe, brandList.get)

/** As it was last read on this page, for whoever can't wait. */
export const knownBrand = (id: string | null | undefined): Brand | null =>
  brandList.get().brands?.find((brand) => brand.id === id) ?? null
export const brandOf = async (id: string): Promise<Brand | null> => brandsRepo().get(id)
