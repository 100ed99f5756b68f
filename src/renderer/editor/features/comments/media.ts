/*
 * Supplies the browser side of comment attachments: stored bytes go to the given image store, and
 * sizes and video thumbnails are worked out here from the chosen file.
 */
import { showToast } from '../../../design/index.ts'
import type { ImageStore } from '../../source/document-source.ts'
import { type AttachmentHost, THUMB_FALLBACK } from './attachments.ts'

const THUMBNAIL_TIME_S = 1
const THUMB_TIMEOUT_MS = 5000

async function readImageSize(file: File) {
  const picture = await createImageBitmap(file)
  // Read the size before `close()`, because a closed bitmap reports 0 for both sides.
  const { width, height } = picture
  picture.close()
  return { width, height }
}

/** Returns an image from the start of a video, or a black one if the video can't be read. */
async function createVideoThumbnail(file: File) {
  const video = document.createElement('video')
  const address = URL.createObjectURL(file)
  try {
    const hasFrame = await new Promise<boolean>((done) => {
      // Covers videos that neither fail nor finish seeking. After 5 s the wait ends with `false`,
      // which leads to the black picture.
      const timer = setTimeout(() => done(false), THUMB_TIMEOUT_MS)
      const end = (found: boolean) => {
        clearTimeout(timer)
        done(found)
      }
      video.muted = true
      video.preload = 'auto'
      video.onerror = () => end(false)
      video.onseeked = () => end(true)
      video.onloadeddata = () =>
        setTimeout(() => {
          // A 0.4 s video is read at 0.4 s and a 10 s video at 1 s. An infinite or unknown
          // duration gives 0.
          video.currentTime = Number.isFinite(video.duration) ? Math.min(THUMBNAIL_TIME_S, video.duration) : 0
        })
      video.src = address
    })
    const width = (hasFrame && video.videoWidth) || THUMB_FALLBACK.width
    const height = (hasFrame && video.videoHeight) || THUMB_FALLBACK.height
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    const context = canvas.getContext('2d')
    // The default fill is black, so this is what remains when there is no frame to draw.
    context?.fillRect(0, 0, width, height)
    if (hasFrame) context?.drawImage(video, 0, 0, width, height)
    const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'))
    // `toBlob` passes null if the canvas can't be encoded. `png` is then empty, but the size is
    // still returned.
    return { png: new Uint8Array((await blob?.arrayBuffer()) ?? []), width, height }
  } finally {
    video.removeAttribute('src')
    URL.revokeObjectURL(address)
  }
}

export const createAttachmentHost = (images: ImageStore): AttachmentHost => ({
  store: (bytes, mime) => images.put(bytes, mime),
  imageSize: readImageSize,
  videoThumbnail: createVideoThumbnail,
  showError: (message) => void showToast({ kind: 'error', message }),
})
