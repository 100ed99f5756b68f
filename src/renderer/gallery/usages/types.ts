/** How the application's sources use the design system. */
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
  /** The inputs that make this look; "✓" for one whose value says nothing. */
  props: Readonly<Record<string, string>>
  /** The inputs with their values, for drawing. */
  sample: Readonly<Record<string, unknown>>
  text?: string
  /** Some of the places; `count` is their number. */
  locs: SourcePlace[]
  count: number
}

/** A control that a screen makes by itself. */
export interface CustomControl {
  tag: string
  type?: string
  role?: string
  /** "(dynamic)" when it is chosen while the page runs. */
  className?: string
  cssFile?: string
  text?: string
  hasText?: boolean
  icon?: string
  hasIcon?: boolean
  needsContext?: string
  /** The design-system component it resembles, and the inputs that would replace it. */
  similarTo?: string
  suggest?: Readonly<Record<string, string>>
  lookIndex?: number
  box?: Readonly<Record<string, string>>
  locs: SourcePlace[]
  count: number
}
