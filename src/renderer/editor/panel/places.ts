import type { ComponentType, ReactNode } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import type { Shows } from './looks.ts'

/**
 * Who may stand in the Design tab. A feature fills a place by name, as it does in the editor's frame:
 *
 *     export const feature: Feature = { panel: { fill: FillSection, stroke: StrokeSection, picker: PaintPicker } }
 *
 * `Selected.tsx` and `PageView.tsx` say in which order and when the places are drawn. A section draws nothing when it
 * has nothing to show; an empty place leaves no trace. Inside a section: `PanelSection` with a `PropertyGrid
 * labels={usePropertyLabels()}` of `PropertyRow`s, values through `mixed` (`mixed.ts`), writes through `perLayer` and
 * `editEach` (`handlers.ts`), and `VariableField` around every field that a variable can drive.
 *
 * A section is drawn again with every change of its layers, unless it says what it `shows` of them (`looks.ts`).
 */

/** What the paint picker edits. Features add kinds of their own by declaring them into this interface. */
export interface PickTargets {
  /** The page's colour. */
  page: { page: string }
}
export type PickTarget = {
  [Kind in keyof PickTargets]: { kind: Kind; anchor: DOMRect } & PickTargets[Kind]
}[keyof PickTargets]

/** The editor modes that have a list of their own; all others show that of "design". */
export type PanelMode = 'design' | 'draw' | 'motion'

export interface SectionProps {
  /** The selected layers, never none. */
  nodes: readonly NodeRecord[]
  /** The same with the layers of groups in the groups' place: what has fills and strokes. */
  paintNodes: readonly NodeRecord[]
  mode: PanelMode
  /** Opens the paint picker, or with null closes it. It outlives the section that opened it. */
  onPick: (target: PickTarget | null) => void
}

export interface PageSectionProps {
  page: string
  /** Null until it is read. */
  node: NodeRecord | null
  onPick: SectionProps['onPick']
}

export interface PickerProps {
  target: PickTarget
  /** The paint nodes of the selection. */
  nodes: readonly NodeRecord[]
  /** The page's, as shown in this theme. */
  canvasColor: Rgba
  onClose: () => void
}

interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

type Section = ComponentType<SectionProps> & { shows?: Shows }
type PageSection = ComponentType<PageSectionProps>
/** Shows itself while its subject is selected, else its children: the whole list of sections. */
type Takeover = ComponentType<SectionProps & { children: ReactNode }>

export interface PanelParts {
  // in place of everything
  /** While a path is being edited, above fill and stroke. */
  'vector-edit': Section
  /** While keyframe segments or an animation clip are selected. */
  easing: Takeover

  /** Buttons in the head of the list. */
  'header.text-variable': Section
  'header.status': Section

  // the list, from the top
  'header.instance': Section
  'header.component': Section
  'instance-text': Section
  relaunch: Section
  'motion.animations': Section
  'motion.text-stagger': Section
  /** In place of the position controls. */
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

  // with nothing selected
  'page.relaunch': PageSection
  /** Buttons in the head of the section "Page". */
  'page.mode-button': PageSection
  'page.mode-rows': PageSection
  'page.styles': PageSection
  'page.export': PageSection
  'page.mcp': PageSection

  /** The panel's second tab. */
  prototype: ComponentType

  /** The popover in which fills, strokes and colours are chosen. */
  picker: ComponentType<PickerProps>
}
export type PanelPartName = keyof PanelParts
