/** A pointer, keyboard, wheel or paste event as plain values, so that it can be replayed later or in another page. */
export interface UserInputEvent {
  type: string
  /** Time of the event in ms since 1970, to sort events of several pages. */
  at: number
  init: Record<string, unknown>
  /** Pointer moves since the previous event that the browser combined into this one. */
  between?: UserInputEvent[]
  /** Pasted content. If missing, the page that replays the event reads the system's clipboard. */
  data?: DataTransfer
}

/** The user's input in an editor page whose file isn't open yet. It is kept, and replayed when the file is ready. */
export interface EarlyInput {
  /** Resolves when the previously active page has forwarded all input that was meant for this page. */
  whole(): Promise<void>
  /**
   * Removes and returns the oldest kept event. Returns null if there are no more; from then on the page handles input
   * directly.
   */
  next(): UserInputEvent | null
  /**
   * Waits for the clipboard's content after a paste key was replayed. Resolves when `next` can return this content, or
   * after a time limit.
   */
  paste(): Promise<void>
  /** Discards all kept events, for example because the file can't be opened. */
  drop(): void
  /** Adds events that were meant for this page but were received by another page. */
  add(events: UserInputEvent[]): void
  /**
   * Sets a function that is called when `add` receives events after all earlier ones were replayed. Null is set when
   * the file closes, and discards such events.
   */
  onMore(run: (() => void) | null): void
}
