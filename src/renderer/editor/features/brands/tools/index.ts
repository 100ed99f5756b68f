/*
 * Gives agents access to the brands repository: they can search, read and save brands and
 * products, add and view images, and have labels read. Each tool checks its arguments first, and a
 * failed check ends the call through `rejectCall` with a message for the agent. Results pass
 * through the view functions, which choose the fields an agent sees. Optional fields of the wrong
 * type are dropped without an error, while missing required ones reject the call.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { findMissingItems } from '../../../../../shared/brands/missing.ts'
import {
  type Brand,
  type BrandImage,
  IMAGE_ROLES,
  type Product,
} from '../../../../../shared/brands/records.ts'
import type { BrandInput, ProductInput } from '../../../../../shared/store/index.ts'
import { brandsRepository } from '../../../../brands/brands-repository.ts'
import { type AgentToolFunctions, rejectCall } from '../../../agents/calls/tool-env.ts'
import { shrinkForModel } from '../../../images/scale.ts'
import { readAndSaveLabels } from './labels.ts'

type Args = Readonly<Record<string, unknown>>

/** The maximum length of the longer side of images that agents receive, in px. */
const MAX_IMAGE_SIDE = 1568
const PATH_REFUSAL =
  "A file path can't be read here: only the desktop app's main process reads paths. Give the picture's bytes as `data` (base64), or ask the owner to drop the picture into the library."

/**
 * Blank text counts as missing, but valid text is returned untrimmed.
 */
function requiredText(args: Args, name: string): string {
  const value = args[name]
  return typeof value === 'string' && value.trim() ? value : rejectCall(`${name} is required`)
}

/**
 * An omitted argument is undefined and fails each of these checks, so it counts as not given. Null
 * passes only where it is a value of its own, as for `libraryFileKey` and `series`.
 */
const isText = (value: unknown) => typeof value === 'string'
const isTextOrNull = (value: unknown) => value === null || isText(value)
const isFlag = (value: unknown) => typeof value === 'boolean'

/**
 * Returns the arguments that have the right type. The others are omitted, so that the store keeps the current values.
 */
const pickValidArgs = <T>(args: Args, checks: Readonly<Record<string, (value: unknown) => boolean>>) =>
  Object.fromEntries(
    Object.entries(checks).flatMap(([name, fits]) => (fits(args[name]) ? [[name, args[name]]] : [])),
  ) as Partial<T>

const imageView = ({ id, role, name, width, height }: BrandImage) => ({ id, role, name, width, height })
/**
 * `series` becomes null when it is undefined, because JSON would otherwise leave the key out and
 * the agent couldn't see that the field exists.
 */
const productView = (product: Product) => {
  const { id, name, series = null, shape, notes, images, labels, labelsConfirmed } = product
  return { id, name, series, shape, notes, images: images.map(imageView), labels, labelsConfirmed }
}
const brandView = (brand: Brand) => {
  const { id, name, colors, fonts, tone, formats, libraryFileKey, logos, products } = brand
  return {
    id,
    name,
    colors,
    fonts,
    tone,
    formats,
    libraryFileKey,
    logos: logos.map(imageView),
    products: products.map(productView),
  }
}

/**
 * Products are returned beside the brands, as a product can match when its brand doesn't. The full
 * list is needed only to look up the names of their brands; a product whose brand isn't in it gets
 * an empty brand name.
 */
async function findBrandsAndProducts(args: Args): Promise<ToolResult> {
  const repo = brandsRepository()
  const [{ brands, products }, all] = await Promise.all([repo.find(requiredText(args, 'query')), repo.list()])
  const named = ({ id, name }: { id: string; name: string }) => ({ id, name })
  return createTextResult({
    brands: brands.map((brand) => ({ ...named(brand), products: brand.products.map(named) })),
    products: products.map((product) => ({
      ...named(product),
      brandId: product.brandId,
      brand: all.find(({ id }) => id === product.brandId)?.name ?? '',
    })),
  })
}

async function getBrand(args: Args): Promise<ToolResult> {
  const brand = await brandsRepository().get(requiredText(args, 'brandId'))
  return createTextResult(brandView(brand ?? rejectCall("That brand isn't in the library")))
}

