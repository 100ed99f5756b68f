import { Activity, useInsertionEffect } from 'react'
import { createRoot } from 'react-dom/client'
import type { NodeRecord } from '../../../../engine/index.ts'
import { EditorContext, type EditorController } from '../controller/controller.ts'
import { Selected } from './Selected.tsx'
import { type Layers, SectionLayers } from './section-layers.ts'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 1500
const TURN_MS = 50
/** Code is compiled when it first runs, and for speed once it has run a few times. */
const ROUNDS = 4

const paints = [{ type: 'SOLID' as const, color: { r: 0, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }]
const standIn = (fields: Omit<NodeRecord, 'guid'>): NodeRecord[] => [
  { guid: '0:4294967295', name: '', size: { x: 1, y: 1 }, fillPaints: paints, ...fields },
]
/** Between them they have the sections that most selections show. */
const STAND_INS = [
  standIn({ type: 'FRAME' }),
  standIn({ type: 'FRAME', stackMode: 'VERTICAL', strokePaints: paints }),
  standIn({ type: 'TEXT', fontName: { family: 'Inter', style: 'Regular', postscript: '' } }),
]
const LAYERS = 60
/** One gesture's layers at one of its steps. */
const row = (step: number): NodeRecord[] =>
  Array.from({ length: LAYERS }, (_, i) => ({
    ...{ guid: `0:${4294967295 - i}`, type: 'ROUNDED_RECTANGLE' as const, name: '', fillPaints: paints },
    size: { x: 1 + i + step, y: 1 },
    transform: { m00: 1, m01: 0, m02: i * 2, m10: 0, m11: 1, m12: step },
    cornerRadius: step,
    opacity: 1 / (1 + step),
  }))
/** The sections follow so many steps each time they are drawn. */
const STEPS = 16
const GESTURE = Array.from({ length: STEPS }, (_, step) => row(step))
/** The gesture is drawn twice. */
const TURNS = STAND_INS.length + 2

/**
 * The panel takes far longer when its code runs for the first times, which would be under the hand that
 * selects or draws the first layers. So it is drawn before, outside the page. Hidden, React renders it
 * in short slices while nothing else is due, and runs none of its effects.
 */
export function rehearsePanel(ed: EditorController): () => void {
  const root = createRoot(document.createElement('div'))
  let timer: ReturnType<typeof setTimeout>
  let now = GESTURE[0] as Layers
  const still = (get: () => Layers) => new SectionLayers(ed, { subscribe: () => () => {}, get })
  const moving = still(() => now)
  const layersOf = (turn: number) => {
    const found = STAND_INS[turn % TURNS]
    if (found) return still(() => found)
    for (now of GESTURE) moving.of('list')
    return moving
  }
  const show = (turn: number) => {
    if (turn === ROUNDS * TURNS) return root.render(null)
    const layers = layersOf(turn)
    const next = () => {
      timer = setTimeout(show, TURN_MS, turn + 1)
    }
    root.render(
      <EditorContext value={ed}>
        <Activity mode="hidden" key={Math.floor(turn / TURNS)}>
          <Selected layers={layers} paintLayers={layers} onPick={() => {}} />
          <WhenDrawn key={turn} run={next} />
        </Activity>
      </EditorContext>,
    )
  }
  timer = setTimeout(show, AFTER_OPEN_MS, 0)
  return () => {
    // a root can't be taken down while another one renders
    queueMicrotask(() => {
      clearTimeout(timer)
      root.unmount()
    })
  }
}

/** The one kind of effect that runs in a hidden tree. On a busy page a turn may take seconds. */
function WhenDrawn({ run }: { run: () => void }) {
  useInsertionEffect(run, [run])
  return null
}
