import type { GridPlaces } from '../geometry/grid-places.ts'
import type { CodeSyntaxPlatform, EngineNodeChange, Vector } from '../schema/index.ts'

/** A variable that rules a property of the layer. */
export interface BoundVariable {
  name: string
  /** What the variable is called in the developers' own code. */
  codeSyntax: Partial<Record<CodeSyntaxPlatform, string>>
  collection: string | null
  /** The mode that the layer shows. */
  mode: string | null
}

/** The parent's fields that code for a layer goes by. */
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

/** All that the code writers know of one layer. */
export interface InspectInput {
  node: EngineNodeChange
  parentStackMode: string | null
  /** Null for a layer that lies on the page itself. */
  parent: InspectedParent | null
  /**
   * The parent stands in a row, column or grid, or on the page itself: by its own code it doesn't hold what is placed
   * freely in it.
   */
  parentInFlow?: boolean
  /** The first of its row or column: the others may lie over the one before. */
  first?: boolean
  /** So many come after it in its row or column. */
  after?: number
  /** Nothing stands in its row, column or grid: what it would hug. */
  isEmpty?: boolean
  /** It fills its cell in a grid whose row is as high as what it holds, and nothing there has a height of its own. */
  holdsRow?: boolean
  /** The same for the width of a column. */
  holdsColumn?: boolean
  /** Of a grid: what its tracks hold. */
  tracks?: Pick<GridPlaces, 'open' | 'usedRows'>
  /** The most that a layer which fills the rest of its row or column has there at least, for its paddings and border. */
  fillFrom?: number
  /** Something is placed freely in it. */
  holdsPlaced?: boolean
  /** The mask beneath it that shows it only through itself. */
  mask?: EngineNodeChange
  /** A wrapping layer whose children all stretch. */
  childrenFill: boolean
  /** By what each one is bound to: "FONT_SIZE", "fillPaints[0].color". */
  variables: Readonly<Record<string, BoundVariable>>
  styles: { fill?: string; stroke?: string; text?: string; effect?: string }
  /** Where the panel exported the layer: a developer takes a drawing rather than rules for it. */
  svg?: { markup: string; transformed: boolean }
}

export type CodeLanguage = 'css' | 'swiftui' | 'uikit' | 'compose' | 'xml'

export interface CodeHint {
  id: string
  params?: Record<string, string | number>
}
/** Without indentation and line break; the panel puts two spaces for each level. */
export interface CodeLine {
  code: string
  indent: number
  hint?: CodeHint
}
export interface CodeSection {
  name: string
  language: 'css' | 'html' | 'swift' | 'kotlin' | 'xml'
  lines: CodeLine[]
  /** So many lines show at first; the others when asked for. */
  collapseAfterIndex?: number
  /** Of lines for some of the layer's words: copied with all others they stand in a rule of their own. */
  selector?: string
}

/** How many lines of a section a panel shows before it asks. */
export const COLLAPSE_AFTER = 20

export interface CssDecl {
  property: string
  value: string
  /** The same length in the other unit. */
  comment?: string
  hint?: CodeHint
  /** Declarations that one style sets are headed by its name. */
  part?: 'font' | 'shadow' | 'effect'
}
/** Words styled apart from their layer. */
export interface CssRun {
  name: string
  decls: CssDecl[]
}
/** An element inside the layer's own, for what CSS can't say of that. */
export interface CssInner extends CssRun {
  selector: string
}
export interface CssSnippet {
  layout: CssDecl[]
  position: CssDecl[]
  other: CssDecl[]
  typography: CssDecl[]
  style: CssDecl[]
  runs: CssRun[]
  inner: CssInner[]
  textStyle?: string
  effectStyle?: string
}

/** Gives the literal, or the variable that rules the property. */
export type VariableWriter = (target: string, literal: string) => string

export const sizeOf = (node: Pick<EngineNodeChange, 'size'>): Vector => node.size ?? { x: 0, y: 0 }
