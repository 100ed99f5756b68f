import type { RestJob } from '../cloud/room.ts'

/** What the store tells the editor that is to answer an outside program. */
export interface RestJobRequest {
  id: string
  job: RestJob
  /** The editor's own token: the others leave it. */
  to: string
  /** The room's last frame in this copy, which names the state that is read. */
  seq: number
  name: string
  lastModified: number
}

export interface RestAnswerPart {
  /** The id of the layer that it shows, or "json"; with pictures that says what they were made without, by layer. */
  name: string
  bytes: Uint8Array
  contentType: string
}

/** `err` begins with a status: "404 Version not found". */
export type RestAnswer = { parts: RestAnswerPart[] } | { err: string }

/** What `restAnswer` takes: one given ahead holds once changes follow it, should the editor end before it answers. */
export type RestAnswerGiven = RestAnswer & { isAhead?: true }
