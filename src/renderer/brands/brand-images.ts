import { useEffect, useState, useSyncExternalStore } from 'react'
import {
  type BrandImage,
  isPictureType,
  MAX_BRAND_IMAGE_BYTES,
  MAX_IMAGES,
  type PictureRole,
} from '../../shared/brands/records.ts'
import { t } from '../../shared/i18n/index.ts'
import { base64ToBytes } from '../../shared/schema/index.ts'
import type { BrandsRepository } from '../../shared/store/index.ts'
import { isSvgFile, SVG_TYPE } from '../../shared/svg/detect.ts'
import { drawScaled, fitSize } from '../editor/images/scale.ts'
import { brandsRepository } from './brands-repository.ts'

/**
 * Longest side of a displayed image in pixels. Larger images are reduced, because a hundred photos from a camera would
 * fill the memory.
 */
const MAX_SHOWN_SIZE = 640
/** How long an image stays in memory after it was last shown, in ms. The next page often shows it again. */
const RELEASE_DELAY_MS = 10_000

interface LoadedImage {
  url: Promise<string>
  users: number
  timer?: ReturnType<typeof setTimeout>
}
const loadedImages = new Map<string, LoadedImage>()

async function loadReducedImageUrl(brandId: string, imageId: string): Promise<string> {
  const { data, mime } = await brandsRepository().image(brandId, imageId)
  const file = new Blob([base64ToBytes(data) as Uint8Array<ArrayBuffer>], { type: mime })
  const bitmap = await createImageBitmap(file)
  try {
    const { width, height } = fitSize(bitmap.width, bitmap.height, MAX_SHOWN_SIZE)
    if (width === bitmap.width) return URL.createObjectURL(file)
    const canvas = await drawScaled(bitmap, width, height)
    return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/webp', quality: 0.9 }))
  } finally {
    bitmap.close()
  }
}

function acquireImage(brandId: string, imageId: string): { url: Promise<string>; release: () => void } {
  const key = `${brandId}/${imageId}`
  let one = loadedImages.get(key)
  if (!one) {
    const made: LoadedImage = { url: loadReducedImageUrl(brandId, imageId), users: 0 }
    loadedImages.set(key, (one = made))
    // after a failure, load the image again the next time it is needed
    made.url.catch(() => loadedImages.get(key) === made && loadedImages.delete(key))
  }
  const held = one
  held.users++
  clearTimeout(held.timer)
  const release = () => {
    if (--held.users > 0) return
    held.timer = setTimeout(() => {
      if (loadedImages.get(key) === held) loadedImages.delete(key)
      held.url.then((url) => URL.revokeObjectURL(url)).catch(() => {})
    }, RELEASE_DELAY_MS)
  }
  return { url: held.url, release }
}

/** Returns the URL of a stored image, reduced in size for the screen. Returns null while it is loading. */
export function useImageUrl(brandId: string, imageId: string | null | undefined): string | null {
  const [at, setAt] = useState<{ id: string; url: string } | null>(null)
  useEffect(() => {
    if (!imageId) return
    let isCurrent = true
    const { url, release } = acquireImage(brandId, imageId)
    url.then((found) => isCurrent && setAt({ id: imageId, url: found })).catch(() => {})
    return () => {
      isCurrent = false
      release()
    }
  }, [brandId, imageId])
  return at && at.id === imageId ? at.url : null
}

export interface StagedPicture {
  key: string
  role: PictureRole
  name: string
  /** The file's content as base64. */
  data: string
  url: string
}

let stagedCount = 0

const readAsDataUrl = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error ?? new Error(t("The file can't be read")))
    reader.readAsDataURL(file)
  })

/** Longest side in pixels of an image that is made from an SVG file. A logo must stay sharp in a large design. */
const SVG_IMAGE_SIZE = 2048

/**
 * Converts an SVG file to a PNG image, because the brand library can't store SVG files. Other files are returned
 * unchanged.
 */
