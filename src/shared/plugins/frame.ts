/** What the frame of a foreign page tells the page around it. */
export type FromFrame =
  | { t: 'message'; origin: string; data: unknown }
  /** Somebody pressed a link that leads out. */
  | { t: 'open'; url: string }
