import { AnnotationCategories } from './Categories.tsx'
import { MeasurementTextEditor } from './MeasurementText.tsx'
import { AnnotationEditor } from './NoteEditor.tsx'

/** Editors for annotations, their categories and the text of measurements. */
export const AnnotationEditors = () => (
  <>
    <AnnotationEditor />
    <MeasurementTextEditor />
    <AnnotationCategories />
  </>
)
