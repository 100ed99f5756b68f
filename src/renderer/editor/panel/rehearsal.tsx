import { Activity } from 'react'
import { createRoot } from 'react-dom/client'
import type { NodeRecord } from '../../../../engine/index.ts'
import { EditorContext, type EditorController } from '../controller/controller.ts'
import { Selected } from './Selected.tsx'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 1500
const TURN_MS = 300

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

/**
 * The panel takes far longer when its code runs for the first time, which would be under the hand that
 * selects or draws the first layer. So it is drawn once before, outside the page. Hidden, React renders it
 * in short slices while nothing else is due, and runs none of its effects.
 */
export function rehearsePanel(ed: EditorController): () => void {
  const root = createRoot(document.createElement('div'))
  const show = (turn: number) => {
    const nodes = STAND_INS[turn]
    if (!nodes) return root.render(null)
    root.render(
      <EditorContext value={ed}>
        <Activity mode="hidden">
          <Selected nodes={nodes} paintNodes={nodes} onPick={() => {}} />
        </Activity>
      </EditorContext>,
    )
    timer = setTimeout(show, TURN_MS, turn + 1)
  }
  let timer = setTimeout(show, AFTER_OPEN_MS, 0)
  return () => {
    clearTimeout(timer)
    // a root can't be taken down while another one renders
    queueMicrotask(() => root.unmount())
  }
}
