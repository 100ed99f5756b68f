/** An image to process, and how to crop, resize and encode it. */
export interface ImageRequest {
  bytes: Uint8Array
  /** The part to keep, in pixels of the image; the whole image if missing */
  cut?: { x: number; y: number; width: number; height: number }
  /** Length of the result's longer side in pixels; the size stays the same if missing */
  side?: number
  /** Whether an image that is smaller than `side` is enlarged */
  enlarge?: boolean
  format?: 'png' | 'jpeg' | 'webp'
  /** Quality from 0 to 100, for JPEG and WebP */
  quality?: number
}
export interface EncodedImage {
  bytes: Uint8Array
  width: number
  height: number
}
