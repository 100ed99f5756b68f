import type { Feature } from '../../registry.ts'
import { provideCardForm } from '../agents/cards/forms.ts'
import { BrandLibraryBanner } from './BrandLibraryBanner.tsx'
import { BrandsWindow } from './BrandsWindow.tsx'
import { BrandsCardForm } from './CardForms.tsx'

provideCardForm('brand-form', BrandsCardForm)
provideCardForm('product-form', BrandsCardForm)

/** The brands that designs wear: where they are kept, and the file that lends them to others. */
export const feature: Feature = {
  places: { 'over.brands': BrandsWindow, 'view.brand-library': BrandLibraryBanner },
  tools: async () => (await import('./tools/index.ts')).tools,
}
