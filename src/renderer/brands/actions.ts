import { createContext, useContext } from 'react'
import type { Brand, Product } from '../../shared/brands/records.ts'

/** Tasks that agents can do for brands. If a page doesn't provide these actions, their buttons are hidden. */
export interface BrandsActions {
  /** Opens a message to an agent that begins with this text. The user can complete and send it. */
  askAgent(text: string): void
  designPosts(brand: Brand, products: readonly Product[]): void
  /** Lets an agent read the texts on a product's photos. Returns an error message, or null if it worked. */
  readLabels(brandId: string, productId: string): Promise<string | null>
}

export const BrandsActionsContext = createContext<BrandsActions | null>(null)
export const useBrandsActions = (): BrandsActions | null => useContext(BrandsActionsContext)
