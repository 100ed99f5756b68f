export interface EncodeRequest {
  id: number
  picture: ImageBitmap
  options: ImageEncodeOptions
  colorSpace: PredefinedColorSpace
}
export type EncodeReply = { id: number } & ({ blob: Blob } | { error: string })

/** Writes a picture as a file. The worker and, where there is none, the page run it. */
export async function encodeBitmap({
  picture,
  options,
  colorSpace,
}: Omit<EncodeRequest, 'id'>): Promise<Blob> {
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  const context = canvas.getContext('2d', { colorSpace })
  if (!context) throw new Error('no 2D canvas')
  context.globalCompositeOperation = 'copy'
  context.drawImage(picture, 0, 0)
  picture.close()
  return canvas.convertToBlob(options)
}

let worker: Worker | null = null
let broken = false
let nextId = 1
const waiting = new Map<number, { done: (blob: Blob) => void; fail: (error: Error) => void }>()

function encodeWorker(): Worker | null {
  // a worker encodes at once itself
  if (worker || broken || typeof Worker === 'undefined' || typeof document === 'undefined') return worker
  try {
    // the build knows a worker's code by this form alone
    worker = new Worker(new URL('./encode-worker.ts', import.meta.url), {
      type: 'module',
      name: 'Image encode',
    })
  } catch {
    broken = true
    return null
  }
  worker.onmessage = ({ data }: MessageEvent<EncodeReply>) => {
    const asked = waiting.get(data.id)
    waiting.delete(data.id)
    if ('blob' in data) asked?.done(data.blob)
    else asked?.fail(new Error(data.error))
  }
  worker.onerror = () => {
    broken = true
    worker?.terminate()
    worker = null
    for (const { fail } of waiting.values()) fail(new Error('The picture couldn’t be encoded'))
    waiting.clear()
  }
  return worker
}

/**
 * What a canvas shows as a file; the canvas is empty afterwards. A page encodes only when it has nothing else to do, or
 * after a second: a hundred icons would take minutes. A worker starts at once.
 */
export function encodeCanvas(
  canvas: OffscreenCanvas,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace = 'srgb',
): Promise<Blob> {
  const thread = encodeWorker()
  if (!thread) return canvas.convertToBlob(options)
  const picture = canvas.transferToImageBitmap()
  return new Promise<Blob>((done, fail) => {
    const id = nextId++
    waiting.set(id, { done, fail })
    thread.postMessage({ id, picture, options, colorSpace } satisfies EncodeRequest, [picture])
  })
}
