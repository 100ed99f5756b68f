import type { AiRoute } from '../ai/settings.ts'
import type { PictureRoute, StudioBrief, StudioPost, StudioRows, TaskRecipe } from './briefs.ts'
import type { ChatAttachment } from './files.ts'
import type { TokenUsage } from './turns.ts'

/** Chats with agents, as the editor keeps them beside the file. */

/** A layer that a message is about. */
export interface ContextItem {
  id: string
  name: string
  type: string
  width: number
  height: number
  /** Of a post, by its name. */
  format?: string
}

export interface UserMessage {
  id: string
  role: 'user'
  text: string
  context?: ContextItem[]
  attachments?: ChatAttachment[]
}

export type ToolState = 'running' | 'done' | 'error'

export interface ImageCard {
  kind: 'image'
  id: string
  state: 'generating' | 'ready' | 'placed' | 'failed' | 'cancelled'
  /** Width by height. */
  aspect: number
  /** The call that makes it. */
  tool?: string
  /** The prompt asked for a picture, before any call did. */
  asked?: true
  /** It will fill a layer, whose shape it has. */
  fill?: true
  hash?: string
  width?: number
  height?: number
}

export type MessagePart =
  | { kind: 'status'; text: string }
  | { kind: 'text'; text: string }
  | { kind: 'tool'; id: string; name: string; state: ToolState; summary?: string }
  | ImageCard

/** What an answer changed in the document. */
export interface AnswerChanges {
  /** Layers. */
  count: number
  state: 'applied' | 'undone' | 'stale'
  /** Those of them that others have changed since. */
  overwritten?: number
}

/** What the owner said to a card. */
export interface CardAnswer {
  optionId?: string
  /** Also for the rest of the chat. */
  remember?: boolean
  text?: string
  /** The problems to mend. */
  fix?: string[]
  brandId?: string
  productId?: string
  cancelled?: true
}

export interface ReviewProblem {
  id: string
  kind: string
  detail: string
  /** In the frame's own coordinates. */
  box?: { x: number; y: number; width: number; height: number }
}
export interface ReviewReport {
  briefId: string
  items: { nodeId: string; name: string; ok: boolean; problems: ReviewProblem[] }[]
}

interface Card<Kind extends string> {
  id: string
  kind: Kind
  answer?: CardAnswer
}
export interface ChoiceCard extends Card<'choice'> {
  question: string
  options: { id: string; label: string; detail?: string }[]
  /** The answer can be kept for the chat. */
  remember?: boolean
  /** Options that can't be picked. */
  disabled?: string[]
  /** What to do next, not a question that somebody waits for. */
  suggestions?: boolean
}
export interface ReviewCard extends Card<'review'> {
  report: ReviewReport
}
export interface BrandFormCard extends Card<'brand-form'> {
  brandId?: string
  prefill?: unknown
}
export interface ProductFormCard extends Card<'product-form'> {
  brandId: string
  productId?: string
  prefill?: unknown
}

/** A question of the manager's. */
export type QuestionCard = ChoiceCard | ReviewCard | BrandFormCard | ProductFormCard

export interface AnswerMessage {
  id: string
  role: 'assistant'
  parts: MessagePart[]
  state: 'running' | 'done' | 'stopped' | 'error'
  /** The agent's name as it was shown. */
  provider: string
  providerId?: string
  manager?: true
  turnId?: string
  startedAt: number
  endedAt?: number
  usage?: TokenUsage
  error?: string
  changes?: AnswerChanges
  cards?: QuestionCard[]
}

export type ChatMessage = UserMessage | AnswerMessage

/** What a task's agent has done and said so far. */
export interface WorkerLog {
  turnId: string
  provider: string
  parts: MessagePart[]
  state: AnswerMessage['state']
  usage?: TokenUsage
  error?: string
  changes?: AnswerChanges
}

/** One of the manager's tasks. */
export interface StudioTask {
  id: string
  chatId: string
  kind: 'agent' | 'image' | 'review'
  title: string
  state: 'queued' | 'running' | 'done' | 'failed' | 'stopped'
  /** The answer that gave it out. */
  messageId: string
  route: AiRoute
  /** Whoever of the team does it, by name. */
  member?: string
  /** An agent's answer to it. */
  worker?: WorkerLog
  prompt?: string
  /** Of a picture: the name of the frame that it is for. */
  post?: string
  again?: TaskRecipe
  /** Tasks whose end it waits for. */
  dependsOn?: readonly string[]
  summary?: string
  /** Layers that came of it. */
  nodeIds?: readonly string[]
  credits?: number
  error?: string
  startedAt?: number
  endedAt?: number
}

export interface AgentChat {
  /** 1 to 80 letters, digits, "-" and "_". */
  id: string
  title: string
  /** Somebody gave it its title. */
  renamed?: true
  updatedAt: number
  providerId: string | null
  model?: string
  effort?: string
  messages: ChatMessage[]
  /** By agent: its own name of the conversation, and how much of this one it has seen; -1 while it answers. */
  sessions?: Record<string, { id: string; upTo: number }>
  tokens?: TokenUsage
  connectors?: string[]
  /** A line from the last answer. */
  status?: string
  tasks?: StudioTask[]
  briefs?: StudioBrief[]
  posts?: StudioPost[]
  rows?: StudioRows
  /** The image model that the owner chose for this chat. */
  imageRoute?: PictureRoute
}

export const CHAT_ID = /^[\w-]{1,80}$/
