import type { Brand, BrandColor, BrandImage, PictureRole, Product } from '../brands/records.ts'
import type { BrandFormat } from '../social/formats.ts'

/** The fields to save in a brand. Missing ones stay as they are. */
export interface BrandInput {
  /** The brand to change. Missing for a new brand. */
  id?: string
  name: string
  colors?: BrandColor[]
  fonts?: string[]
  tone?: string
  description?: string
  avatar?: string | null
  formats?: BrandFormat[]
  libraryFileKey?: string | null
}
export interface ProductInput {
  brandId: string
  id?: string
  name: string
  series?: string | null
  shape?: string
  notes?: string
  labels?: { id?: string; text: string; tier: 'sharp' | 'soft' }[]
  labelsConfirmed?: boolean
}
export interface PictureInput {
  brandId: string
  productId?: string | null
  role: PictureRole
  name?: string
  /** The contents of the image file, encoded as Base64. */
  data: string
}

/** Stores the brands of this device's user. They can be used in all files. */
export interface BrandsRepository {
  list(): Promise<Brand[]>
  get(brandId: string): Promise<Brand | null>
  /** Finds brands and products by a search text, best matches first. */
  find(query: string): Promise<{ brands: Brand[]; products: Product[] }>
  saveBrand(input: BrandInput): Promise<Brand>
  removeBrand(brandId: string): Promise<void>
  saveProduct(input: ProductInput): Promise<Product>
  removeProduct(brandId: string, productId: string): Promise<void>
  addImage(input: PictureInput): Promise<BrandImage>
  removeImage(brandId: string, imageId: string): Promise<void>
  image(brandId: string, imageId: string): Promise<{ data: string; mime: string }>
}
