import type { AiRoute } from '../ai/settings.ts'
import type { Box } from '../geometry/matrix.ts'
import type { BrandFormat, SocialFormat } from '../social/formats.ts'
import type { TurnAttachment } from './files.ts'

/** What a manager's chat remembers of the posts that it had made. */

/** Who makes a picture. */
export type PictureRoute = Omit<AiRoute, 'effort'>

/** One request for posts, so that it can be run again. */
export interface StudioBrief {
  id: string
  /** In the owner's words. */
  request: string
  brandId: string
  productIds: string[]
  /** The catalogue's come with what their platforms ask; a brand's own with "brand:BRAND:FORMAT" as id. */
  formats: (BrandFormat & Partial<SocialFormat>)[]
  /** Pictures for each format. */
  variations: number
  scene: string
  imageRoute?: PictureRoute
}

/** A post that was begun for a brief. */
export interface StudioPost {
  /** No other post of the brief has it. */
  frameName: string
  briefId: string
  formatId: string
  /** From 1. */
  variation: number
  pageId: string
  frameTaskId: string
  imageTaskId: string
  frameNodeId?: string
  /** In a design file: where the frame is to be drawn. */
  place?: Box
  /** The picture's blob, from its arrival until the post shows it. */
  waitingBlob?: string
  /** Once the picture is in its place. */
  pictureNodeId?: string
  /** Of the picture. */
  prompt: string
}

/** Where the next row of drawn frames begins. */
export interface StudioRows {
  pageId: string
  x: number
  nextY: number
}

/** How a task is done again. */
export type TaskRecipe =
  | { kind: 'worker'; social?: boolean; member?: string; files?: TurnAttachment[] }
  | {
      kind: 'picture'
      briefId: string
      frameName: string
      nodeId?: string
      /** Only its label's texts are mended. */
      edit?: boolean
    }
