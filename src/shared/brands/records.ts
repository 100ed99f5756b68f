import { isObject } from '../json.ts'
import type { BrandFormat } from '../social/formats.ts'

/** Brands and their products. They belong to the user and are available in all files. */

/** Matches valid ids. They are also used as names of folders and files. */
const BRAND_ID = /^[0-9A-Za-z_-]{1,64}$/
export const isBrandId = (value: unknown): value is string =>
  typeof value === 'string' && BRAND_ID.test(value)

/** Purposes of images: the first two are for products, the others for the brand itself. */
export const IMAGE_ROLES = ['packshot', 'label', 'logo', 'style'] as const
export type PictureRole = (typeof IMAGE_ROLES)[number]
export const PICTURE_EXTENSION = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' } as const
export type PictureType = keyof typeof PICTURE_EXTENSION
export const isPictureType = (value: unknown): value is PictureType =>
  typeof value === 'string' && Object.hasOwn(PICTURE_EXTENSION, value)

export const MAX_BRAND_IMAGE_BYTES = 20 * 1024 * 1024
/** Maximum number of images of a brand, and of each product. */
export const MAX_IMAGES = 24

export interface BrandColor {
  name: string
  /** Colour as "#" and 3, 6 or 8 hexadecimal digits. */
  hex: string
}
export interface BrandImage {
  id: string
  role: PictureRole
  name: string
  mime: PictureType
  width: number
  height: number
}
export interface ProductLabel {
  id: string
  text: string
  /** "sharp" texts must be written exactly in generated images; "soft" ones are small print and stay illegible. */
  tier: 'sharp' | 'soft'
}
export interface Product {
  id: string
  brandId: string
  name: string
  shape: string
  images: BrandImage[]
  labels: ProductLabel[]
  labelsConfirmed: boolean
  notes: string
  created: number
  updated: number
  series?: string | null
}
export interface Brand {
  id: string
  name: string
  colors: BrandColor[]
  fonts: string[]
  tone: string
  logos: BrandImage[]
  formats: BrandFormat[]
  libraryFileKey: string | null
  products: Product[]
  created: number
  updated: number
  description?: string
  avatar?: string | null
}

export const defaultFormats = (): BrandFormat[] => [
  { id: 'post', name: 'Post', width: 1080, height: 1350 },
  { id: 'story', name: 'Story', width: 1080, height: 1920 },
  { id: 'square', name: 'Square post', width: 1080, height: 1080 },
]

// ---------------------------------------------------------------- reading stored brands

const text = (value: unknown) => (typeof value === 'string' ? value : '')
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)
const list = (value: unknown) => (Array.isArray(value) ? value.filter(isObject) : [])

const parseImages = (value: unknown): BrandImage[] =>
  list(value).flatMap(({ id, role, name, mime, width, height }) => {
    const known = IMAGE_ROLES.find((each) => each === role)
    if (!isBrandId(id) || !known || !isPictureType(mime)) return []
    return [{ id, role: known, name: text(name), mime, width: number(width), height: number(height) }]
  })

const parseProducts = (value: unknown, brandId: string): Product[] =>
  list(value).flatMap((product) => {
    const { id, name, shape, images, labels, labelsConfirmed, notes, created, updated, series } = product
    if (!isBrandId(id) || !text(name)) return []
    const texts = list(labels).flatMap((label): ProductLabel[] =>
      isBrandId(label.id) && text(label.text)
        ? [{ id: label.id, text: text(label.text), tier: label.tier === 'soft' ? 'soft' : 'sharp' }]
        : [],
    )
    return [
      {
        id,
        brandId,
        name: text(name),
        shape: text(shape),
        images: parseImages(images),
        labels: texts,
        labelsConfirmed: labelsConfirmed === true && texts.length > 0,
        notes: text(notes),
        created: number(created),
        updated: number(updated),
        ...(series !== undefined && { series: text(series) || null }),
      },
    ]
  })

/**
 * Reads a stored brand. Leaves out everything that is invalid, because users may have edited or copied the file.
 * Returns null if it isn't a brand.
 */
export function parseBrand(value: unknown, id: string): Brand | null {
  if (!isObject(value) || !text(value.name)) return null
  if (!Array.isArray(value.products) || !Array.isArray(value.logos)) return null
  const { description, avatar } = value
  return {
    id,
    name: text(value.name),
    colors: list(value.colors).flatMap(({ name, hex }) =>
      text(hex) ? [{ name: text(name), hex: text(hex) }] : [],
    ),
    fonts: Array.isArray(value.fonts) ? value.fonts.filter((font) => typeof font === 'string' && font) : [],
    tone: text(value.tone),
    logos: parseImages(value.logos),
    formats: list(value.formats).flatMap((format) => {
      const { width, height } = format
      if (!text(format.id) || !(number(width) > 0 && number(height) > 0)) return []
      return [{ id: text(format.id), name: text(format.name), width: number(width), height: number(height) }]
    }),
    libraryFileKey: text(value.libraryFileKey) || null,
    products: parseProducts(value.products, id),
    created: number(value.created),
    updated: number(value.updated),
    ...(typeof description === 'string' && { description }),
    ...(avatar !== undefined && { avatar: isBrandId(avatar) ? avatar : null }),
  }
}

export const findBrandImage = (brand: Brand, imageId: string): BrandImage | null =>
  [brand.logos, ...brand.products.map(({ images }) => images)].flat().find(({ id }) => id === imageId) ?? null
export const findLogo = ({ logos }: Pick<Brand, 'logos'>): BrandImage | null =>
  logos.find(({ role }) => role === 'logo') ?? null
export const findProductPhoto = ({ images }: Pick<Product, 'images'>): BrandImage | null =>
  images.find(({ role }) => role === 'packshot') ?? null
