import {
  DRAW_WEIGHT_RANGE,
  DYNAMIC_STROKE_DEFAULTS,
  DYNAMIC_STROKE_RANGES,
  type DynamicStroke,
} from '../../../../shared/look/option-ranges.ts'
import type { Color } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { modeOf } from '../../controller/modes.ts'
import { Store } from '../../controller/store.ts'
import { perFileService } from '../../file-services.ts'
import { type BrushEntry, ensureBrushInFile, listBrushSections } from '../../panel/strokes/brushes.ts'

export interface Ink {
  /**
   * The colour that the user has chosen, or null. Without a chosen colour, each stroke gets a colour that is visible on
   * the background where the stroke starts.
   */
  color: Color | null
  /** From 0 to 1. */
  opacity: number
  /** Stroke weight in px. */
  weight: number
}
export interface PencilSettings extends Ink {
  kind: 'BASIC' | 'DYNAMIC'
  dynamic: DynamicStroke
}
export interface BrushSettings extends Ink {
  /** Id of the brush in this file, or null if none is installed yet. */
  brush: string | null
}
export interface DrawToolState {
  /** The current brush. It may not be installed in the file yet. */
  brush: BrushEntry
  settings: { pencil: PencilSettings; brush: BrushSettings }
}

const FIRST_BRUSH: BrushEntry = { guid: null, name: 'Ink', type: 'STRETCH', builtin: 'ink' }

const clamp = (value: number, [low, high]: readonly [number, number]) => Math.min(high, Math.max(low, value))

/** The settings of the pencil and brush tools in each open file. The engine uses them in draw mode. */
export const drawToolsOf = perFileService(
  (_ed: EditorController) =>
    new Store<DrawToolState>({
      brush: FIRST_BRUSH,
      settings: {
        pencil: { color: null, opacity: 1, weight: 2, kind: 'BASIC', dynamic: DYNAMIC_STROKE_DEFAULTS },
        brush: { color: null, opacity: 1, weight: 16, brush: null },
      },
    }),
)

function sendSettingsToEngine(ed: EditorController): void {
  if (modeOf(ed) === 'draw' && !ed.engine.destroyed)
    ed.engine.setDrawToolSettings({ ...drawToolsOf(ed).get().settings })
}

function updateDrawTools(ed: EditorController, next: DrawToolState): void {
  drawToolsOf(ed).set(next)
  sendSettingsToEngine(ed)
}

export function setPencilSettings(
  ed: EditorController,
  patch: Partial<Omit<PencilSettings, 'dynamic'>> & { dynamic?: Partial<DynamicStroke> },
): void {
  const state = drawToolsOf(ed).get()
  const now = state.settings.pencil
  const wanted = { ...now.dynamic, ...patch.dynamic }
  const pencil: PencilSettings = {
    ...now,
    ...patch,
    weight: clamp(patch.weight ?? now.weight, DRAW_WEIGHT_RANGE),
    dynamic: {
      frequency: clamp(wanted.frequency, DYNAMIC_STROKE_RANGES.frequency),
      wiggle: clamp(wanted.wiggle, DYNAMIC_STROKE_RANGES.wiggle),
      smoothen: clamp(wanted.smoothen, DYNAMIC_STROKE_RANGES.smoothen),
    },
  }
  updateDrawTools(ed, { ...state, settings: { ...state.settings, pencil } })
}

export function setBrushSettings(ed: EditorController, patch: Partial<Ink>): void {
  const state = drawToolsOf(ed).get()
  const now = state.settings.brush
  const brush = { ...now, ...patch, weight: clamp(patch.weight ?? now.weight, DRAW_WEIGHT_RANGE) }
  updateDrawTools(ed, { ...state, settings: { ...state.settings, brush } })
}

/** Makes a brush the current one, and installs it in the file if necessary. */
export function chooseBrush(ed: EditorController, entry: BrushEntry): void {
  const guid = ensureBrushInFile(ed, entry)
  const state = drawToolsOf(ed).get()
  const brush = { ...state.settings.brush, brush: guid }
  updateDrawTools(ed, { brush: { ...entry, guid }, settings: { ...state.settings, brush } })
}

/**
 * Makes sure that the current brush exists in the file. Undo may have removed it, and built-in brushes are installed
 * only when they are needed.
 */
function ensureCurrentBrushInFile(ed: EditorController): void {
  const { brush } = drawToolsOf(ed).get()
  const there = brush.guid !== null && ed.engine.readNode(brush.guid, { fields: [] }) !== null
  if (there) return
  const known = Object.values(listBrushSections(ed))
    .flat()
    .find(({ name, type }) => name === brush.name && type === brush.type)
  chooseBrush(ed, known ?? FIRST_BRUSH)
}

interface SampledStroke extends Partial<Ink> {
  tool: 'PENCIL' | 'BRUSH'
  kind?: string
  dynamic?: DynamicStroke
  /** Id of a layer of the type BRUSH. */
  brush?: string
}

/** Copies the settings of a stroke that the user has clicked, so that they can continue drawing in the same style. */
export function adoptSampledStrokeSettings(ed: EditorController, event: SampledStroke): void {
  const state = drawToolsOf(ed).get()
  const { pencil, brush } = state.settings
  const ink = (now: Ink): Ink => ({
    color: event.color ?? now.color,
    opacity: event.opacity ?? now.opacity,
    weight: event.weight ?? now.weight,
  })
  if (event.tool === 'PENCIL') {
    const kind = event.kind === 'DYNAMIC' ? 'DYNAMIC' : 'BASIC'
    const next = { ...pencil, ...ink(pencil), kind, dynamic: event.dynamic ?? pencil.dynamic } as const
    return updateDrawTools(ed, { ...state, settings: { pencil: next, brush } })
  }
  const named = event.brush !== undefined && event.brush !== state.brush.guid
  const entry = named
    ? Object.values(listBrushSections(ed))
        .flat()
        .find(({ guid }) => guid === event.brush)
    : undefined
  const next = { ...brush, ...ink(brush), brush: event.brush ?? brush.brush }
  updateDrawTools(ed, { brush: entry ?? state.brush, settings: { pencil, brush: next } })
}

export function attachDrawTools(ed: EditorController): () => void {
  let mode = modeOf(ed)
  sendSettingsToEngine(ed)
  const ensure = () => {
    if (ed.store.tool === 'BRUSH') ensureCurrentBrushInFile(ed)
  }
  const ends = [
    ed.ui.subscribe(() => {
      const before = mode
      mode = modeOf(ed)
      if (mode === before) return
      if (mode === 'draw') sendSettingsToEngine(ed)
      // The brush tool is only available in draw mode.
      else if (before === 'draw' && ed.store.tool === 'BRUSH') ed.setTool('MOVE')
    }),
    ed.store.subscribe('tool', ensure),
    ed.engine.on('DOCUMENT_CHANGED', ensure),
    ed.engine.on('PEER_CHANGED', ensure),
    ed.engine.on('DRAW_TOOL_SAMPLED', (event) =>
      adoptSampledStrokeSettings(ed, event as unknown as SampledStroke),
    ),
  ]
  return () => ends.forEach((end) => void end())
}
