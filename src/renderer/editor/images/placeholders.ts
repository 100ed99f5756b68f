import { E_BUSY, type ImagePreview } from '../../../../engine/index.ts'
import { detectImageType } from '../../../shared/media/detect-file-type.ts'
import type { EditorController } from '../controller/controller.ts'
import { isViewOnly } from '../controller/modes.ts'
import { whenIdle } from '../session/scheduling.ts'
import { decodeImage } from './decode.ts'
import { createAndStorePreviews } from './import-media.ts'
import { normalizeImageHash } from './thumb-hash.ts'

/** How long to wait for the page to be idle before a placeholder is created anyway, in ms. */
const MAX_IDLE_WAIT_MS = 2000
/**
 * How long to wait before trying again, in ms. A retry is needed if images are still loading, or if the user is
 * dragging something and the document can't be changed.
 */
const RETRY_MS = 1000

/**
 * Creates missing image placeholders, for example in older files: a blurred preview and a small version, which are
 * shown until the image has loaded. Handles one image at a time while no others are loading, and writes the
 * placeholders into the document. Returns a function that ends this.
 */
export function addMissingPlaceholdersWhenIdle(ed: EditorController): () => void {
  const { engine, images } = ed
  const withoutPlaceholders = new Set<string>()
  const tried = new Set<string>()
  let made: ImagePreview[] = []
  let cancel: (() => void) | null = null
  let deriving = false
  let ended = false

  const scheduleNext = (ms = 0) => {
    if (cancel || deriving || ended) return
    if (ms > 0) {
      const timer = setTimeout(createNext, ms)
      cancel = () => clearTimeout(timer)
    } else cancel = whenIdle(createNext, MAX_IDLE_WAIT_MS)
  }
  const createNext = () => {
    cancel = null
    if (engine.destroyed || isViewOnly(ed)) return
    if (images.loadingCount > 0) return scheduleNext(RETRY_MS)
    const [hash] = withoutPlaceholders
    if (hash === undefined) return write()
    withoutPlaceholders.delete(hash)
    tried.add(hash)
    deriving = true
    createPlaceholder(hash)
      .catch(() => null)
      .then((found) => {
        deriving = false
        if (found) made.push(found)
        scheduleNext()
      })
  }
  const write = () => {
    if (made.length === 0) return
    const { status, more } = engine.addPlaceholders(made)
    if (status === E_BUSY) return scheduleNext(RETRY_MS)
    if (more) return scheduleNext()
    made = []
  }

  const createPlaceholder = async (hash: string): Promise<ImagePreview | null> => {
    const { store } = images
    const bytes = store && (await images.bytes(hash))
    const mime = bytes && detectImageType(bytes)
    const decoded = mime && !ended ? await decodeImage(bytes, mime) : null
    if (!store || !mime || !decoded) return null
    const { bitmap, profile } = decoded
    try {
      // Don't create a small version for a wide-gamut image. It would have no colour profile, so its colours would be
      // wrong.
      if (profile === 'DISPLAY_P3' || ended) return null
      const { width, height } = bitmap
      const { thumbHash, thumbnail } = await createAndStorePreviews(
        bitmap,
        { hash, width, height, mime },
        store,
      )
      return thumbHash || thumbnail ? { hash, thumbHash, thumbnail: thumbnail?.hash ?? null } : null
    } finally {
      bitmap.close()
    }
  }

  const off = engine.on('REQUEST_IMAGE', ({ hash: raw, thumbHash, thumbnailHash }) => {
    const hash = thumbHash && thumbnailHash ? undefined : normalizeImageHash(raw)
    if (!hash || tried.has(hash)) return
    withoutPlaceholders.add(hash)
    scheduleNext()
  })
  return () => {
    ended = true
    off()
    cancel?.()
  }
}
