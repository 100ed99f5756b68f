/** The AI actions. `AiActionsController` loads this module when the first action is started. */
export { changeDraft, createFirstDraft, restyleDraft } from './draft.ts'
export { addInteractions } from './interactions.ts'
export { renameLayers } from './rename-layers.ts'
export { editTexts, replaceContent } from './texts.ts'
