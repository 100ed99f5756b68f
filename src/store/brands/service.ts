import {
  type Brand,
  type BrandImage,
  defaultFormats,
  findBrandImage,
  IMAGE_ROLES,
  isBrandId,
  MAX_IMAGES,
  PICTURE_EXTENSION,
  type Product,
  parseBrand,
} from '../../shared/brands/records.ts'
import { compareByName, rankMatches, scoreNameMatch } from '../../shared/brands/search.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { bytesToBase64 } from '../../shared/schema/index.ts'
import { normalizeForSearch } from '../../shared/store/browse.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { type BrandsRepository, StoreError } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { SerialQueue } from '../serial-queue.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { decodeBase64Image, readImageInfo } from './brand-images.ts'
import {
  cleanColors,
  cleanFonts,
  cleanFormats,
  cleanLabels,
  newUnusedId,
  truncatedText,
  unifySeriesName,
} from './clean-input.ts'
import type { BrandFiles } from './files.ts'

export interface BrandsHost {
  files: BrandFiles
  log: Log
  now(): number
}

const notFoundError = (message: string) => new StoreError('not-found', message)
const missingProductError = () => notFoundError(t("That product isn't in the library"))
const isSameName = (a: string, b: string) => normalizeForSearch(a) === normalizeForSearch(b)
const imageFileName = ({ id, mime }: BrandImage) => `${id}.${PICTURE_EXTENSION[mime]}`
const objectOrEmpty = <Input extends object>(input: Input): Partial<Input> => (isObject(input) ? input : {})

/**
 * Stores the user's brands with their products and images. Returned objects are copies, so callers can change them
 * safely.
 */
export class BrandsService {
  /** Emits the id of each brand that was changed or deleted. */
  readonly events = new Emitter<string>()
  readonly #host: BrandsHost
  readonly #queue = new SerialQueue()
  #loaded: Map<string, Brand> | null = null

  constructor(host: BrandsHost) {
    this.#host = host
  }

  async #brands(): Promise<Map<string, Brand>> {
    if (this.#loaded) return this.#loaded
    const { files, log } = this.#host
    const brands = new Map<string, Brand>()
    for (const id of (await files.folders()).filter(isBrandId)) {
      const isSound = (value: unknown) => parseBrand(value, id) !== null
      const brand = parseBrand(await files.load(id, isSound).catch(() => null), id)
      if (brand) brands.set(id, brand)
      else log('warn', `brands: ${id}/brand.json can't be read`)
    }
    this.#loaded = brands
    return brands
  }

  async #getBrand(brandId: unknown): Promise<Brand> {
    const brand = (await this.#brands()).get(brandId as string)
    if (!brand) throw notFoundError(t("That brand isn't in the library"))
    return structuredClone(brand)
  }

  async #saveRecord(brand: Brand): Promise<Brand> {
    const changed = { ...brand, updated: this.#host.now() }
    await this.#host.files.save(brand.id, changed)
    this.#loaded!.set(brand.id, changed)
    this.events.emit(brand.id)
    return structuredClone(changed)
  }

