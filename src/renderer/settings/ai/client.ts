import type { AiCalls } from '../../../shared/ai/calls.ts'

/** Null in a page without the desktop application. */
export const aiClient = (): AiCalls | null =>
  (window.quorix as Partial<Record<'ai', AiCalls>> | undefined)?.ai ?? null
