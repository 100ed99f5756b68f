import { Categories } from './Categories.tsx'
import { MeasurementText } from './MeasurementText.tsx'
import { NoteEditor } from './NoteEditor.tsx'

/** What is written over the canvas for developers. */
export const CanvasNotes = () => (
  <>
    <NoteEditor />
    <MeasurementText />
    <Categories />
  </>
)