/**
 * An unknown brand isn't rejected here: null goes on to `findMissingItems`, which words the
 * answer. Product ids that the brand doesn't have are dropped, so if none of them match, the list
 * is empty, just as when no ids were given.
 */
async function listMissingBrandItems(args: Args): Promise<ToolResult> {
  const brand = await brandsRepository().get(requiredText(args, 'brandId'))
  const wanted: readonly unknown[] = Array.isArray(args.productIds) ? args.productIds : []
  return createTextResult(
    findMissingItems(brand, brand?.products.filter(({ id }) => wanted.includes(id)) ?? []),
  )
}

/**
 * The name is required even when an existing brand is changed. With `colors: 'red'` and `tone:
 * 'Warm'`, only the tone reaches the store, since colors must be an array.
 */
async function saveBrand(args: Args): Promise<ToolResult> {
  const input = pickValidArgs<BrandInput>(args, {
    id: isText,
    colors: Array.isArray,
    fonts: Array.isArray,
    tone: isText,
    formats: Array.isArray,
    libraryFileKey: isTextOrNull,
  })
  return createTextResult(
    brandView(await brandsRepository().saveBrand({ ...input, name: requiredText(args, 'name') })),
  )
}

/**
 * `brandId` and `name` are spread last and come from the required arguments, so the optional input
 * can't replace them.
 */
async function saveProduct(args: Args): Promise<ToolResult> {
  const [brandId, name] = [requiredText(args, 'brandId'), requiredText(args, 'name')]
  const input = pickValidArgs<ProductInput>(args, {
    id: isText,
    series: isTextOrNull,
    shape: isText,
    labels: Array.isArray,
    labelsConfirmed: isFlag,
    notes: isText,
  })
  return createTextResult(productView(await brandsRepository().saveProduct({ ...input, brandId, name })))
}

/**
 * A path without data gets its own refusal, which tells the agent what to send instead. An image
 * without a valid `productId` is stored with null there, so it belongs to the brand itself.
 */
async function addBrandImage(args: Args): Promise<ToolResult> {
  const brandId = requiredText(args, 'brandId')
  const role =
    IMAGE_ROLES.find((each) => each === args.role) ?? rejectCall(`role is one of ${IMAGE_ROLES.join(', ')}`)
  const { data, path, productId, name } = args
  if (typeof data !== 'string' || !data)
    return rejectCall(
      typeof path === 'string' && path ? PATH_REFUSAL : 'data (the picture as base64) is required',
    )
  // Agents may send a whole data URL. The prefix is cut off, so `data:image/png;base64,AAAA` is
  // stored as `AAAA`; plain base64 stays as it is.
  const image = await brandsRepository().addImage({
    brandId,
    role,
    productId: typeof productId === 'string' && productId ? productId : null,
    name: typeof name === 'string' ? name : '',
    data: data.replace(/^data:[^,]{0,200};base64,/i, ''),
  })
  return createTextResult(imageView(image))
}

/**
 * Returns image content instead of text, so that the model sees the picture. It is shrunk first,
 * and the MIME type is that of the shrunk image, not of the stored one.
 */
async function getBrandImage(args: Args): Promise<ToolResult> {
  const stored = await brandsRepository().image(requiredText(args, 'brandId'), requiredText(args, 'imageId'))
  const { data, mime } = await shrinkForModel(stored, MAX_IMAGE_SIDE)
  return { content: [{ type: 'image', data, mimeType: mime }] }
}

/**
 * Agents' tools for the user's brands and products. These don't belong to a file, so the tools work the same in every
 * file.
 */
export const tools: AgentToolFunctions = {
  library_find: (_env, args) => findBrandsAndProducts(args),
  library_get: (_env, args) => getBrand(args),
  library_missing: (_env, args) => listMissingBrandItems(args),
  library_save_brand: (_env, args) => saveBrand(args),
  library_save_product: (_env, args) => saveProduct(args),
  library_add_image: (_env, args) => addBrandImage(args),
  library_read_labels: async (_env, args) =>
    createTextResult(await readAndSaveLabels(requiredText(args, 'brandId'), requiredText(args, 'productId'))),
  library_image: (_env, args) => getBrandImage(args),
}
