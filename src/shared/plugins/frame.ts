/** What the frame of a foreign page tells the page around it. */
export type FromFrame =
  /** Each is answered with "taken", and no more than so many wait for that. */
  | { t: 'message'; origin: string; data: unknown }
  /** Somebody pressed a link that leads out. `again`: that press has opened another one already. */
  | { t: 'open'; url: string; again: boolean }

/** What the page around a frame tells it. */
export type ToFrame = { t: 'message'; data: unknown } | { t: 'taken' }
