import { AnnotationCategories } from './AnnotationCategories.tsx'
import { AnnotationEditor } from './AnnotationEditor.tsx'
import { MeasurementTextEditor } from './MeasurementTextEditor.tsx'

/** Editors for annotations, their categories and the text of measurements. */
export const AnnotationEditors = () => (
  <>
    <AnnotationEditor />
    <MeasurementTextEditor />
    <AnnotationCategories />
  </>
)
