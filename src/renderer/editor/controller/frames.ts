import type { NodeRecord } from '../../../../engine/index.ts'
import { isDesign } from '../../../shared/document/kinds.ts'
import type { EditorController } from './controller.ts'
import { upFrom } from './geometry.ts'

export const childrenOf = ({ engine }: EditorController, parent: string): NodeRecord[] =>
  engine.readNodes(engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? [], {
    fields: ['visible', 'resizeToFit', 'size'],
  })

/** Frames in the order in which one steps through them: the front one first; those in a section stand for it. */
export const framesIn = (ed: EditorController, parent: string): NodeRecord[] =>
  childrenOf(ed, parent)
    .filter((node) => node.visible !== false && isDesign(node))
    .reverse()
    .flatMap((node) => {
      const inner = node.type === 'SECTION' ? framesIn(ed, node.guid) : []
      return inner.length ? inner : [node]
    })

/** Which of the frames a layer is or lies in; -1 for none. */
export function frameAround(
  ed: EditorController,
  frames: readonly NodeRecord[],
  ref: string | undefined,
): number {
  const around = new Set([...upFrom(ed, ref)].map(({ guid }) => guid))
  return frames.findIndex(({ guid }) => around.has(guid))
}

/** The frame after (1) or before (-1) that of a layer; at both ends they go round. */
export function frameBeside(
  ed: EditorController,
  frames: readonly NodeRecord[],
  ref: string | undefined,
  step: 1 | -1,
): NodeRecord | undefined {
  const at = frameAround(ed, frames, ref)
  if (at >= 0) return frames[(at + step + frames.length) % frames.length]
  // beside a selected section, one steps on from its first frame
  const first = frames.findIndex(({ guid }) => [...upFrom(ed, guid)].some((up) => up.guid === ref))
  const from = Math.max(0, first) - (step > 0 ? 1 : 0)
  return frames[(from + step + frames.length) % frames.length]
}
