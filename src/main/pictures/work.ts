/** What the thread is asked for: a part of a picture, or all of it, in another size and format. */
export interface PictureWork {
  bytes: Uint8Array
  /** In pixels of the picture; without it the whole. */
  cut?: { x: number; y: number; width: number; height: number }
  /** The longer side of the result in pixels; without it the size stays. */
  side?: number
  /** Whether a smaller picture grows to that size. */
  enlarge?: boolean
  format?: 'png' | 'jpeg' | 'webp'
  /** 0 to 100, for JPEG and WebP. */
  quality?: number
}
export interface Picture {
  bytes: Uint8Array
  width: number
  height: number
}
