/*
 * Places a size field and a menu over the canvas at the position given by the `gridTrackEditor` UI
 * state. The tracks to edit come from `gridTracks`, and both the field and the menu write to all
 * of them. It disappears when either state is cleared or the chosen tracks no longer exist.
 */
import { useEffect, useRef } from 'react'
import { findTrackIndicesByIds, type Track, tracksOf } from '../../../../shared/geometry/grid-tracks.ts'
import { ContextMenu, TextInput, useT } from '../../../design/index.ts'
import { useEditor, useNodes, useUi } from '../../controller/hooks.ts'
import {
  commonTrackLabel,
  parseTrackLabel,
  trackSizingForType,
  trackSizingMenu,
  writeTrackSizing,
} from './grid.ts'

/** Text field and menu on the canvas for the size of the selected columns or rows of a grid. */
export function GridTrackEditor() {
  const t = useT()
  const ed = useEditor()
  const box = useUi((ui) => ui.gridTrackEditor)
  const chosen = useUi((ui) => ui.gridTracks)
  // Ask for an empty list if nothing is chosen, since the hook has to be called on each render.
  const [frame = null] = useNodes(chosen ? [chosen.frame] : [])
  const field = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!box) return
    // Focus in the next frame, and again only when `box` changes, so that other renders don't
    // select the text while the user is typing.
    const request = requestAnimationFrame(() => {
      const input = field.current?.querySelector('input')
      input?.focus({ preventScroll: true })
      input?.select()
    })
    return () => cancelAnimationFrame(request)
  }, [box])
  const places = chosen && frame ? findTrackIndicesByIds(frame, chosen.axis, chosen.tracks) : []
  const [first] = places
  if (!box || !chosen || first === undefined || !frame) return null

  const { axis } = chosen
  const columns = axis === 'columns'
  const tracks = tracksOf(frame, axis).filter((_, index) => places.includes(index))
  // Sizes all chosen tracks alike. For a type picked in the menu, the sizing is worked out from
  // the first track and then written to the others too.
  const write = (sizing: Track['sizing']) => writeTrackSizing(ed, frame.guid, axis, places, sizing)
  // Blur is the one exit of the field that doesn't lead here, because the arrow keys move the
  // focus from the field to the menu, and that must not close the editor.
  const close = () => {
    ed.ui.set({ gridTrackEditor: null })
    ed.focusCanvas()
  }
  return (
    <>
      <div
        ref={field}
        className="grid-track-editor"
        data-theme="light"
        style={{ left: box.x, top: box.y, width: box.width, height: box.height }}
        onKeyDownCapture={(event) => {
          // Caught in the capture phase, so the text field doesn't get the arrow keys first. They
          // hand the focus to the menu instead.
          if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
          event.preventDefault()
          event.stopPropagation()
          document.querySelector<HTMLElement>('.grid-track-menu')?.focus({ preventScroll: true })
        }}
      >
        <TextInput
          label={columns ? t('Column size') : t('Row size')}
          value={commonTrackLabel(tracks)}
          onCommit={(text) => {
            const sizing = parseTrackLabel(text)
            if (sizing) write(sizing)
          }}
          onExit={(reason) => reason !== 'blur' && close()}
        />
      </div>
      <ContextMenu
        className="grid-track-menu"
        label={columns ? t('Column sizing') : t('Row sizing')}
        at={{ x: box.x, y: box.y + box.height + 4 }}
        entries={trackSizingMenu(frame, axis, first)}
        ignore={field}
        onSelect={(id) => write(trackSizingForType(frame, axis, first, id as Track['sizing']['type']))}
        onClose={close}
      />
    </>
  )
}
