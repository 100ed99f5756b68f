import { Categories } from './Categories.tsx'
import { MeasurementText } from './MeasurementText.tsx'
import { NoteEditor } from './NoteEditor.tsx'

/** Editors for annotations, their categories and the text of measurements. */
export const CanvasNotes = () => (
  <>
    <NoteEditor />
    <MeasurementText />
    <Categories />
  </>
)