export async function convertToPngIfSvg(file: File): Promise<File> {
  if (!isSvgFile(file)) return file
  const drawing = new Image()
  drawing.src = await readAsDataUrl(new File([file], file.name, { type: SVG_TYPE }))
  try {
    await drawing.decode()
    const scale = SVG_IMAGE_SIZE / Math.max(drawing.naturalWidth, drawing.naturalHeight)
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(drawing.naturalWidth * scale)),
      Math.max(1, Math.round(drawing.naturalHeight * scale)),
    )
    canvas.getContext('2d')!.drawImage(drawing, 0, 0, canvas.width, canvas.height)
    const picture = await canvas.convertToBlob({ type: 'image/png' })
    return new File([picture], file.name.replace(/(\.svg)?$/i, '.png'), { type: 'image/png' })
  } catch {
    // return the SVG file unchanged; the caller then rejects it because of its type
    return file
  }
}

function rejectionMessage({ name, type, size }: File): string | null {
  if (!isPictureType(type))
    return name
      ? t("{name} isn't a PNG, JPEG or WebP picture", { name })
      : t("That file isn't a PNG, JPEG or WebP picture")
  if (size <= MAX_BRAND_IMAGE_BYTES) return null
  return name ? t('{name} is over 20 MB', { name }) : t('That picture is over 20 MB')
}

export async function stageFiles(
  files: readonly File[],
  role: PictureRole,
): Promise<{ staged: StagedPicture[]; refused: string[] }> {
  const result = { staged: [] as StagedPicture[], refused: [] as string[] }
  for (const given of files) {
    const file = await convertToPngIfSvg(given)
    const refusal = rejectionMessage(file)
    if (refusal) {
      result.refused.push(refusal)
      continue
    }
    const url = await readAsDataUrl(file)
    const name = file.name || `${role}.${file.type.slice('image/'.length)}`
    result.staged.push({ key: `s${++stagedCount}`, role, name, data: url.slice(url.indexOf(',') + 1), url })
  }
  return result
}

interface Edits {
  staged: readonly StagedPicture[]
  /** Ids of stored images that the user has removed. */
  removed: readonly string[]
}

/**
 * The images that the user has added and removed in a form. Each change is deleted from here once it has been saved.
 * Saving again after an error therefore doesn't repeat it.
 */
export class PictureEdits {
  #state: Edits = { staged: [], removed: [] }
  readonly #listeners = new Set<() => void>()

  get = (): Edits => this.#state
  subscribe = (listener: () => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
  #set(patch: Partial<Edits>) {
    this.#state = { ...this.#state, ...patch }
    for (const listener of [...this.#listeners]) listener()
  }

  stage = (list: readonly StagedPicture[]) => this.#set({ staged: [...this.#state.staged, ...list] })
  unstage = (key: string) =>
    this.#set({ staged: this.#state.staged.filter((picture) => picture.key !== key) })
  removeStored = (id: string) => this.#set({ removed: [...this.#state.removed, id] })

  /**
   * Saves the added and removed images. New images are added before old ones are deleted, so that nothing is lost if a
   * new image is rejected. Only if the brand or product has no space for more images, an old one is deleted first.
   */
  async saveChanges(
    repository: Pick<BrandsRepository, 'addImage' | 'removeImage'>,
    brandId: string,
    productId: string | undefined,
    stored: readonly BrandImage[],
  ): Promise<void> {
    let count = stored.length
    const removeOne = async () => {
      const [id] = this.#state.removed
      if (!id) return false
      await repository.removeImage(brandId, id)
      this.#set({ removed: this.#state.removed.filter((each) => each !== id) })
      count--
      return true
    }
    for (const { key, role, name, data } of this.#state.staged) {
      if (count >= MAX_IMAGES) await removeOne()
      await repository.addImage({ brandId, ...(productId && { productId }), role, name, data })
      this.unstage(key)
      count++
    }
    while (await removeOne());
  }
}

/**
 * The added and removed images of each form, by form id. They are kept when a form is closed, but not when the page is
 * closed, because images are too large for local storage.
 */
const editsByForm = new Map<string, PictureEdits>()

/** Returns the images that the user has added and removed in a form. */
export function usePictureEdits(formId: string): PictureEdits {
  const [edits] = useState(() => editsByForm.get(formId) ?? new PictureEdits())
  useEffect(() => {
    editsByForm.set(formId, edits)
  }, [formId, edits])
  useSyncExternalStore(edits.subscribe, edits.get)
  return edits
}

export const forgetPictureEdits = (about: string): void => void editsByForm.delete(about)
