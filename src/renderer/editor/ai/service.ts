import type { ComponentType } from 'react'
import type { EditorController } from '../controller/controller.ts'

export type AiForm = 'rewrite' | 'replace-content' | 'translate' | 'first-draft'
export type AiTextAction = AiForm | 'rename-layers' | 'shorten' | 'add-interactions'

/** English: whoever shows them translates them. */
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
  /** Who turned it off. */
  unavailable: 'turned-off' | 'org-disabled' | null
  /** `resetsAt`: ms since 1970. */
  outOfCredits: { resetsAt: number } | null
  form: AiForm | null
  run: object | null
  error: object | null
  /** A new screen whose look is being chosen: the menu makes way for it. */
  draft: object | null
}

interface FromPanel {
  fromPanel: boolean
}

/** What the Actions menu asks of the AI actions of an open file. */
export interface AiActions {
  get(): AiState
  subscribe(listener: () => void): () => void
  /** The menu opened: reads settings, policy and credits again. */
  refresh(): Promise<void>
  panelClosed(): void
  openForm(form: AiForm | null): void
  stop(): void
  /** They answer null when nothing was done. */
  renameLayers(options: FromPanel): Promise<unknown>
  editTexts(task: { kind: 'shorten' }, options: FromPanel): Promise<unknown>
  addInteractions(options: FromPanel): Promise<unknown>
}

export interface ImageAction {
  enabled?(ed: EditorController): boolean
  run(ed: EditorController): void
}

/** What brings AI into the editor. The Actions menu shows nothing of it until somebody provides this. */
export interface Ai {
  of(ed: EditorController): AiActions | null
  /** Stands in the Actions menu while a form is open or an action runs from there. */
  Page: ComponentType
  /** Offers to link the selected screens; stands in the prototype panel. */
  InteractionsButton: ComponentType
  costsCredits(action: string): boolean
  resetDate(time: number): string
  openBalance(): void
}

const imageActions = new Map<string, ImageAction>()

/** Pictures can be changed where nobody brings the other AI actions. Returns what takes them away again. */
export function provideImageActions(actions: Readonly<Record<string, ImageAction>>): () => void {
  for (const [name, action] of Object.entries(actions)) imageActions.set(name, action)
  return () => {
    for (const name of Object.keys(actions)) imageActions.delete(name)
  }
}
export const imageAction = (action: string): ImageAction | null => imageActions.get(action) ?? null

let provided: Ai | null = null

/** Returns what takes it away again. */
export function provideAi(ai: Ai): () => void {
  provided = ai
  return () => {
    if (provided === ai) provided = null
  }
}

export const ai = (): Ai | null => provided
