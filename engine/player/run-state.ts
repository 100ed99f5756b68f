/**
 * The state of a running prototype as plain data, in the form in which it is saved. It includes changes that the run
 * made to the document, such as variants and variable values, so that another run can repeat them.
 */

export type Pair = [x: number, y: number]

export interface OpenOverlay {
  id: string
  /** The layer that opened the overlay. */
  source: string | null
  /**
   * Position of a manually placed overlay, relative to the upper left corner of the prototype's area. In document
   * units.
   */
  x: number
  y: number
}

/** A screen with the overlays above it, from back to front. */
export interface Scene {
  screen: string
  overlays: OpenOverlay[]
}

export interface MediaState {
  time: number
  playing: boolean
  muted: boolean
}

/** The state that the run keeps for a screen or overlay. The keys are layer ids. */
export interface ScreenState {
  scrolls: Record<string, Pair>
  /** The id of the variant that each changed instance shows. */
  states: Record<string, string>
  texts: Record<string, string>
  media: Record<string, MediaState>
}

export interface RunState extends Scene {
  v: 1
  start: string
  history: Scene[]
  /** Variable values that the run has set, by variable id. */
  variables: Record<string, unknown>
  modes: Record<string, string>
  designs: Record<string, ScreenState>
}

export const createRunState = (startScreenId: string, screenId: string): RunState => ({
  v: 1,
  start: startScreenId,
  screen: screenId,
  overlays: [],
  history: [],
  variables: {},
  modes: {},
  designs: {},
})

export const screenStateOf = (state: RunState, screenId: string): ScreenState =>
  (state.designs[screenId] ??= { scrolls: {}, states: {}, texts: {}, media: {} })

export const copyScene = ({ screen, overlays }: Scene): Scene => ({ screen, overlays: [...overlays] })
