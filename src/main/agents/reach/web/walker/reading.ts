import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'

/** These files run once in each page that is read: what they note lasts as long as that. */
export const reading = {
  /** What is read. */
  root: null as Element | null,
  mostBoxes: 0,
  boxes: 0,
  /** There were more of them. */
  isCut: false,
  pictures: 0,
  turned: 0,
  /** Marks of style sheets that became elements, and those that didn't. */
  made: 0,
  unmade: 0,
  /** What the browser shows above the whole page. */
  above: [] as CaptureBox[],
}

/** What lies around an element that is read, and decides what of it is seen. */
interface Surroundings {
  /** A background that shows through the letters alone, and a colour for what no layer can show as it is. */
  behind: (Required<CaptureBox>['through'] & { color: string }) | null
  /** Lines that begin below this aren't shown: a teaser ends after a few. In px of the window. */
  lastLine: number
  /** What closed answers and menus are kept in, and words for those who hear the page: a box that leaves them no room. */
  shut: Element | null
}
export const NOWHERE: Readonly<Surroundings> = {
  behind: null,
  lastLine: Number.POSITIVE_INFINITY,
  shut: null,
}
export const inside: Surroundings = { ...NOWHERE }