  /** Deletes image files that a brand's record no longer mentions. If this fails, the leftover file does no harm. */
  async #removeFiles(brandId: string, images: readonly BrandImage[]) {
    const { files, log } = this.#host
    for (const image of images)
      await files
        .removePicture(brandId, imageFileName(image))
        .catch((error) => log('warn', "brands: a picture wasn't removed", error))
  }

  async #saveBrand(given: Parameters<BrandsRepository['saveBrand']>[0]): Promise<Brand> {
    const input = objectOrEmpty(given)
    const name = truncatedText(input.name, 120)
    if (!name) throw invalidInputError(t('A brand needs a name'))
    const all = await this.#brands()
    const old = input.id === undefined ? null : await this.#getBrand(input.id)
    if ([...all.values()].some((each) => each.id !== old?.id && isSameName(each.name, name)))
      throw invalidInputError(t('There is already a brand named {name}', { name }))
    const now = this.#host.now()
    const brand: Brand = old ?? {
      id: newUnusedId((id) => all.has(id)),
      name,
      colors: [],
      fonts: [],
      tone: '',
      logos: [],
      formats: defaultFormats(),
      libraryFileKey: null,
      products: [],
      created: now,
      updated: now,
    }
    brand.name = name
    if (input.colors != null) brand.colors = cleanColors(input.colors)
    if (input.fonts != null) brand.fonts = cleanFonts(input.fonts)
    if (input.tone !== undefined) brand.tone = truncatedText(input.tone, 2000)
    if (input.description !== undefined) brand.description = truncatedText(input.description, 150)
    if (input.avatar !== undefined)
      brand.avatar = brand.logos.find(({ id, role }) => id === input.avatar && role === 'logo')?.id ?? null
    if (input.formats != null) brand.formats = cleanFormats(input.formats)
    if (input.libraryFileKey !== undefined)
      brand.libraryFileKey = truncatedText(input.libraryFileKey, 64) || null
    return this.#saveRecord(brand)
  }

  async #saveProduct(given: Parameters<BrandsRepository['saveProduct']>[0]): Promise<Product> {
    const input = objectOrEmpty(given)
    const brand = await this.#getBrand(input.brandId)
    const name = truncatedText(input.name, 120)
    if (!name) throw invalidInputError(t('A product needs a name'))
    const old = brand.products.find(({ id }) => id === input.id)
    if (input.id !== undefined && !old) throw missingProductError()
    const others = brand.products.filter((each) => each !== old)
    if (others.some((each) => isSameName(each.name, name)))
      throw invalidInputError(`${brand.name} already has a product named ${name}`)
    const now = this.#host.now()
    const id = old?.id ?? newUnusedId((taken) => others.some((each) => each.id === taken))
    const product: Product = old ?? {
      id,
      brandId: brand.id,
      name,
      shape: '',
      images: [],
      labels: [],
      labelsConfirmed: false,
      notes: '',
      created: now,
      updated: now,
    }
    product.name = name
    if (input.series !== undefined) product.series = unifySeriesName(input.series, others)
    if (input.shape !== undefined) product.shape = truncatedText(input.shape, 2000)
    if (input.notes !== undefined) product.notes = truncatedText(input.notes, 4000)
    if (Array.isArray(input.labels)) {
      const labels = cleanLabels(input.labels)
      const said = (list: Product['labels']) => JSON.stringify(list.map(({ text, tier }) => [text, tier]))
      // the user has to confirm changed label texts again
      if (said(labels) !== said(product.labels)) product.labelsConfirmed = false
      product.labels = labels
    }
    if (input.labelsConfirmed !== undefined) product.labelsConfirmed = Boolean(input.labelsConfirmed)
    if (!product.labels.length) product.labelsConfirmed = false
    product.updated = now
    if (!old) brand.products.push(product)
    await this.#saveRecord(brand)
    return structuredClone(product)
  }

  async #addImage(given: Parameters<BrandsRepository['addImage']>[0]): Promise<BrandImage> {
    const input = objectOrEmpty(given)
    const brand = await this.#getBrand(input.brandId)
    const role = IMAGE_ROLES.find((each) => each === input.role)
    if (!role) throw invalidInputError(`A picture's role is one of ${IMAGE_ROLES.join(', ')}`)
    const product = brand.products.find(({ id }) => id === input.productId)
    if (input.productId && !product) throw missingProductError()
    const ofProduct = role === 'packshot' || role === 'label'
    if (ofProduct && !product)
      throw invalidInputError(
        `A ${role === 'label' ? 'label close-up' : 'product photo'} belongs to a product`,
      )
    if (!ofProduct && product)
      throw invalidInputError(`A ${role} picture belongs to the brand, not to a product`)
    const bytes = decodeBase64Image(input.data)
    const picture = readImageInfo(bytes)
    if (!picture) throw invalidInputError(t('Only PNG, JPEG and WebP pictures can be added'))
    const list = product?.images ?? brand.logos
    if (list.length >= MAX_IMAGES) throw invalidInputError(t('At most {n} pictures here', { n: MAX_IMAGES }))
    const image: BrandImage = {
      id: newUnusedId((id) => findBrandImage(brand, id) !== null),
      role,
      name: truncatedText(input.name, 120) || `${role}.${PICTURE_EXTENSION[picture.mime]}`,
      mime: picture.mime,
      width: picture.width,
      height: picture.height,
    }
    // save the file first, so that the record never mentions a missing image
    await this.#host.files.savePicture(brand.id, imageFileName(image), bytes)
    list.push(image)
    await this.#saveRecord(brand)
    return { ...image }
  }

  async #removeBrand(brandId: string): Promise<void> {
    if (!isBrandId(brandId)) throw invalidInputError('Bad brand id')
    const all = await this.#brands()
    if (!all.has(brandId)) return
    await this.#host.files.removeBrand(brandId)
    all.delete(brandId)
    this.events.emit(brandId)
  }

  createRepository(): BrandsRepository {
    const inTurn = <T>(task: () => Promise<T>) => this.#queue.run(task)
    const listed = async () => structuredClone([...(await this.#brands()).values()]).sort(compareByName)
    return {
      list: () => inTurn(listed),
      get: (id) => inTurn(async () => structuredClone((await this.#brands()).get(id) ?? null)),
      find: (given) =>
        inTurn(async () => {
          const query = truncatedText(given, 500)
          const brands = await listed()
          const score = ({ name }: { name: string }) => scoreNameMatch(name, query)
          const products = brands.flatMap((brand) => brand.products)
          return {
            brands: rankMatches(brands, score, compareByName),
            products: rankMatches(products, score, compareByName),
          }
        }),
      saveBrand: (input) => inTurn(() => this.#saveBrand(input)),
      removeBrand: (id) => inTurn(() => this.#removeBrand(id)),
      saveProduct: (input) => inTurn(() => this.#saveProduct(input)),
      removeProduct: (brandId, productId) =>
        inTurn(async () => {
          const brand = await this.#getBrand(brandId)
          const gone = brand.products.find(({ id }) => id === productId)
          if (!gone) return
          await this.#saveRecord({ ...brand, products: brand.products.filter((each) => each !== gone) })
          await this.#removeFiles(brandId, gone.images)
        }),
      addImage: (input) => inTurn(() => this.#addImage(input)),
      removeImage: (brandId, imageId) =>
        inTurn(async () => {
          const brand = await this.#getBrand(brandId)
          const gone = findBrandImage(brand, imageId)
          if (!gone) return
          const without = (list: readonly BrandImage[]) => list.filter((each) => each !== gone)
          const products = brand.products.map((each) => ({ ...each, images: without(each.images) }))
          await this.#saveRecord({ ...brand, logos: without(brand.logos), products })
          await this.#removeFiles(brandId, [gone])
        }),
      image: (brandId, imageId) =>
        inTurn(async () => {
          const image = findBrandImage(await this.#getBrand(brandId), imageId)
          if (!image) throw notFoundError(t("That picture isn't in the library"))
          const bytes = await this.#host.files.picture(brandId, imageFileName(image))
          if (!bytes) throw notFoundError(t("That picture's file is missing"))
          return { data: bytesToBase64(bytes), mime: image.mime }
        }),
    }
  }
}
