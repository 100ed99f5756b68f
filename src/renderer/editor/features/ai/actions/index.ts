/** What the controller runs, in a part of the application that comes when somebody first asks for it. */
export { changeDraft, firstDraft, restyleDraft } from './draft.ts'
export { addInteractions } from './interactions.ts'
export { renameLayers } from './rename.ts'
export { editTexts, replaceContent } from './texts.ts'
