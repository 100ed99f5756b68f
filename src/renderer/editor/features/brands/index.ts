import type { Feature } from '../../registry.ts'
import { provideCardForm } from '../agents/cards/card-forms.ts'
import { BrandLibraryBanner } from './BrandLibraryBanner.tsx'
import { BrandsCardForm } from './BrandsCardForm.tsx'
import { BrandsWindow } from './BrandsWindow.tsx'

provideCardForm('brand-form', BrandsCardForm)
provideCardForm('product-form', BrandsCardForm)

/**
 * Brands: the window in which they are edited, the banner of the file that shares them as a library, and agents' tools.
 */
export const feature: Feature = {
  places: { 'over.brands': BrandsWindow, 'view.brand-library': BrandLibraryBanner },
  tools: async () => (await import('./tools/index.ts')).tools,
}
