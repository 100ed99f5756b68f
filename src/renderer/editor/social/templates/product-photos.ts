import { findProductPhoto } from '../../../../shared/brands/records.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { detectImageType } from '../../../../shared/media/detect-file-type.ts'
import { base64ToBytes } from '../../../../shared/schema/index.ts'
import { brandsRepository, errorText, loadBrand } from '../../../brands/brands-repository.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { perFileService } from '../../file-services.ts'
import type { ImportedImage } from '../../images/import-media.ts'

const LONGEST_NAME = 120
const WRONG_DATA = 'picture: give `data` (a PNG, JPEG, WebP or GIF as base64)'

function decodeBase64Image(data: string): Uint8Array<ArrayBuffer> {
  const text = data
    .replace(/^\s*data:[^,]{0,200},/i, '')
    .replace(/\s+/g, '')
    .replaceAll('-', '+')
    .replaceAll('_', '/')
  try {
    return base64ToBytes(text) as Uint8Array<ArrayBuffer>
  } catch {
    throw new Error(WRONG_DATA)
  }
}

/** Adds an image to the file. `data` is its content in base64. */
export async function importBase64Image(
  { images }: Pick<EditorController, 'images'>,
  { data, name = 'Picture' }: { data: string; name?: string },
): Promise<ImportedImage> {
  if (!images.store) throw new Error("Images can't be added to this file.")
  const bytes = decodeBase64Image(data)
  const type = detectImageType(bytes)
  if (!type) throw new Error(WRONG_DATA)
  const file = new File([bytes], `${name.slice(0, LONGEST_NAME)}.${type.split('/')[1]}`, { type })
  const [image] = (await images.importFiles([file])).images
  if (!image) throw new Error("picture: the image couldn't be decoded")
  return image
}

/** Product photos that were already added to the file. The keys consist of the product's and the photo's id. */
const importedPhotosOf = perFileService((_: EditorController) => ({
  known: new Map<string, ImportedImage>(),
}))

interface Photo {
  image: ImportedImage | null
  /** Why the photo couldn't be read. Null if it could be, or if the product has none. */
  problem: string | null
}

async function importProductPhoto(ed: EditorController, brandId: string, productId: string): Promise<Photo> {
  const { known } = importedPhotosOf(ed)
  let name = productId
  try {
    const product = (await loadBrand(brandId))?.products.find(({ id }) => id === productId)
    const photo = product && findProductPhoto(product)
    if (!photo) return { image: null, problem: null }
    name = product.name
    const key = `${productId} ${photo.id}`
    let image = known.get(key)
    if (!image) {
      const { data } = await brandsRepository().image(brandId, photo.id)
      known.set(key, (image = await importBase64Image(ed, { data, name })))
    }
    return { image, problem: null }
  } catch (error) {
    return { image: null, problem: `${name}: ${errorText(error)}` }
  }
}

export interface ProductPhotos {
  /** The photos by product id. Products without a photo are missing. */
  photos: ReadonlyMap<string, ImportedImage>
  /** The names of products whose photo couldn't be read, each with the reason. The caller shows them to the user. */
  problems: readonly string[]
}

/**
 * Adds the photos of products to the file, for posts about them. Never fails: if a photo can't be read, the posts are
 * created without it.
 */
export async function importProductPhotos(
  ed: EditorController,
  products: Iterable<{ brandId: string; productId: string }>,
): Promise<ProductPhotos> {
  const asked = new Map<string, Photo>()
  for (const { brandId, productId } of products)
    if (!asked.has(productId)) asked.set(productId, await importProductPhoto(ed, brandId, productId))
  return {
    photos: new Map([...asked].flatMap(([id, { image }]) => (image ? [[id, image] as const] : []))),
    problems: [...asked.values()].flatMap(({ problem }) => problem ?? []),
  }
}

/** Maximum number of products to name in the error message. */
const MAX_LISTED_PROBLEMS = 5

/** Tells the user which product photos are missing in the new posts. */
export function showPhotoProblems({ problems }: ProductPhotos): void {
  if (problems.length === 0) return
  const named = problems.slice(0, MAX_LISTED_PROBLEMS).join('; ')
  const message = tp(
    problems.length,
    "A product's photo couldn't be read. {problems}",
    "The photos of {n} products couldn't be read. {problems}",
    { problems: problems.length > MAX_LISTED_PROBLEMS ? `${named}; …` : named },
  )
  showToast({ kind: 'error', message })
}

/** Returns a product photo that was already added to the file, for callers that can't wait. */
export function findImportedProductPhoto(
  ed: EditorController,
  productId: string | null | undefined,
): ImportedImage | null {
  // take the last one, because the product may have got another photo since
  const own = [...importedPhotosOf(ed).known].findLast(([key]) => key.startsWith(`${productId} `))
  return own?.[1] ?? null
}
