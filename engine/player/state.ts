/**
 * Where a running prototype stands, beside the document: plain data by ids, which is also the form in which it is kept.
 * What the run wrote into its copy of the document is told here once more, so that another run can do the same.
 */

export type Pair = [x: number, y: number]

export interface OpenOverlay {
  id: string
  /** The layer that opened it. */
  source: string | null
  /** In units of the designs from the area's corner, for overlays that were placed by hand. */
  x: number
  y: number
}

/** What one sees at a time: a screen under its overlays, back to front. */
export interface Scene {
  screen: string
  overlays: OpenOverlay[]
}

export interface MediaState {
  time: number
  playing: boolean
  muted: boolean
}

/** What a design remembers for the whole run, by the ids of its layers. */
export interface DesignState {
  scrolls: Record<string, Pair>
  /** The variants that instances show. */
  states: Record<string, string>
  texts: Record<string, string>
  media: Record<string, MediaState>
}

export interface RunState extends Scene {
  v: 1
  start: string
  history: Scene[]
  /** Values as the document stores them, in the form of pages. */
  variables: Record<string, unknown>
  modes: Record<string, string>
  designs: Record<string, DesignState>
}

export const newState = (start: string, screen: string): RunState => ({
  v: 1,
  start,
  screen,
  overlays: [],
  history: [],
  variables: {},
  modes: {},
  designs: {},
})

export const designState = (state: RunState, id: string): DesignState =>
  (state.designs[id] ??= { scrolls: {}, states: {}, texts: {}, media: {} })

export const sceneOfState = ({ screen, overlays }: Scene): Scene => ({ screen, overlays: [...overlays] })
