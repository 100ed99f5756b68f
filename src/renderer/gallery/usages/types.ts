/**
 * Where the application's source code uses components of the design system (`ds`), and which controls it builds by hand
 * (`custom`).
 */
export interface UsageIndex {
  ds: DsUsage[]
  custom: CustomControl[]
}

export interface SourcePlace {
  file: string
  line: number
}

export interface DsUsage {
  name: string
  count: number
  files: number
  looks: UsageLook[]
}

export interface UsageLook {
  /** The props that determine this appearance. The value "✓" means that only the prop's presence matters. */
  props: Readonly<Record<string, string>>
  /** The props that have a fixed value in the source code. The sample is rendered with them. */
  sample: Readonly<Record<string, unknown>>
  text?: string
  /** Some of the places in the source code that use this appearance. `count` is the total number of places. */
  locs: SourcePlace[]
  count: number
}

/** A control that a page builds by hand instead of using the design system. */
export interface CustomControl {
  tag: string
  type?: string
  role?: string
  /** The control's CSS class, or "(dynamic)" if it is chosen at runtime. */
  className?: string
  cssFile?: string
  text?: string
  hasText?: boolean
  icon?: string
  hasIcon?: boolean
  needsContext?: string
  /** Name of the design system's component that could replace this control. */
  similarTo?: string
  /** Props with which the component in `similarTo` would replace this control. */
  suggest?: Readonly<Record<string, string>>
  lookIndex?: number
  box?: Readonly<Record<string, string>>
  locs: SourcePlace[]
  count: number
}
