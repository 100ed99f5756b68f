/** The image tasks that the editor runs in a worker. */
import type { TracedShapes, TraceOptions } from '../../../../../engine/index.ts'
import type { Insets, PixelImage, Rect } from '../pixels/picture.ts'
import type { Placement, Point, Size } from '../pixels/placed.ts'
import type { FileBytes, PictureFile, PictureText } from './files.ts'

/** An image file as it is stored, and how a layer shows it. */
export interface PlacedFile {
  file: FileBytes
  placement: Placement
}

export interface Changed {
  picture: PictureFile
  /** Whether the image now covers the whole layer. Otherwise it is shown in the same position as the one before. */
  covers: boolean
}

/** The images that are sent to a provider. `mask` is transparent where the image should change. */
export interface Question {
  image: PictureText
  mask?: PictureText
}

export interface Tasks {
  measure(task: { file: FileBytes }): Size
  /** Returns null if the image has no recognisable subject. */
  removeBackground(task: { file: FileBytes }): PictureFile | null
  /** Enlarges an image to the size `to`. `model` is Swin2SR or the upscaler that ships with the application. */
  boost(task: { file: FileBytes; to: Size; model: string }): PictureFile
  /**
   * Returns the size of the layer's image if the area contains any of its pixels. Otherwise this and all other tasks
   * with areas return null.
   */
  covers(task: PlacedFile & { area: Point[] }): { megapixels: number } | null
  erase(task: PlacedFile & { area: Point[] }): Changed | null
  /** Cuts out the subject within an area. `fill` also fills the gap that it leaves in the background. */
  isolate(task: PlacedFile & { area: Point[]; fill: boolean }): {
    subject: PictureFile
    /** The position and size of the subject, in the layer's units. */
    rect: Rect
    background: Changed | null
  } | null
  blur(task: PlacedFile & { areas: Point[][] }): Changed | null

  /**
   * Prepares the images for a request to a provider. `ratios` are the aspect ratios (width divided by height) that it
   * supports.
   */
  askErase(task: PlacedFile & { area: Point[]; ratios: number[] }): Question | null
  /** Puts a provider's result into the original image. `answer` is the provider's image in base64. */
  takeErase(task: PlacedFile & { area: Point[]; ratios: number[]; answer: string }): Changed
  /** Prepares the images for a request to expand an image. Returns null if it has transparent pixels. */
  askExpand(task: PlacedFile & { insets: Insets; ratios: number[] }): Question | null
  takeExpand(task: PlacedFile & { insets: Insets; ratios: number[]; answer: string }): PictureFile
  askEdit(task: { file: FileBytes; ratios: number[] }): Question
  takeEdit(task: { file: FileBytes; ratios: number[]; answer: string }): PictureFile
  takeMade(task: { answer: string }): PictureFile
  /** Converts a reference image to a small PNG that can be sent to a provider. */
  reference(task: { file: FileBytes }): PictureText

  trace(task: { image: PixelImage; options: TraceOptions }): TracedShapes
}

export type TaskName = keyof Tasks
export type Task = { [Name in TaskName]: { name: Name; task: Parameters<Tasks[Name]>[0] } }[TaskName]
