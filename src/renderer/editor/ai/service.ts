import type { ComponentType } from 'react'
import type { EditorController } from '../controller/controller.ts'

export type AiForm = 'rewrite' | 'replace-content' | 'translate' | 'first-draft'
export type AiTextAction = AiForm | 'rename-layers' | 'shorten' | 'add-interactions'

/** English names of the AI actions, which are translated where they are shown. */
export const AI_ACTION_LABEL: Readonly<Record<AiTextAction, string>> = {
  'first-draft': 'First draft',
  'rename-layers': 'Rename layers',
  rewrite: 'Rewrite text',
  shorten: 'Shorten text',
  translate: 'Translate text',
  'replace-content': 'Replace content',
  'add-interactions': 'Add interactions',
}

export interface AiState {
  enabled: boolean
  /** Why AI features can't be used, or null if they can. */
  unavailable: 'turned-off' | 'org-disabled' | null
  /** Set if no credits are left. New ones are available at `resetsAt`, in ms since 1970. */
  outOfCredits: { resetsAt: number } | null
  form: AiForm | null
  run: object | null
  error: object | null
  /** Set while the user chooses a style for a new screen. The Actions menu is hidden during this time. */
  draft: object | null
}

interface FromPanel {
  fromPanel: boolean
}

/** The AI actions of an open file, for the Actions menu. */
export interface AiActions {
  get(): AiState
  subscribe(listener: () => void): () => void
  /** Called when the menu opens. Reads the settings, the organisation's rules and the remaining credits again. */
  refreshAvailability(): Promise<void>
  handlePanelClosed(): void
  openForm(form: AiForm | null): void
  stop(): void
  /** Gives the selected layers descriptive names. Resolves with null if nothing was changed. */
  renameLayers(options: FromPanel): Promise<unknown>
  /** Shortens the selected texts. Resolves with null if nothing was changed. */
  editTexts(task: { kind: 'shorten' }, options: FromPanel): Promise<unknown>
  /** Adds prototype interactions that link the selected screens. Resolves with null if nothing was changed. */
  addInteractions(options: FromPanel): Promise<unknown>
}

export interface ImageAction {
  enabled?(ed: EditorController): boolean
  run(ed: EditorController): void
}

/**
 * The interface between the AI features and the editor's menus. The menus show no AI features until `registerAi` is
 * called.
 */
export interface Ai {
  of(ed: EditorController): AiActions | null
  /**
   * A page in the Actions menu. It is shown while a form is open, or while an action runs that was started from the
   * menu.
   */
  Page: ComponentType
  /** A button in the prototype panel that links the selected screens. */
  InteractionsButton: ComponentType
  costsCredits(action: string): boolean
  resetDate(time: number): string
  openBalance(): void
}

const imageActions = new Map<string, ImageAction>()

/**
 * Adds AI actions for images. They are registered separately, because they can be available without the other AI
 * features. Returns a function that removes them.
 */
export function registerImageActions(actions: Readonly<Record<string, ImageAction>>): () => void {
  for (const [name, action] of Object.entries(actions)) imageActions.set(name, action)
  return () => {
    for (const name of Object.keys(actions)) imageActions.delete(name)
  }
}
export const findImageAction = (action: string): ImageAction | null => imageActions.get(action) ?? null

let providedAi: Ai | null = null

/** Makes AI features available in the editor's menus. Returns a function that removes them. */
export function registerAi(ai: Ai): () => void {
  providedAi = ai
  return () => {
    if (providedAi === ai) providedAi = null
  }
}

export const getAi = (): Ai | null => providedAi
