import type { RestJob } from '../cloud/room.ts'

/** A request of another program through the REST API, which an open editor has to handle. */
export interface RestJobRequest {
  id: string
  job: RestJob
  /** The token of the editor that has to respond. All other editors ignore the request. */
  to: string
  /**
   * The number of the last change that this device's copy contains. It identifies the state from which the response is
   * created.
   */
  seq: number
  name: string
  lastModified: number
}

export interface RestAnswerPart {
  /**
   * The id of the layer that the image shows, or "json" for a part that contains data. If there are also images, this
   * data says which of them are incomplete.
   */
  name: string
  bytes: Uint8Array
  contentType: string
}

/** The result for the other program. An error starts with an HTTP status: "404 Version not found". */
export type RestAnswer = { parts: RestAnswerPart[] } | { err: string }

/**
 * A response from an editor. `isAhead` marks a response that the editor sends in advance. It is used if the editor is
 * closed before it can send the final one.
 */
export type RestAnswerGiven = RestAnswer & { isAhead?: true }
