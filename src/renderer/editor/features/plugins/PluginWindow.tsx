/*
 * Draws the frame around a plugin's page: a title bar to drag and close it, and the page below.
 * Position, size, visibility and stacking come from the store through props, and user actions go
 * back to the store or to the run's handlers. A hidden window stays mounted, so its page isn't
 * loaded again when it reappears.
 */
import { useRef } from 'react'
import { IconButton, startHeaderDrag, useT } from '../../../design/index.ts'
import { TITLE_BAR } from '../../plugins/windows/run-window.ts'
import type { PluginUiStore, PluginWindow as Window } from '../../plugins/windows/ui-store.ts'
import { PluginFrame } from './PluginFrame.tsx'

interface PluginWindowProps {
  window: Window
  /** Position among all plugin windows, counted from the back. */
  layer: number
  ui: PluginUiStore
}

/** A floating window that shows the user interface of a plugin. */
export function PluginWindow({ window, layer, ui }: PluginWindowProps) {
  const t = useT()
  const panel = useRef<HTMLDivElement>(null)
  const { runId, pluginId, title, visible, width, height, position } = window
  // The store's list runs from back to front, so a window that is already last needs no patch. The
  // patch is empty because only the order should change.
  const bringForward = () => {
    if (ui.get().windows.at(-1)?.runId !== runId) ui.patchWindow(runId, {})
  }
  return (
    <div
      ref={panel}
      role="dialog"
      data-leaves-focus=""
      aria-label={title}
      hidden={!visible}
      className="plugin-window"
      style={{
        left: position?.x,
        top: position?.y,
        width,
        height: height + TITLE_BAR,
        zIndex: `calc(var(--ds-z-floating) + ${layer})`,
      }}
      onPointerDownCapture={bringForward}
    >
      <header
        style={{ height: TITLE_BAR }}
        onPointerDown={(event) =>
          startHeaderDrag(event, panel.current, (x, y) => {
            // The top edge can't leave the editor, which keeps the title bar within reach; x has
            // no limit here. A drag to (-12.4, -3.6) gives (-12, 0).
            const place = { x: Math.round(x), y: Math.max(0, Math.round(y)) }
            // Kept by plugin id, whereas the patch below applies to this run's window only.
            ui.positions.set(pluginId, place)
            ui.patchWindow(runId, { position: place })
          })
        }
      >
        <h2>{title}</h2>
        <IconButton
          icon="24.close.small"
          label={t('Close')}
          tooltip={false}
          onClick={() => ui.handlers.get(runId)?.close()}
        />
      </header>
      <PluginFrame window={window} ui={ui} />
    </div>
  )
}
