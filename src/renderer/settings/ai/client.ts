import type { AiCalls } from '../../../shared/ai/calls.ts'

/** Returns the main process's AI functions, or null in a browser without the desktop application. */
export const getAiCalls = (): AiCalls | null =>
  (window.quorix as Partial<Record<'ai', AiCalls>> | undefined)?.ai ?? null
