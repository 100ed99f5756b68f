import { useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { useT } from '../../../design/index.ts'
import { agentsOf } from '../../agents/index.ts'
import type { ImagePlaceholder } from '../../agents/placeholders/placeholders.ts'
import { visibleCanvasRect } from '../../agents/presence/host.ts'
import { keepCaptionInView } from '../../controller/caption.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { preferenceValue } from '../../controller/preferences.ts'
import './agents.css'

/** Placeholders that are smaller than this on the screen have no caption, because there is no space for it. In px. */
const MIN_SIZE_FOR_CAPTION = 120

function positionPlaceholder(ed: EditorController, element: HTMLElement, { target }: ImagePlaceholder) {
  const { page, shape } = target
  element.hidden = page !== ed.store.page
  if (element.hidden) return
  const { m, width, height, ellipse, radius } = shape
  const { x, y, zoom } = ed.store.camera
  const [w, h] = [width * zoom, height * zoom]
  const { style } = element
  style.width = `${w}px`
  style.height = `${h}px`
  style.transform = `matrix(${m.m00}, ${m.m10}, ${m.m01}, ${m.m11}, ${m.m02 * zoom + x}, ${m.m12 * zoom + y})`
  style.borderRadius = ellipse ? '50%' : (radius?.map((corner) => `${corner * zoom}px`).join(' ') ?? '')
  element.toggleAttribute('data-small', Math.min(w, h) < MIN_SIZE_FOR_CAPTION)
  // a round placeholder has its caption in the middle; all other captions are moved to stay in the visible part of the
  // canvas
  if (ellipse) return
  const view = visibleCanvasRect()
  const around = ed.canvas?.getBoundingClientRect()
  const seen = view &&
    around && {
      left: view.left - around.left,
      top: view.top - around.top,
      right: view.right - around.left,
      bottom: view.bottom - around.top,
    }
  keepCaptionInView(element, m, w, h, zoom, { x, y }, seen || null)
}

/**
 * Placeholders for images that agents are still generating. They stay at their position on the page while the user
 * scrolls and zooms.
 */
export function AgentImagePlaceholders() {
  const t = useT()
  const ed = useEditor()
  const { placeholders } = agentsOf(ed)
  const list = useSyncExternalStore(placeholders.subscribe, placeholders.list)
  const isShown = useUi((ui) => preferenceValue(ui, 'showAgents'))
  const elements = useRef(new Map<string, HTMLElement>())
  useLayoutEffect(() => {
    const placeAll = () => {
      for (const placeholder of list) {
        const element = elements.current.get(placeholder.id)
        if (element) positionPlaceholder(ed, element, placeholder)
      }
    }
    if (list.length === 0 || !isShown) return
    placeAll()
    const offs = [ed.store.subscribe('camera', placeAll), ed.store.subscribe('page', placeAll)]
    return () => {
      for (const off of offs) off()
    }
  }, [ed, list, isShown])
  if (list.length === 0 || !isShown) return null
  return (
    <div className="agent-placeholders" aria-hidden>
      {list.map(({ id, state, target }) => (
        <div
          key={id}
          ref={(element) => {
            if (element) elements.current.set(id, element)
            else elements.current.delete(id)
          }}
          className="agent-placeholder"
          data-id={id}
          data-state={state === 'placing' ? 'active' : state}
          data-fills={target.nodeId ? '' : undefined}
          data-round={target.shape.ellipse ? '' : undefined}
        >
          <span>{t('Making an image…')}</span>
        </div>
      ))}
    </div>
  )
}
