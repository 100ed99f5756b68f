import type { ComponentType, ReactNode } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import type { ShownFields } from './shown-fields.ts'

/**
 * The slots of the Design tab. A feature fills slots by their names, for example with `panel: { fill: FillSection,
 * stroke: StrokeSection }`. `SelectionSections.tsx` and `PageSettings.tsx` determine the order of the slots and when
 * they are shown. A section:
 * - returns a `PanelSection` that contains a `PropertyGrid labels={usePropertyLabels()}` with `PropertyRow`s, or null
 *   if it has nothing to show
 * - reads the values of several layers with `mixedValue` or `commonValue` (`mixed.ts`)
 * - writes values with `createNumberFieldHandlers` and `editLayers` (`handlers.ts`)
 * - puts a `VariableBindableField` around each field that can be bound to a variable
 * - lists in `shows` which fields of the layers it displays (`shown-fields.ts`). Without this list, it renders after
 *   every change of the layers.
 */

/** What the paint picker can edit. Features add their own kinds to this interface with `declare module`. */
export interface PickTargets {
  /** The background colour of a page. */
  page: { page: string }
}
export type PickTarget = {
  [Kind in keyof PickTargets]: { kind: Kind; anchor: DOMRect } & PickTargets[Kind]
}[keyof PickTargets]

/** The editor modes that have their own list of sections. All other modes show that of "design". */
export type PanelMode = 'design' | 'draw' | 'motion'

export interface SectionProps {
  /** The selected layers. There is always at least one. */
  nodes: readonly NodeRecord[]
  /** The selected layers, with groups replaced by the layers inside them, because groups have no fills and strokes. */
  paintNodes: readonly NodeRecord[]
  mode: PanelMode
  /**
   * Opens the paint picker, or closes it if the target is null. The picker stays open even if the section disappears.
   */
  onPick: (target: PickTarget | null) => void
}

export interface PageSectionProps {
  page: string
  /** Null until the page has been read. */
  node: NodeRecord | null
  onPick: SectionProps['onPick']
}

export interface PickerProps {
  target: PickTarget
  /** The selected layers, with groups replaced by the layers inside them. */
  nodes: readonly NodeRecord[]
  /** The background colour of the page, as it appears in the current theme. */
  canvasColor: Rgba
  onClose: () => void
}

interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

type Section = ComponentType<SectionProps> & { shows?: ShownFields }
type PageSection = ComponentType<PageSectionProps>
/**
 * A section that replaces all others while something that it edits is selected. At other times it renders its
 * `children`, which are the other sections.
 */
type Takeover = ComponentType<SectionProps & { children: ReactNode }>

export interface PanelParts {
  // Slots that replace all other sections
  /** Shown above fill and stroke while the user edits a path. */
  'vector-edit': Section
  /** Shown while keyframe segments or an animation clip are selected. */
  easing: Takeover

  /** Buttons in the header above all sections. */
  'header.text-variable': Section
  'header.status': Section

  // The sections from top to bottom
  'header.instance': Section
  'header.component': Section
  'instance-text': Section
  relaunch: Section
  'motion.animations': Section
  'motion.text-stagger': Section
  /** Replaces the position section in the motion mode. */
  'motion.transform': Section
  transform: Section
  typography: Section
  fill: Section
  stroke: Section
  'motion.path-trim': Section
  effects: Section
  'selection-colors': Section
  'layout-guide': Section
  'motion.audio': Section
  export: Section

  // Sections that are shown if no layer is selected
  'page.relaunch': PageSection
  /** Buttons in the header of the "Page" section. */
  'page.mode-button': PageSection
  'page.mode-rows': PageSection
  'page.styles': PageSection
  'page.export': PageSection
  'page.mcp': PageSection

  /** The Prototype tab, which is next to the Design tab. */
  prototype: ComponentType

  /** The popover in which users choose fills, strokes and colours. */
  picker: ComponentType<PickerProps>
}
export type PanelPartName = keyof PanelParts
