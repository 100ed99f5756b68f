import { Activity, useInsertionEffect } from 'react'
import { createRoot } from 'react-dom/client'
import type { NodeRecord } from '../../../../engine/index.ts'
import { OverlayWindow } from '../../design/index.ts'
import { EditorContext, type EditorController } from '../controller/controller.ts'
import { panelPartForSlot } from '../registry.ts'
import { whenPageVisible, whenViewPainted } from '../session/scheduling.ts'
import { SelectionSections } from './SelectionSections.tsx'
import { type Layers, ONLY_WHICH_LAYERS, SectionLayers } from './section-layers.ts'

/** Time between opening a file and rendering the Design tab in advance, in ms. */
const START_DELAY_MS = 1500
/** The pause after each rendering of the tab, in ms. */
const PAUSE_MS = 50
/**
 * How often the tab is rendered with each of the sample layers. The browser compiles code when it first runs, and
 * optimises it only after it has run a few times.
 */
const ROUNDS = 4

const paints = [{ type: 'SOLID' as const, color: { r: 0, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }]
const sampleLayer = (fields: Omit<NodeRecord, 'guid'>): NodeRecord[] => [
  { guid: '0:4294967295', name: '', size: { x: 1, y: 1 }, fillPaints: paints, ...fields },
]
/**
 * Sample layers for rendering the tab in advance. Together, they make it show the sections that users need most often.
 */
const SAMPLE_LAYERS = [
  sampleLayer({ type: 'FRAME' }),
  sampleLayer({ type: 'FRAME', stackMode: 'VERTICAL', strokePaints: paints }),
  sampleLayer({ type: 'TEXT', fontName: { family: 'Inter', style: 'Regular', postscript: '' } }),
]
const LAYERS = 60
/**
 * Returns many sample layers as they are at one step of a simulated drag. Between two steps, all fields change that a
 * drag can change.
 */
const sampleLayersAtStep = (step: number, fields: Partial<NodeRecord>): NodeRecord[] => {
  const fillPaints = [{ ...paints[0], color: { r: step / STEPS, g: 0.5, b: 0, a: 1 } }] as typeof paints
  return Array.from({ length: LAYERS }, (_, i) => ({
    guid: `0:${4294967295 - i}`,
    type: 'ROUNDED_RECTANGLE' as const,
    name: '',
    fillPaints,
    size: { x: 1 + i + step, y: 1 + step },
    transform: { m00: 1, m01: 0, m02: i * 99, m10: 0, m11: 1, m12: step },
    cornerRadius: step,
    opacity: 1 / (1 + step),
    strokePaints: paints,
    strokeWeight: step,
    ...fields,
  }))
}
const STEPS = 16
const steps = (fields: (step: number) => Partial<NodeRecord>) =>
  Array.from({ length: STEPS }, (_, step) => sampleLayersAtStep(step, fields(step)))
const SAMPLE_GESTURES = [
  steps(() => ({})),
  steps((step) => ({
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackSpacing: step,
    stackHorizontalPadding: step,
    stackVerticalPadding: step,
  })),
]
/**
 * How many steps of each simulated drag are rendered per round. During a real drag, the panel renders in every frame.
 */
const STEPS_PER_ROUND = 5
const RENDERINGS_PER_ROUND = SAMPLE_LAYERS.length + STEPS_PER_ROUND * SAMPLE_GESTURES.length

const WHITE = { r: 1, g: 1, b: 1, a: 1 }
const nothing = () => {}

/**
 * Renders the Design tab in advance, outside the page. Its code takes far longer when it runs for the first time, which
 * would otherwise delay the user's first selection. The tree is hidden, so React renders it in short slices while
 * nothing else needs to be done, and runs none of its effects. Returns a function that ends this.
 */
export function warmUpPanelRendering(ed: EditorController): () => void {
  const root = createRoot(document.createElement('div'))
  // The colour picker is an overlay, so render it into a document that is never shown.
  const elsewhere = { document: document.implementation.createHTMLDocument() } as unknown as Window
  const Picker = panelPartForSlot('picker')
  const fill = { kind: 'paint', field: 'fillPaints', index: 0, anchor: new DOMRect() } as const
  let timer: ReturnType<typeof setTimeout> | undefined
  let now: Layers = []
  const layersOf = (get: () => Layers) => new SectionLayers(ed, { subscribe: () => nothing, get })
  const gestures = SAMPLE_GESTURES.map((all) => ({ all, moving: layersOf(() => now) }))
  const next = (turn: number): SectionLayers => {
    const at = turn % RENDERINGS_PER_ROUND
    const found = SAMPLE_LAYERS[at]
    const gesture = gestures[Math.floor((at - SAMPLE_LAYERS.length) / STEPS_PER_ROUND)]
    if (found || !gesture) return layersOf(() => found ?? [])
    const { all, moving } = gesture
    // Pass all steps of the drag to the sections. The last step differs from that of the previous turn, so they render.
    for (let step = 0; step < STEPS; step++) {
      now = all[(turn + step) % STEPS] as Layers
      moving.layersFor(ONLY_WHICH_LAYERS)
    }
    return moving
  }
  const show = (turn: number) => {
    if (turn === ROUNDS * RENDERINGS_PER_ROUND) return root.render(null)
    const layers = next(turn)
    const drawn = () => {
      timer = setTimeout(show, PAUSE_MS, turn + 1)
    }
    root.render(
      <EditorContext value={ed}>
        <Activity mode="hidden" key={Math.floor(turn / RENDERINGS_PER_ROUND)}>
          <SelectionSections layers={layers} paintLayers={layers} onPick={() => {}} />
          <AfterRendering key={turn} run={drawn} />
        </Activity>
        {Picker && (
          // Keep the picker open until everything has been rendered in advance, because it reads the colours of the
          // whole page each time it opens.
          <Activity mode="hidden">
            <OverlayWindow window={elsewhere}>
              <Picker target={fill} nodes={now} canvasColor={WHITE} onClose={nothing} />
            </OverlayWindow>
          </Activity>
        )}
      </EditorContext>,
    )
  }
  const closed = new AbortController()
  whenPageVisible(() => {
    timer = setTimeout(whenViewPainted, START_DELAY_MS, ed.engine, () => show(0), closed.signal)
  }, closed.signal)
  return () => {
    closed.abort()
    // Unmount in a microtask, because React can't remove a root while it is rendering another one.
    queueMicrotask(() => {
      clearTimeout(timer)
      root.unmount()
    })
  }
}

/**
 * Calls `run` after each rendering, which can take seconds on a busy page. It uses an insertion effect, because no
 * other effects run in a hidden tree.
 */
function AfterRendering({ run }: { run: () => void }) {
  useInsertionEffect(run, [run])
  return null
}
