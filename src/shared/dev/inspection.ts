import type { GridCellLayout } from '../geometry/grid-cells.ts'
import type { CodeSyntaxPlatform, EngineNodeChange, Vector } from '../schema/index.ts'

/** A variable that determines a property of the layer. */
export interface BoundVariable {
  name: string
  /** The variable's names in the developers' own code, by platform. */
  codeSyntax: Partial<Record<CodeSyntaxPlatform, string>>
  collection: string | null
  /** The mode of the variable that applies to the layer. */
  mode: string | null
}

/** The fields of a layer's parent that influence the layer's code. */
export type InspectedParent = Pick<
  EngineNodeChange,
  | 'type'
  | 'name'
  | 'size'
  | 'stackMode'
  | 'stackPrimarySizing'
  | 'gridRows'
  | 'gridColumns'
  | 'gridReflowEnabled'
  | 'stackSpacing'
  | 'stackWrap'
  | 'stackPrimaryAlignItems'
  | 'stackReverseZIndex'
  | 'resizeToFit'
>

/** All the information about a layer that is needed to generate its code. */
export interface InspectInput {
  node: EngineNodeChange
  parentStackMode: string | null
  /** The layer's parent, or null if the layer is directly on the page. */
  parent: InspectedParent | null
  /**
   * Whether the parent is itself in auto layout or directly on the page. Its code then has no `position`, so it needs
   * `position: relative` as the reference for absolutely positioned children.
   */
  parentInFlow?: boolean
  /**
   * Whether the layer is the first one in its row or column. With a negative gap, every other layer overlaps the layer
   * before it.
   */
  first?: boolean
  /** Number of layers that follow this one in its row or column. */
  after?: number
  /** Whether the layer has auto layout but positions no children. It then can't get its size from its contents. */
  isEmpty?: boolean
  /**
   * Whether this layer determines the height of its row in a grid. This is the case if the row hugs its contents, and
   * this layer and all others in the row fill it.
   */
  holdsRow?: boolean
  /**
   * Whether this layer determines the width of its column in a grid. This is the case if the column hugs its contents,
   * and this layer and all others in the column fill it.
   */
  holdsColumn?: boolean
  /**
   * For a grid: the number of used rows (`usedRows`), and which columns and rows contain only layers that fill them
   * (`open`).
   */
  tracks?: Pick<GridCellLayout, 'open' | 'usedRows'>
  /**
   * Minimum length in pixels of layers that fill the same row or column. Each of them must have enough space for its
   * padding and border, so this is the largest of these values.
   */
  fillFrom?: number
  /** Whether the layer has absolutely positioned children. */
  holdsPlaced?: boolean
  /** The mask that applies to the layer. */
  mask?: EngineNodeChange
  /** Whether the layer's auto layout wraps and all of its children are stretched. */
  childrenFill: boolean
  /** Variables by the property that they determine, such as "FONT_SIZE" or "fillPaints[0].color". */
  variables: Readonly<Record<string, BoundVariable>>
  styles: { fill?: string; stroke?: string; text?: string; effect?: string }
  /** The layer as SVG. It is only exported for layers whose shape can't be written in CSS. */
  svg?: { markup: string; transformed: boolean }
}

export type CodeLanguage = 'css' | 'swiftui' | 'uikit' | 'compose' | 'xml'

export interface CodeHint {
  id: string
  params?: Record<string, string | number>
}
/** A line of code without its indentation. Each level of `indent` means two spaces. */
export interface CodeLine {
  code: string
  indent: number
  hint?: CodeHint
}
export interface CodeSection {
  name: string
  language: 'css' | 'html' | 'swift' | 'kotlin' | 'xml'
  lines: CodeLine[]
  /** Number of lines that are visible until the user expands the section. */
  collapseAfterIndex?: number
  /**
   * Set for lines that style only a part of a text. "Copy as code" writes them as a separate CSS rule with this
   * selector.
   */
  selector?: string
}

/** Number of lines of a section that are visible until the user expands it. */
export const VISIBLE_SECTION_LINES = 20

export interface CssDecl {
  property: string
  value: string
  /** The same length in another unit, which is shown as a comment. */
  comment?: string
  hint?: CodeHint
  /**
   * The kind of style that can set this property. If a style does, the declaration is shown below the name of the
   * style.
   */
  part?: 'font' | 'shadow' | 'effect'
}
/** The CSS for a part of a text that is styled differently from the rest. */
export interface CssRun {
  name: string
  decls: CssDecl[]
}
/** The CSS for a pseudo-element. It shows what the layer's own element can't. */
export interface CssPseudoElement extends CssRun {
  selector: string
}
export interface CssSnippet {
  layout: CssDecl[]
  position: CssDecl[]
  other: CssDecl[]
  typography: CssDecl[]
  style: CssDecl[]
  runs: CssRun[]
  inner: CssPseudoElement[]
  textStyle?: string
  effectStyle?: string
}

/** Returns the code for a property's value: the variable that determines it, or else `literal`. */
export type VariableWriter = (target: string, literal: string) => string

export const layerSize = (node: Pick<EngineNodeChange, 'size'>): Vector => node.size ?? { x: 0, y: 0 }
