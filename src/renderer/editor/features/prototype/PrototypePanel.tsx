/*
 * Renders the right panel's tab for prototyping and keeps track of the interaction whose details
 * are open. The selection in the editor's store decides between the page settings and the sections
 * for layers, and most sections appear only for selections that they fit. The open interaction is
 * local state, written by the interactions list, by engine events and by the details when they
 * close. An effect passes that state back to the engine as its prototype selection, so the panel
 * and the canvas refer to the same connection.
 */
import { useEffect, useState } from 'react'
import { isFrame } from '../../../../shared/document/layer-kinds.ts'
import { liveInteractions } from '../../../../shared/prototype/interactions.ts'
import { Button, useT } from '../../../design/index.ts'
import { useCurrentPage, useEditor, useEngineSelection, useNodes } from '../../controller/hooks.ts'
import { EditorOnlyControls } from '../../panel/EditorOnlyControls.tsx'
import { hasVideoFill, isTopLevelLayer, usePageFrames } from './destinations.ts'
import { InteractionDetails } from './details/InteractionDetails.tsx'
import type { OpenInteraction } from './details/open-interaction.ts'
import { FlowSection } from './FlowSection.tsx'
import { InteractionsSection } from './InteractionsSection.tsx'
import { CursorSection, TextInputSection, VideoSection } from './LayerSettings.tsx'
import { PageSettings } from './PageSettings.tsx'
import { PrototypeTips } from './PrototypeTips.tsx'
import { ScrollSection } from './ScrollSection.tsx'
import './prototype.css'

/**
 * The Prototype tab of the right panel. It shows the flows, interactions and scrolling of the selected layers, or the
 * page's settings if no layer is selected.
 */
export function PrototypePanel() {
  const t = useT()
  const ed = useEditor()
  const { refs } = useEngineSelection(ed.store)
  const page = useCurrentPage(ed.store)
  const frames = usePageFrames(page)
  const layers = useNodes(refs).filter((node) => node !== null)
  // Has to stay above the early return, because React needs the same hooks in the same order on
  // each render.
  const [open, setOpen] = useOpenInteraction()

  if (layers.length === 0)
    return (
      <EditorOnlyControls>
        <PageSettings page={page} frames={frames} />
      </EditorOnlyControls>
    )
  // Null for a multiple selection, which also makes `topLevel` false. Two selected frames
  // therefore get no flow section, but they do get the scroll section with its position setting.
  const only = layers.length === 1 ? layers[0]! : null
  const topLevel = only !== null && isTopLevelLayer(ed, only.guid)
  const areFrames = layers.every(isFrame)
  return (
    <>
      {only && topLevel && areFrames && <FlowSection key={only.guid} frame={only} frames={frames} />}
      <EditorOnlyControls>
        <InteractionsSection layers={layers} frames={frames} open={open} onOpen={setOpen} />
        {layers.every(hasVideoFill) && <VideoSection layers={layers} />}
        {(!topLevel || areFrames) && (
          <ScrollSection layers={layers} topLevel={topLevel} isFrame={areFrames} />
        )}
        {layers.every(({ type }) => type === 'TEXT') && <TextInputSection layers={layers} />}
        <CursorSection layers={layers} />
      </EditorOnlyControls>
      <div className="prototype-end">
        <Button fullWidth onClick={() => ed.engine.setSelection([])}>
          {t('Show prototype settings')}
        </Button>
      </div>
      <PrototypeTips />
      {open && (
        <InteractionDetails
          key={`${open.node} ${open.id ?? open.index}`}
          open={open}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  )
}

/**
 * Returns the interaction whose details are open, and a function that opens another one. Interactions also open if the
 * user selects them on the canvas, and close when their layer is deselected.
 */
function useOpenInteraction() {
  const ed = useEditor()
  const { refs } = useEngineSelection(ed.store)
  const [open, setOpen] = useState<OpenInteraction | null>(null)
  // Setting state during render makes React discard this output and render again at once, so
  // details don't appear for a deselected layer. The condition is false once `open` is null, so
  // this can't loop.
  if (open && !refs.includes(open.node)) setOpen(null)

  useEffect(() => {
    const anchor = () =>
      document.querySelector('[data-prototype-interactions]') ??
      document.querySelector('[data-panel="right"]')!
    // Without an index, the last live interaction opens: index 2 of three, or index 0 with no id
    // if there are none. `place` is spread last so that it can replace the default anchor.
    const openAt = (node: string, index?: number, place: Partial<OpenInteraction> = {}) => {
      const live = liveInteractions(ed.engine.readNode(node)?.prototypeInteractions)
      const at = index ?? Math.max(0, live.length - 1)
      setOpen({ node, index: at, id: live[at]?.id, anchor: anchor(), ...place })
    }
    const offs = [
      ed.engine.on('PROTOTYPE_CONNECTED', ({ refs: [node] }) => node && openAt(node)),
      ed.engine.on('PROTOTYPE_CONNECTION_SELECTED', ({ node, index, label }) => {
        const canvas = ed.canvas?.getBoundingClientRect()
        // An incomplete event opens nothing. It closes the details if it names no node or the node
        // that is open, while details of another node stay.
        if (node && index >= 0 && canvas) {
          // The label's position is relative to the canvas, but the anchor needs viewport
          // coordinates. A canvas at x 240 with a label at x 100 gives 340.
          const at = new DOMRect(canvas.x + label.x, canvas.y + label.y, label.width, label.height)
          openAt(node, index, { anchor: at, placement: 'bottom', gap: label.height > 0 ? 11 : 30 })
        } else setOpen((now) => (now && (!node || now.node === node) ? null : now))
      }),
    ]
    // The engine can be destroyed before the panel unmounts, so its selection is cleared only if
    // it still exists.
    return () => {
      for (const off of offs) off()
      if (!ed.engine.destroyed) ed.engine.setPrototypeSelection(null)
    }
  }, [ed])
  // Taken apart into plain values so that the effect compares them by value. A new `open` object
  // that differs only in its anchor doesn't set the selection again.
  const [node, index, id] = [open?.node, open?.index ?? 0, open?.id]
  // `id` is a dependency because the same index can belong to another interaction after a change
  useEffect(() => ed.engine.setPrototypeSelection(node ? { node, index } : null), [ed, node, index, id])
  return [open, setOpen] as const
}
