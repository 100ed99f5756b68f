import { createContext, useContext } from 'react'
import type { Brand, Product } from '../../shared/brands/records.ts'

/** What agents do for brands. Without somebody who brings them, nothing of it is shown. */
export interface BrandsActions {
  /** Begins a message to an agent. */
  askAgent(text: string): void
  designPosts(brand: Brand, products: readonly Product[]): void
  /** Answers what went wrong, or null. */
  readLabels(brandId: string, productId: string): Promise<string | null>
}

export const BrandsActionsContext = createContext<BrandsActions | null>(null)
export const useBrandsActions = (): BrandsActions | null => useContext(BrandsActionsContext)
