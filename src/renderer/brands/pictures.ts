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
import { isSvgFile, SVG_TYPE } from '../../shared/svg/sniff.ts'
import { drawScaled, fitted } from '../editor/images/scale.ts'
import { brandsRepo } from './repo.ts'

// ---------------------------------------------------------------- stored pictures

/** Longest side in px: a hundred photos from cameras would fill the memory. */
const SHOWN = 640
/** Given back this many ms after nobody shows it any more: the next page may. */
const KEPT_MS = 10_000

interface Shown {
  url: Promise<string>
  users: number
  timer?: ReturnType<typeof setTimeout>
}
const shown = new Map<string, Shown>()

async function reducedUrl(brandId: string, imageId: string): Promise<string> {
  const { data, mime } = await brandsRepo().image(brandId, imageId)
  const file = new Blob([base64ToBytes(data) as Uint8Array<ArrayBuffer>], { type: mime })
  const bitmap = await createImageBitmap(file)
  try {
    const { width, height } = fitted(bitmap.width, bitmap.height, SHOWN)
    if (width === bitmap.width) return URL.createObjectURL(file)
    const canvas = await drawScaled(bitmap, width, height)
    return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/webp', quality: 0.9 }))
  } finally {
    bitmap.close()
  }
}

function hold(brandId: string, imageId: string): { url: Promise<string>; release: () => void } {
  const key = `${brandId}/${imageId}`
  let one = shown.get(key)
  if (!one) {
    const made: Shown = { url: reducedUrl(brandId, imageId), users: 0 }
    shown.set(key, (one = made))
    // a later look asks again
    made.url.catch(() => shown.get(key) === made && shown.delete(key))
  }
  const held = one
  held.users++
  clearTimeout(held.timer)
  const release = () => {
    if (--held.users > 0) return
    held.timer = setTimeout(() => {
      if (shown.get(key) === held) shown.delete(key)
      held.url.then((url) => URL.revokeObjectURL(url)).catch(() => {})
    }, KEPT_MS)
  }
  return { url: held.url, release }
}

/** A stored picture's address, reduced for the screen; null until it is there. */
export function useImageUrl(brandId: string, imageId: string | null | undefined): string | null {
  const [at, setAt] = useState<{ id: string; url: string } | null>(null)
  useEffect(() => {
    if (!imageId) return
    let isCurrent = true
    const { url, release } = hold(brandId, imageId)
    url.then((found) => isCurrent && setAt({ id: imageId, url: found })).catch(() => {})
    return () => {
      isCurrent = false
      release()
    }
  }, [brandId, imageId])
  return at && at.id === imageId ? at.url : null
}

// ---------------------------------------------------------------- pictures of a form

export interface StagedPicture {
  key: string
  role: PictureRole
  name: string
  /** The file's bytes as base64. */
  data: string
  url: string
}

let staged = 0

const dataUrl = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error ?? new Error(t("The file can't be read")))
    reader.readAsDataURL(file)
  })

/** Longest side in px of a picture made from a drawing: a logo must stay sharp on a large post. */
const DRAWN = 2048

/** Brands keep pictures only: a drawing, as most logos are, becomes one. */
export async function drawnPicture(file: File): Promise<File> {
  if (!isSvgFile(file)) return file
  const drawing = new Image()
  drawing.src = await dataUrl(new File([file], file.name, { type: SVG_TYPE }))
  try {
    await drawing.decode()
    const scale = DRAWN / Math.max(drawing.naturalWidth, drawing.naturalHeight)
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(drawing.naturalWidth * scale)),
      Math.max(1, Math.round(drawing.naturalHeight * scale)),
    )
    canvas.getContext('2d')!.drawImage(drawing, 0, 0, canvas.width, canvas.height)
    const picture = await canvas.convertToBlob({ type: 'image/png' })
    return new File([picture], file.name.replace(/(\.svg)?$/i, '.png'), { type: 'image/png' })
  } catch {
    // refused by its type, like any other that is no picture
    return file
  }
}

function refusalOf({ name, type, size }: File): string | null {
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
    const file = await drawnPicture(given)
    const refusal = refusalOf(file)
    if (refusal) {
      result.refused.push(refusal)
      continue
    }
    const url = await dataUrl(file)
    const name = file.name || `${role}.${file.type.slice('image/'.length)}`
    result.staged.push({ key: `s${++staged}`, role, name, data: url.slice(url.indexOf(',') + 1), url })
  }
  return result
}

interface Edits {
  staged: readonly StagedPicture[]
  /** Ids of stored ones that go. */
  removed: readonly string[]
}

/** What was chosen and taken away in a form. What has reached the store leaves it, so a second press repeats nothing. */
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

  /** New ones come in before old ones go: a refusal then loses nothing. A full list has to make room first. */
  async apply(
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

/** They outlast the form, as what is typed does, until the page goes: they are too large to be written down. */
const editsOf = new Map<string, PictureEdits>()

/** `about`: what the form is about. */
export function usePictureEdits(about: string): PictureEdits {
  const [edits] = useState(() => editsOf.get(about) ?? new PictureEdits())
  useEffect(() => {
    editsOf.set(about, edits)
  }, [about, edits])
  useSyncExternalStore(edits.subscribe, edits.get)
  return edits
}

export const forgetPictures = (about: string): void => void editsOf.delete(about)
