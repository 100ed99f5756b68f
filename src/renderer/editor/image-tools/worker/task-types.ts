/** The image tasks that the editor runs in a worker. */
import type { TracedShapes, TraceOptions } from '../../../../../engine/index.ts'
import type { Placement, Point, Size } from '../pixels/image-in-layer.ts'
import type { Margins, PixelImage, Rect } from '../pixels/pixel-image.ts'
import type { Base64Image, FileBytes, ImageFileWithPreviews } from './image-files.ts'

/** An image file as it is stored, and how a layer shows it. */
export interface PlacedFile {
  file: FileBytes
  placement: Placement
}

export interface ChangedImage {
  picture: ImageFileWithPreviews
  /** Whether the new image covers the whole layer. Otherwise it has the same position as the old image. */
  covers: boolean
}

/** The images that are sent to a provider. `mask` is transparent where the image should change. */
export interface ProviderImages {
  image: Base64Image
  mask?: Base64Image
}

export interface ImageTasks {
  measure(task: { file: FileBytes }): Size
  /** Returns null if the image has no recognisable subject. */
  removeBackground(task: { file: FileBytes }): ImageFileWithPreviews | null
  /** Enlarges an image to the size `to`. `model` is Swin2SR or the upscaler that ships with the application. */
  boost(task: { file: FileBytes; to: Size; model: string }): ImageFileWithPreviews
  /**
   * Returns the size of the image, as the layer shows it, if the area overlaps it. Without an overlap, this and all
   * other tasks with areas return null.
   */
  covers(task: PlacedFile & { area: Point[] }): { megapixels: number } | null
  erase(task: PlacedFile & { area: Point[] }): ChangedImage | null
  /** Cuts out the subject within an area. With `fill`, the gap in the background is filled. */
  isolate(task: PlacedFile & { area: Point[]; fill: boolean }): {
    subject: ImageFileWithPreviews
    /** The position and size of the subject, in the layer's units. */
    rect: Rect
    background: ChangedImage | null
  } | null
  blur(task: PlacedFile & { areas: Point[][] }): ChangedImage | null

  /**
   * Prepares the images for requesting a provider to erase an area. `ratios` are the aspect ratios (width divided by
   * height) that the provider supports.
   */
  askErase(task: PlacedFile & { area: Point[]; ratios: number[] }): ProviderImages | null
  /** Inserts a provider's result into the original image. `answer` is the provider's image in base64. */
  takeErase(task: PlacedFile & { area: Point[]; ratios: number[]; answer: string }): ChangedImage
  /**
   * Prepares the images for requesting a provider to expand an image. Returns null if the image has transparent pixels.
   */
  askExpand(task: PlacedFile & { insets: Margins; ratios: number[] }): ProviderImages | null
  takeExpand(task: PlacedFile & { insets: Margins; ratios: number[]; answer: string }): ImageFileWithPreviews
  askEdit(task: { file: FileBytes; ratios: number[] }): ProviderImages
  takeEdit(task: { file: FileBytes; ratios: number[]; answer: string }): ImageFileWithPreviews
  takeMade(task: { answer: string }): ImageFileWithPreviews
  /** Converts a reference image to a small PNG that can be sent to a provider. */
  reference(task: { file: FileBytes }): Base64Image

  trace(task: { image: PixelImage; options: TraceOptions }): TracedShapes
}

export type TaskName = keyof ImageTasks
export type Task = { [Name in TaskName]: { name: Name; task: Parameters<ImageTasks[Name]>[0] } }[TaskName]
