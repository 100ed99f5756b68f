import { E_BUSY, type Placeholder } from '../../../../engine/index.ts'
import { sniffImage } from '../../../shared/media/sniff.ts'
import type { EditorController } from '../controller/controller.ts'
import { isViewOnly } from '../controller/modes.ts'
import { whenIdle } from '../session/idle.ts'
import { decodeImage } from './decode.ts'
import { deriveProgressive } from './import.ts'
import { normalizeHash } from './thumb-hash.ts'

/** What is shown comes first, in ms. */
const IDLE_MS = 2000
/** A hand that is still at it when the small copies are ready gets this long, in ms. */
const AGAIN_MS = 1000

/**
 * Makes a blur and a small copy of each picture that is shown and has none, as in older files, and writes them into the
 * document. One picture at a time, while nobody waits for any other.
 */
export function completePictures(ed: EditorController): () => void {
  const { engine, images } = ed
  const lacking = new Set<string>()
  const tried = new Set<string>()
  let made: Placeholder[] = []
  let cancel: (() => void) | null = null
  let deriving = false
  let ended = false

  const later = (ms = 0) => {
    if (cancel || deriving || ended) return
    if (ms > 0) {
      const timer = setTimeout(go, ms)
      cancel = () => clearTimeout(timer)
    } else cancel = whenIdle(go, IDLE_MS)
  }
  const go = () => {
    cancel = null
    if (engine.destroyed || isViewOnly(ed)) return
    if (images.loadingCount > 0) return later(AGAIN_MS)
    const [hash] = lacking
    if (hash === undefined) return write()
    lacking.delete(hash)
    tried.add(hash)
    deriving = true
    derive(hash)
      .catch(() => null)
      .then((found) => {
        deriving = false
        if (found) made.push(found)
        later()
      })
  }
  const write = () => {
    if (made.length === 0) return
    const { status, more } = engine.addPlaceholders(made)
    if (status === E_BUSY) return later(AGAIN_MS)
    if (more) return later()
    made = []
  }

  const derive = async (hash: string): Promise<Placeholder | null> => {
    const { store } = images
    const bytes = store && (await images.bytes(hash))
    const mime = bytes && sniffImage(bytes)
    const decoded = mime && !ended ? await decodeImage(bytes, mime) : null
    if (!store || !mime || !decoded) return null
    const { bitmap, profile } = decoded
    try {
      // a small copy has no profile of its own, and would be taken for the usual one
      if (profile === 'DISPLAY_P3' || ended) return null
      const { width, height } = bitmap
      const { thumbHash, thumbnail } = await deriveProgressive(bitmap, { hash, width, height, mime }, store)
      return thumbHash || thumbnail ? { hash, thumbHash, thumbnail: thumbnail?.hash ?? null } : null
    } finally {
      bitmap.close()
    }
  }

  const off = engine.on('REQUEST_IMAGE', ({ hash: raw, thumbHash, thumbnailHash }) => {
    const hash = thumbHash && thumbnailHash ? undefined : normalizeHash(raw)
    if (!hash || tried.has(hash)) return
    lacking.add(hash)
    later()
  })
  return () => {
    ended = true
    off()
    cancel?.()
  }
}
