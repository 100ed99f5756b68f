import { packshotOf } from '../../../../shared/brands/records.ts'
import { sniffImage } from '../../../../shared/media/sniff.ts'
import { base64ToBytes } from '../../../../shared/schema/index.ts'
import { brandOf, brandsRepo } from '../../../brands/repo.ts'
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

export async function productPicture(
  ed: EditorController,
  brandId: string,
  productId: string,
): Promise<ImportedImage | null> {
  const product = (await brandOf(brandId))?.products.find(({ id }) => id === productId)
  const photo = product && packshotOf(product)
  if (!photo) return null
  const { known } = packshotsOf(ed)
  const key = `${productId} ${photo.id}`
  let image = known.get(key)
  if (!image) {
    const { data } = await brandsRepo().image(brandId, photo.id)
    known.set(key, (image = await importPicture(ed, { data, name: product.name })))
  }
  return image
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
