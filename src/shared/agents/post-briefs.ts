import type { AiRoute } from '../ai/settings.ts'
import type { Box } from '../geometry/matrix.ts'
import type { BrandFormat, SocialFormat } from '../social/formats.ts'
import type { TurnAttachment } from './attachments.ts'

/** Requests for social media posts and the posts created for them, as stored in a chat with the manager agent. */

/** The provider and model that generate an image. */
export type ImageRoute = Omit<AiRoute, 'effort'>

/** A request for posts, stored so that it can be repeated. */
export interface StudioBrief {
  id: string
  /** The request in the user's own words. */
  request: string
  brandId: string
  productIds: string[]
  /**
   * The formats of the posts, such as their sizes. Formats of the built-in catalogue include the requirements of their
   * platforms. A brand's own formats have ids such as "brand:BRAND:FORMAT".
   */
  formats: (BrandFormat & Partial<SocialFormat>)[]
  /** Number of images per format. */
  variations: number
  scene: string
  imageRoute?: ImageRoute
}

/** A post whose creation has started. */
export interface StudioPost {
  /** Name of the post's frame, unique within the brief. */
  frameName: string
  briefId: string
  formatId: string
  /** Number of this post among those with the same format, from 1. */
  variation: number
  pageId: string
  frameTaskId: string
  imageTaskId: string
  frameNodeId?: string
  /** In a design file, the position and size at which the frame has to be drawn. */
  place?: Box
  /** Hash of the generated image until the post shows it. After a crash, the image can be found by this hash. */
  waitingBlob?: string
  /** Layer with the generated image, once it is in the post. */
  pictureNodeId?: string
  /** Prompt for the image. */
  prompt: string
}

/** Position of the next row of post frames on a page. */
export interface NextPostRow {
  pageId: string
  x: number
  nextY: number
}

/** The data for running a failed or cancelled task again. */
export type TaskRecipe =
  | { kind: 'worker'; social?: boolean; member?: string; files?: TurnAttachment[] }
  | {
      kind: 'picture'
      briefId: string
      frameName: string
      nodeId?: string
      /** Whether to correct only the texts on the product's label in the existing image. */
      edit?: boolean
    }
