import { packshotOf } from '../../../../shared/brands/records.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { sniffImage } from '../../../../shared/media/sniff.ts'
import { base64ToBytes } from '../../../../shared/schema/index.ts'
import { brandOf, brandsRepo, problemText } from '../../../brands/repo.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { ImportedImage } from '../../images/import.ts'
import { perFile } from '../../per-file.ts'

const LONGEST_NAME = 120
const WRONG_DATA = 'picture: give `data` (a PNG, JPEG, WebP or GIF as base64)'

function bytesOf(data: string): Uint8Array<ArrayBuffer> {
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

/** Takes a picture into the file. */
export async function importPicture(
  { images }: Pick<EditorController, 'images'>,
  { data, name = 'Picture' }: { data: string; name?: string },
): Promise<ImportedImage> {
  if (!images.store) throw new Error("Images can't be added to this file.")
  const bytes = bytesOf(data)
  const type = sniffImage(bytes)
  if (!type) throw new Error(WRONG_DATA)
  const file = new File([bytes], `${name.slice(0, LONGEST_NAME)}.${type.split('/')[1]}`, { type })
  const [image] = (await images.import([file])).images
  if (!image) throw new Error("picture: the image couldn't be decoded")
  return image
}

/** Products' photos by the product's and the photo's ids: each comes into a file once. */
const packshotsOf = perFile((_: EditorController) => ({ known: new Map<string, ImportedImage>() }))

interface Photo {
  image: ImportedImage | null
  /** Why a product's photo couldn't be read; null where it could, or where there is none. */
  problem: string | null
}

async function photoOf(ed: EditorController, brandId: string, productId: string): Promise<Photo> {
  const { known } = packshotsOf(ed)
  let name = productId
  try {
    const product = (await brandOf(brandId))?.products.find(({ id }) => id === productId)
    const photo = product && packshotOf(product)
    if (!photo) return { image: null, problem: null }
    name = product.name
    const key = `${productId} ${photo.id}`
    let image = known.get(key)
    if (!image) {
      const { data } = await brandsRepo().image(brandId, photo.id)
      known.set(key, (image = await importPicture(ed, { data, name })))
    }
    return { image, problem: null }
  } catch (error) {
    return { image: null, problem: `${name}: ${problemText(error)}` }
  }
}

export interface ProductPhotos {
  /** By the products' ids, where there are any. */
  photos: ReadonlyMap<string, ImportedImage>
  /** Whose photo couldn't be read, and why: whoever makes the posts says so. */
  problems: readonly string[]
}

/** Brings products' photos into the file, for posts about them. Never fails: the posts come without them. */
export async function productPhotos(
  ed: EditorController,
  products: Iterable<{ brandId: string; productId: string }>,
): Promise<ProductPhotos> {
  const asked = new Map<string, Photo>()
  for (const { brandId, productId } of products)
    if (!asked.has(productId)) asked.set(productId, await photoOf(ed, brandId, productId))
  return {
    photos: new Map([...asked].flatMap(([id, { image }]) => (image ? [[id, image] as const] : []))),
    problems: [...asked.values()].flatMap(({ problem }) => problem ?? []),
  }
}

/** Longer lists are nothing for a toast. */
const MOST_NAMED = 5

/** Says to the person who made the posts which photos they lack. */
export function tellPhotos({ problems }: ProductPhotos): void {
  if (problems.length === 0) return
  const named = problems.slice(0, MOST_NAMED).join('; ')
  const message = tp(
    problems.length,
    "A product's photo couldn't be read. {problems}",
    "The photos of {n} products couldn't be read. {problems}",
    { problems: problems.length > MOST_NAMED ? `${named}; …` : named },
  )
  showToast({ kind: 'error', message })
}

/** One that has come into the file already, for whoever can't wait. */
export function knownPicture(
  ed: EditorController,
  productId: string | null | undefined,
): ImportedImage | null {
  // the product may have got another photo since
  const own = [...packshotsOf(ed).known].findLast(([key]) => key.startsWith(`${productId} `))
  return own?.[1] ?? null
}
