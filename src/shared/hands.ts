/** What a hand did, as plain values: it can be done later, and in another page. */
export interface HandEvent {
  type: string
  /** In ms since 1970, so that events of several pages have one order. */
  at: number
  init: Record<string, unknown>
  /** What the mouse passed since the event before. */
  between?: HandEvent[]
  /** What was pasted. Without it whoever takes the event asks the system. */
  data?: DataTransfer
}

/** What hands did in an editor's page before its file could take it. */
export interface EarlyInput {
  /** Resolves when the page that was in front before has told all that was done there for this one. */
  whole(): Promise<void>
  /** The next that was done. Once nothing is left, hands reach the page themselves. */
  next(): HandEvent | null
  /** Resolves when what was pasted with the key that was the last is the next, or too late. */
  paste(): Promise<void>
  /** No file comes: what was done for it goes nowhere. */
  drop(): void
  /** What was done for this page in another one. */
  add(events: HandEvent[]): void
  /** Called when something is added after the end. Null: the file is closed, and nobody takes more. */
  onMore(run: (() => void) | null): void
}
