import {
  categoriesOf,
  categoryIdMaker,
  encodeCategories,
  type NoteCategory,
} from '../../../../../shared/dev/categories.ts'
import { htmlToText } from '../../../../../shared/dev/markdown.ts'
import { encodeNotes, type Note } from '../../../../../shared/dev/notes.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** The document itself, which keeps the kinds of notes. */
const ROOT = '0:0'

export function readCategories({ engine }: EditorController): NoteCategory[] {
  return categoriesOf(engine.readNode(ROOT, { fields: ['annotationCategories'] })?.annotationCategories)
}

/** Stores the kinds of notes; answers them with their ids. */
export function writeCategories(ed: EditorController, list: readonly NoteCategory[]): NoteCategory[] {
  const newId = categoryIdMaker(
    ed.source.sessionID,
    list.map(({ id }) => id),
  )
  const { list: stored, json } = encodeCategories(list, newId)
  ed.setProps([ROOT], { annotationCategories: json }, 'Edit categories')
  return stored
}

export function readNotes({ engine }: EditorController, layer: string): Note[] {
  const notes = engine.readNode(layer, { fields: ['annotations'] })?.annotations ?? []
  return notes.map(({ label = '', labelV2, properties = [], categoryId = null }) => ({
    markdown: labelV2 || htmlToText(label),
    properties: properties.flatMap(({ type }) => type ?? []),
    categoryId,
  }))
}

/** Puts a note in the place of the one with that number, -1 for a new one; an empty one goes. */
export function writeNote(ed: EditorController, layer: string, index: number, note: Note | null): void {
  const notes = readNotes(ed, layer)
  const label = !note ? 'Delete annotation' : notes[index] ? 'Edit annotation' : 'Add annotation'
  if (notes[index]) notes.splice(index, 1, ...(note ? [note] : []))
  else if (note) notes.push(note)
  ed.setProps([layer], { annotations: encodeNotes(notes) }, label)
}
