/** What the instance asks of the canvas's input. */
export interface Pointers {
  /** Ends the running gesture as if it had never been. */
  cancel(): void
}
