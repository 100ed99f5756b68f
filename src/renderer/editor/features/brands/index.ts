import type { Feature } from '../../registry.ts'
import { BrandLibraryBanner } from './BrandLibraryBanner.tsx'
import { BrandsWindow } from './BrandsWindow.tsx'

/** The brands that designs wear: where they are kept, and the file that lends them to others. */
export const feature: Feature = {
  places: { 'over.brands': BrandsWindow, 'view.brand-library': BrandLibraryBanner },
  tools: async () => (await import('./tools/index.ts')).tools,
}
