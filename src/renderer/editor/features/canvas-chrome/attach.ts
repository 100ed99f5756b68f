/*
 * Turns engine events into UI state, which the fields and menus over the canvas render from.
 * Handlers that open something add the canvas's window position to the engine's coordinates, while
 * selection and camera changes close what no longer fits. The returned function ends all
 * subscriptions.
 */
import { stableTrackIds } from '../../../../shared/geometry/grid-tracks.ts'
import type { EditorController } from '../../controller/controller.ts'
import './ui.ts'

/** Opens the menus and fields that the engine requests over the canvas, by updating the editor's UI state. */
export function handleCanvasUiRequests(ed: EditorController): () => void {
  // Measured again for each event, because the canvas can move within the window. With the canvas
  // at left 240, an engine x of 100 becomes 340.
  const { engine, ui } = ed
  /** The canvas's position in the window. The engine's coordinates are relative to it. */
  const corner = () => ed.canvas?.getBoundingClientRect() ?? { left: 0, top: 0 }
  const offs = [
    engine.on('CONTEXT_MENU', ({ x, y, guide, misspelled }) => {
      // Misspelled words have their own menu, with suggestions.
      if (misspelled !== undefined) return
      const { left, top } = corner()
      // The hit test takes canvas coordinates, so the corner isn't added here.
      const layers = engine.hitTest(x, y)
      ui.set({
        contextMenu: { x: left + x, y: top + y, layers, canvas: { x, y }, ...(guide ? { guide } : {}) },
      })
    }),
    engine.on('REQUEST_RENAME', ({ ref, x, y, height }) => {
      const { left, top } = corner()
      const name = ed.store.readNode(ref)?.name ?? ''
      ui.set({ titleRename: { ref, name, x: left + x, y: top + y, height: Math.max(16, height) } })
    }),
    engine.on('REQUEST_INLINE_EDIT', ({ ref, field, value, x, y, width, height }) => {
      const { left, top } = corner()
      ui.set({
        inlineValueEdit: {
          ref,
          field,
          value: Number(value),
          x: left + x,
          y: top + y,
          width: Math.max(40, width),
          height: Math.max(20, height),
        },
      })
    }),
    engine.on('GRID_TRACKS', ({ frame, axis, tracks, edit, ...box }) => {
      // No frame, no tracks or a frame that is gone from the store all close both the tracks and
      // their editor.
      const grid = frame && tracks.length > 0 ? ed.store.readNode(frame) : null
      if (!grid) return ui.set({ gridTracks: null, gridTrackEditor: null })
      const along = axis === 'COLUMNS' ? 'columns' : 'rows'
      ui.set({ gridTracks: { frame, axis: along, tracks: stableTrackIds(grid, along, tracks) } })
      // Without `edit` only the tracks are updated, and an editor that is already open stays.
      if (!edit) return
      const { left, top } = corner()
      const { x, y, width, height } = box as unknown as DOMRect
      ui.set({
        gridTrackEditor: {
          x: left + x,
          y: top + y,
          width: Math.max(1, width),
          height: Math.max(1, height),
        },
      })
    }),
    engine.on('SELECTION_CHANGED', () => {
      const { gridTracks, gridTrackEditor } = ui.get()
      if (gridTracks || gridTrackEditor) ui.set({ gridTracks: null, gridTrackEditor: null })
    }),
    engine.on('CAMERA_CHANGED', () => {
      const { titleRename, inlineValueEdit, canvasLink } = ui.get()
      // These hold fixed window positions, so they would no longer cover their layer after a pan
      // or zoom. The check avoids a state update for each camera change when none is open.
      if (titleRename || inlineValueEdit || canvasLink)
        ui.set({ titleRename: null, inlineValueEdit: null, canvasLink: null })
    }),
  ]
  return () => {
    for (const off of offs) off()
  }
}
