import type { Brand, BrandColor, BrandImage, PictureRole, Product } from '../brands/records.ts'
import type { BrandFormat } from '../social/formats.ts'

/** Fields that are left out stay as they are. */
export interface BrandInput {
  /** None for a new one. */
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
  /** The file's bytes as base64. */
  data: string
}

/** The brands of this computer's user, whatever file they design in. */
export interface BrandsRepository {
  list(): Promise<Brand[]>
  get(brandId: string): Promise<Brand | null>
  /** The best first. */
  find(query: string): Promise<{ brands: Brand[]; products: Product[] }>
  saveBrand(input: BrandInput): Promise<Brand>
  removeBrand(brandId: string): Promise<void>
  saveProduct(input: ProductInput): Promise<Product>
  removeProduct(brandId: string, productId: string): Promise<void>
  addImage(input: PictureInput): Promise<BrandImage>
  removeImage(brandId: string, imageId: string): Promise<void>
  image(brandId: string, imageId: string): Promise<{ data: string; mime: string }>
}
