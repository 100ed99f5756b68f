import {
  CMD_ENABLED,
  type Engine,
  OK,
  type Status,
  VECTOR_TOOLS,
  type VectorTool,
} from '../../../../engine/index.ts'
import { Store } from './store.ts'

export const MIRRORING = ['NONE', 'ANGLE', 'SYMMETRIC', 'MIXED'] as const
export type Mirroring = (typeof MIRRORING)[number]

export interface VectorPoint {
  index: number
  x: number
  y: number
  cornerRadius: number
}

/** The state of the path that is being edited on the canvas. */
export interface VectorEdit {
  active: boolean
  ref: string | null
  tool: VectorTool
  selectedVertices: number[]
  selectedSegments: number[]
  vertexCount: number
  segmentCount: number
  mirroring: Mirroring | null
  points: VectorPoint[]
  layers: string[]
  /** Whether the stroke of the edited layer can have a variable width. */
  variableWidth: boolean
}

const NO_VECTOR_EDIT: VectorEdit = {
  active: false,
  ref: null,
  tool: 'MOVE',
  selectedVertices: [],
  selectedSegments: [],
  vertexCount: 0,
  segmentCount: 0,
  mirroring: null,
  points: [],
  layers: [],
  variableWidth: false,
}

const findValue = <T extends string>(list: readonly T[], value: unknown): T | undefined =>
  list.find((item) => item === value)
const onlyNumbers = (value: unknown) =>
  Array.isArray(value) ? value.filter((item): item is number => typeof item === 'number') : []
const numberOrZero = (value: unknown) => (typeof value === 'number' ? value : 0)

/**
 * Converts the engine's data about the path that is being edited to the state that panels read. Missing or invalid
 * fields get default values.
 */
function parseVectorEdit(raw: Record<string, unknown> | null): VectorEdit {
  if (raw?.active !== true) return NO_VECTOR_EDIT
  const ref = typeof raw.ref === 'string' ? raw.ref : null
  const layers = Array.isArray(raw.layers)
    ? raw.layers.filter((id): id is string => typeof id === 'string')
    : null
  const points = Array.isArray(raw.points) ? raw.points : []
  return {
    active: true,
    ref,
    tool: findValue(VECTOR_TOOLS, raw.tool) ?? 'MOVE',
    selectedVertices: onlyNumbers(raw.selectedVertices),
    selectedSegments: onlyNumbers(raw.selectedSegments),
    vertexCount: numberOrZero(raw.vertexCount),
    segmentCount: numberOrZero(raw.segmentCount),
    mirroring: findValue(MIRRORING, raw.mirroring) ?? null,
    points: points
      .filter((point): point is VectorPoint => typeof point === 'object' && point !== null)
      .map(({ index, x, y, cornerRadius }) => ({ index, x, y, cornerRadius })),
    layers: layers ?? (ref ? [ref] : []),
    variableWidth: raw.variableWidth === true,
  }
}

/** Controls the editing of paths on the canvas, for panels and toolbars. */
export class VectorEditor {
  readonly state: Store<VectorEdit>
  readonly #off: () => void

  constructor(private readonly engine: Engine) {
    this.state = new Store(parseVectorEdit(engine.vectorEdit))
    this.#off = engine.on('VECTOR_EDIT', (event) => this.state.set(parseVectorEdit(event)))
  }

  hasTool(tool: VectorTool): boolean {
    return tool !== 'VARIABLE_WIDTH' || this.state.get().variableWidth
  }

  start(ref: string): boolean {
    return this.engine.startVectorEdit(ref) === OK
  }

  end(): void {
    this.engine.endVectorEdit()
  }

  setTool(tool: VectorTool): void {
    if (this.hasTool(tool)) this.engine.setVectorEditTool(tool)
  }

  /** Whether any vertex is selected, so that its position, corner radius and handles can be set. */
  get canSetPoints(): boolean {
    return this.state.get().selectedVertices.length > 0
  }

  /** Moves the selected vertices so that their bounding box is at `x` and `y`, or sets their corner radius. */
  setSelectedPoints(args: { x?: number; y?: number; cornerRadius?: number }): Status {
    return this.engine.command('VECTOR_SET_POINTS', args)
  }

  setMirroring(mirroring: Mirroring): Status {
    return this.engine.command('VECTOR_SET_MIRRORING', { mirroring })
  }

  get canDeleteAndHeal(): boolean {
    return (this.engine.commandState('VECTOR_DELETE_AND_HEAL') & CMD_ENABLED) !== 0
  }

  dispose(): void {
    this.#off()
  }
}
