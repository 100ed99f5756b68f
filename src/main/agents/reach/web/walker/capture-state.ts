import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'

/** State of the current capture. Each captured page loads these modules again, so nothing has to be reset. */
export const capture = {
  /** The element that is captured. */
  root: null as Element | null,
  mostBoxes: 0,
  boxes: 0,
  /** Whether the page has more boxes than `mostBoxes`. */
  isCut: false,
  pictures: 0,
  turned: 0,
  /** Number of `::before` and `::after` elements that were replaced by real elements. */
  made: 0,
  /** Number of `::before` and `::after` elements that couldn't be replaced. */
  unmade: 0,
  /** Boxes that the browser shows above the whole page, such as dialogs. */
  above: [] as CaptureBox[],
}

/** Effects of an element's ancestors on how the element looks and which parts of it are visible. */
interface AncestorEffects {
  /** A background that is visible only through the text, and a colour to use if layers can't show that. */
  behind: (Required<CaptureBox>['through'] & { color: string }) | null
  /**
   * Lines that start below this position aren't shown, because an ancestor limits the number of lines. In px of the
   * window.
   */
  lastLine: number
  /**
   * An ancestor that hides its content by having no width or height, such as a closed menu or a text for screen
   * readers.
   */
  shut: Element | null
}
export const NO_ANCESTOR_EFFECTS: Readonly<AncestorEffects> = {
  behind: null,
  lastLine: Number.POSITIVE_INFINITY,
  shut: null,
}
export const ancestorEffects: AncestorEffects = { ...NO_ANCESTOR_EFFECTS }
