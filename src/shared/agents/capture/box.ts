/** A web page as its boxes stand, the way a script in the page writes them down. Lengths are CSS px. */

/** Top, right, bottom, left. */
export type Sides = [number, number, number, number]

/** As "#RRGGBB" or "#RRGGBBAA": background, borders, text and placeholder. */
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
  /** The whole font-family list. */
  font?: string
  italic?: boolean
  /** px. */
  lh?: number
  ls?: number
  align?: string
  tt?: string
  td?: string
  /** Cut with an ellipsis. */
  ell?: boolean
  /** Cut after so many lines. */
  most?: number
  /** How its lines are broken, if not as full as they get. */
  wrap?: 'balance' | 'pretty'
}

export interface CaptureBox {
  kind: 'box' | 'text' | 'img' | 'svg' | 'raster' | 'icon'
  /** "::before" and "::after" for what style sheets add. */
  tag: string
  /** On the page, from its top left. */
  x: number
  y: number
  w: number
  h: number
  /** By how many degrees it is turned clockwise about a point of the page. All lengths are those of it upright. */
  turn?: { by: number; x: number; y: number }
  /** display, position, flex-direction and flex-wrap. */
  d?: string
  pos?: string
  fd?: string
  fw?: string
  /** justify-content, align-items, align-self and flex-grow. */
  jc?: string
  ai?: string
  as?: string
  fg?: number
  pad?: Sides
  mar?: Sides
  /** Widths of the borders. */
  bw?: Sides
  /** How they are drawn, if not as plain lines. */
  bs?: 'dashed' | 'dotted'
  /** Top left, top right, bottom right, bottom left. */
  radius?: Sides
  /** Between rows, and between columns. */
  gap?: [number, number]
  opacity?: number
  c?: BoxColors
  /** The computed background-image. */
  bgi?: string
  sh?: BoxShadow[]
  /** px by which all of it is blurred. */
  blur?: number
  clip?: boolean
  /** The number by which the page shows its picture alone. */
  pic?: number
  /** It stays a layer of its own. */
  ds?: boolean
  cls?: string[]
  ts?: BoxText
  chars?: string
  lines?: number
  multi?: boolean
  /** The text has a width of its own. */
  fixed?: boolean
  useph?: boolean
  /** It leaves room in its box, for a picture that it flows around. */
  isNarrow?: boolean
  /** All of it, where some words look otherwise than the others. `to` is the first character behind a part. */
  parts?: { from: number; to: number; ts: BoxText; c?: BoxColors; through?: object }[]
  /** The background that shows through the letters, and what it is the background of. */
  through?: { bgi: string; x: number; y: number; w: number; h: number }
  children?: CaptureBox[]
  /** Of a text that took its box's place: that box was wider or narrower, and centred it. */
  boxW?: boolean
  vcenter?: boolean
}

export const isPicture = ({ kind }: CaptureBox): boolean => kind !== 'box' && kind !== 'text'
export const isAbsolute = ({ pos }: CaptureBox): boolean => pos === 'absolute' || pos === 'fixed'
export const isZero = (sides: Sides | undefined): boolean => !sides || sides.every((side) => side === 0)

/** Whether people would miss it if it weren't a layer. */
export const paints = ({ c = {}, bgi, sh = [], bw, opacity = 1 }: CaptureBox): boolean =>
  Boolean(c.bg && !/^#.{6}00$/.test(c.bg)) ||
  Boolean(bgi && bgi !== 'none') ||
  sh.length > 0 ||
  !isZero(bw) ||
  opacity < 1
