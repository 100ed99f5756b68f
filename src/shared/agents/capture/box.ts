/** Types of the boxes that make up a web page, as recorded by a script in that page. Lengths are in CSS px. */

/** Values for top, right, bottom and left. */
export type Sides = [number, number, number, number]

/**
 * Colours of a box, as "#RRGGBB" or "#RRGGBBAA": background (`bg`), the four borders (`bt`, `br`, `bb`, `bl`), text
 * (`fg`) and placeholder (`ph`).
 */
export interface BoxColors {
  bg?: string
  bt?: string
  br?: string
  bb?: string
  bl?: string
  fg?: string
  ph?: string
}
export interface BoxShadow {
  x: number
  y: number
  blur: number
  spread: number
  color: string
  inset?: boolean
}
export interface BoxText {
  size: number
  weight: number
  /** The complete CSS `font-family` list. */
  font?: string
  italic?: boolean
  /** Line height in px. */
  lh?: number
  /** Letter spacing in px. */
  ls?: number
  align?: string
  /** CSS `text-transform`. */
  tt?: string
  /** CSS `text-decoration-line`. */
  td?: string
  /** Whether the text is cut off with an ellipsis. */
  ell?: boolean
  /** Number of lines after which the text is cut off. */
  most?: number
  /** How the text is broken into lines, if it doesn't simply fill each line. */
  wrap?: 'balance' | 'pretty'
}

export interface CaptureBox {
  kind: 'box' | 'text' | 'img' | 'svg' | 'raster' | 'icon'
  /** Tag name of the element. For content that a style sheet adds, "::before" or "::after". */
  tag: string
  /** Position on the page, from its top left corner. */
  x: number
  y: number
  w: number
  h: number
  /**
   * Clockwise rotation by `by` degrees around a point of the page. Position and size of the box are those before the
   * rotation.
   */
  turn?: { by: number; x: number; y: number }
  /** CSS `display`. */
  d?: string
  /** CSS `position`. */
  pos?: string
  /** CSS `flex-direction`. */
  fd?: string
  /** CSS `flex-wrap`. */
  fw?: string
  /** CSS `justify-content`. */
  jc?: string
  /** CSS `align-items`. */
  ai?: string
  /** CSS `align-self`. */
  as?: string
  /** CSS `flex-grow`. */
  fg?: number
  pad?: Sides
  mar?: Sides
  /** Widths of the borders. */
  bw?: Sides
  /** Style of the borders, if they aren't solid. */
  bs?: 'dashed' | 'dotted'
  /** Radii of the corners: top left, top right, bottom right, bottom left. */
  radius?: Sides
  /** Gap between rows, and gap between columns. */
  gap?: [number, number]
  opacity?: number
  c?: BoxColors
  /** CSS `background-image`, as computed by the browser. */
  bgi?: string
  sh?: BoxShadow[]
  /** Blur of the whole box, in px. */
  blur?: number
  clip?: boolean
  /** Number of the box's image. With it, the page can be told to show only this image, in order to capture it. */
  pic?: number
  /** Whether the box has to stay a separate layer, even if it only contains a text. */
  ds?: boolean
  cls?: string[]
  ts?: BoxText
  chars?: string
  lines?: number
  multi?: boolean
  /** Whether the text keeps its width. Otherwise its width adapts to the characters. */
  fixed?: boolean
  useph?: boolean
  /** Whether the text is narrower than its parent, because it flows around an image. */
  isNarrow?: boolean
  /** Ranges of the text with their styles, if these differ. Together they cover the whole text. `to` is exclusive. */
  parts?: { from: number; to: number; ts: BoxText; c?: BoxColors; through?: object }[]
  /** Background that is only visible inside the characters, and the area of the element that has this background. */
  through?: { bgi: string; x: number; y: number; w: number; h: number }
  children?: CaptureBox[]
  /** Whether the text replaced a box of another width. The text then keeps the box's width. */
  boxW?: boolean
  /** Whether the text replaced a box that centred it vertically. The text then stays centred. */
  vcenter?: boolean
}

export const isImageBox = ({ kind }: CaptureBox): boolean => kind !== 'box' && kind !== 'text'
export const isAbsolutelyPositioned = ({ pos }: CaptureBox): boolean => pos === 'absolute' || pos === 'fixed'
export const areAllZero = (sides: Sides | undefined): boolean => !sides || sides.every((side) => side === 0)

/** Whether a box is visible itself, without its children. */
export const hasVisibleStyle = ({ c = {}, bgi, sh = [], bw, opacity = 1 }: CaptureBox): boolean =>
  Boolean(c.bg && !/^#.{6}00$/.test(c.bg)) ||
  Boolean(bgi && bgi !== 'none') ||
  sh.length > 0 ||
  !areAllZero(bw) ||
  opacity < 1
