import type { AiRoute } from '../ai/settings.ts'
import type { ChatAttachment } from './attachments.ts'
import type { ImageRoute, NextPostRow, StudioBrief, StudioPost, TaskRecipe } from './post-briefs.ts'
import type { TokenUsage } from './turns.ts'

/** Chats with agents, as an editor stores them for its file. */

/** A layer that a message refers to, such as a selected one. */
export interface ContextItem {
  id: string
  name: string
  type: string
  width: number
  height: number
  /** Name of the format, if the layer is a social media post. */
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
  /** Width divided by height. */
  aspect: number
  /** Id of the tool call that generates the image. */
  tool?: string
  /**
   * Whether the card was added only because the user's message asks for an image. The agent hasn't called a tool yet.
   */
  asked?: true
  /** Whether the image will fill an existing layer. The card then has that layer's aspect ratio. */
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

/** The document changes made by an agent's response. */
export interface AnswerChanges {
  /** Number of changed layers. */
  count: number
  state: 'applied' | 'undone' | 'stale'
  /** How many of these layers other users or agents have changed since then. */
  overwritten?: number
}

/** The user's answer to a question card. */
export interface CardAnswer {
  optionId?: string
  /** Whether the answer also applies to later questions of this kind in the chat. */
  remember?: boolean
  text?: string
  /** Ids of the problems that the agent should fix. */
  fix?: string[]
  brandId?: string
  productId?: string
  cancelled?: true
}

export interface ReviewProblem {
  id: string
  kind: string
  detail: string
  /** Position of the problem, relative to the reviewed frame. */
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
  /** Whether the user may choose to keep the answer for the rest of the chat. */
  remember?: boolean
  /** Ids of options that can't be chosen. */
  disabled?: string[]
  /** Whether the options only suggest next steps. The agent doesn't wait for an answer. */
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

/** A card with which the manager agent asks the user something. */
export type QuestionCard = ChoiceCard | ReviewCard | BrandFormCard | ProductFormCard

export interface AnswerMessage {
  id: string
  role: 'assistant'
  parts: MessagePart[]
  state: 'running' | 'done' | 'stopped' | 'error'
  /** Name of the agent, as it was shown when it responded. */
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

/** What the agent of a task has written and done so far. */
export interface WorkerLog {
  turnId: string
  provider: string
  parts: MessagePart[]
  state: AnswerMessage['state']
  usage?: TokenUsage
  error?: string
  changes?: AnswerChanges
}

/** A task of the manager agent: work for another agent, an image or a review. */
export interface StudioTask {
  id: string
  chatId: string
  kind: 'agent' | 'image' | 'review'
  title: string
  state: 'queued' | 'running' | 'done' | 'failed' | 'stopped'
  /** Id of the manager's message that created the task. */
  messageId: string
  route: AiRoute
  /** Name of the team member who works on the task. */
  member?: string
  /** The response of the task's agent. */
  worker?: WorkerLog
  prompt?: string
  /** Name of the frame for which an image is generated. */
  post?: string
  again?: TaskRecipe
  /** Ids of the tasks that have to end before this one starts. */
  dependsOn?: readonly string[]
  summary?: string
  /** Layers that the task created or changed. */
  nodeIds?: readonly string[]
  credits?: number
  error?: string
  startedAt?: number
  endedAt?: number
}

export interface AgentChat {
  /** Consists of 1 to 80 letters, digits, "-" and "_". */
  id: string
  title: string
  /** Whether the user has chosen the title. Otherwise it comes from the first message. */
  renamed?: true
  updatedAt: number
  providerId: string | null
  model?: string
  effort?: string
  messages: ChatMessage[]
  /**
   * For each agent, the agent's own id of the conversation, and how many of the chat's messages the agent knows
   * (`upTo`). This number is -1 while the agent is responding.
   */
  sessions?: Record<string, { id: string; upTo: number }>
  tokens?: TokenUsage
  connectors?: string[]
  /** A line of the last response, shown in the list of chats. */
  status?: string
  tasks?: StudioTask[]
  briefs?: StudioBrief[]
  posts?: StudioPost[]
  rows?: NextPostRow
  /** The image model that the user chose for this chat. */
  imageRoute?: ImageRoute
}

export const CHAT_ID = /^[\w-]{1,80}$/
