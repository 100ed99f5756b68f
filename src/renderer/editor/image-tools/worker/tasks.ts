/** What the editor asks to be done with pictures, beside its own thread. */
import type { Traced, TraceOptions } from '../../../../../engine/index.ts'
import type { Insets, PixelImage, Rect } from '../pixels/picture.ts'
import type { Placement, Point, Size } from '../pixels/placed.ts'
import type { FileBytes, PictureFile, PictureText } from './files.ts'

/** A picture's file, as the store has it, and how a layer shows it. */
export interface PlacedFile {
  file: FileBytes
  placement: Placement
}

export interface Changed {
  picture: PictureFile
  /** It covers the layer now; otherwise it lies where the old one lay. */
  covers: boolean
}

/** What a provider is to be asked; `mask` is clear where the picture is to change. */
export interface Question {
  image: PictureText
  mask?: PictureText
}

export interface Tasks {
  measure(task: { file: FileBytes }): Size
  /** Null when the picture has no subject. */
  removeBackground(task: { file: FileBytes }): PictureFile | null
  /** `model`: Swin2SR or the upscaler that ships with the application. */
  boost(task: { file: FileBytes; to: Size; model: string }): PictureFile
  /** The answers of tasks with areas are null when no pixel lies in them. */
  covers(task: PlacedFile & { area: Point[] }): { megapixels: number } | null
  erase(task: PlacedFile & { area: Point[] }): Changed | null
  /** `fill`: what the subject leaves behind is filled. */
  isolate(task: PlacedFile & { area: Point[]; fill: boolean }): {
    subject: PictureFile
    /** In the layer's units. */
    rect: Rect
    background: Changed | null
  } | null
  blur(task: PlacedFile & { areas: Point[][] }): Changed | null

  /** `ratios`: the proportions in which the provider answers, width by height; `answer`: its picture as base64. */
  askErase(task: PlacedFile & { area: Point[]; ratios: number[] }): Question | null
  takeErase(task: PlacedFile & { area: Point[]; ratios: number[]; answer: string }): Changed
  /** Null for a picture with clear parts. */
  askExpand(task: PlacedFile & { insets: Insets; ratios: number[] }): Question | null
  takeExpand(task: PlacedFile & { insets: Insets; ratios: number[]; answer: string }): PictureFile
  askEdit(task: { file: FileBytes; ratios: number[] }): Question
  takeEdit(task: { file: FileBytes; ratios: number[]; answer: string }): PictureFile
  takeMade(task: { answer: string }): PictureFile
  /** Small enough to look at, as a PNG. */
  reference(task: { file: FileBytes }): PictureText

  trace(task: { image: PixelImage; options: TraceOptions }): Traced
}

export type TaskName = keyof Tasks
export type Task = { [Name in TaskName]: { name: Name; task: Parameters<Tasks[Name]>[0] } }[TaskName]
