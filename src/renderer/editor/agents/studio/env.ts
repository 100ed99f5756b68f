import type { PictureRoute } from '../../../../shared/agents/briefs.ts'
import type { AgentChat, CardAnswer, QuestionCard, StudioTask } from '../../../../shared/agents/chats.ts'
import type { TurnAttachment } from '../../../../shared/agents/files.ts'
import type { ManagerSettings } from '../../../../shared/agents/manager.ts'
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import type { TeamMember } from '../../../../shared/agents/team.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { AspectRatio, ImageRouteEntry, Size } from '../../../../shared/ai/images.ts'
import type { Box, Matrix } from '../../../../shared/geometry/matrix.ts'
import type { PostProblem, ProblemBox } from '../../../../shared/social/index.ts'
import type { BrandsRepository } from '../../../../shared/store/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { SocialContext } from '../chats/social-prompt.ts'
import type { TaskNote, TaskOutcome, TaskQueue } from '../tasks/queue.ts'

/** A layer as the manager's tools look at it. Its box is the upright one that it takes in its parent. */
export interface LayerBox extends Box {
  name: string
  type: string
  transform: Matrix
  /** Its own. */
  size: Size
  childIds: readonly string[]
}

/** A picture that an image model is to make, or to change. Bytes as base64. */
export interface StudioImageRequest {
  route: PictureRoute
  prompt: string
  image?: string
  references: { data: string; role: string }[]
  aspectRatio?: AspectRatio
  size: { width: number; height: number }
}
export interface StudioImage {
  data: Uint8Array
  mime: string
  width: number
  height: number
  credits: number
}

/** All that the manager's tools reach: its chat, the file's tasks, the owner, other agents and the document. */
export interface ManagerEnv {
  readonly chatId: string
  /** The manager's answer. */
  readonly messageId: string
  /** Ends with the manager's turn: nothing waits any longer. */
  readonly signal: AbortSignal
  settings(): ManagerSettings
  providers(): readonly ProviderInfo[]
  team(): readonly TeamMember[]
  /** Of the whole file. */
  readonly queue: TaskQueue
  /** The chat's record; an empty one when it was deleted. */
  data(): AgentChat
  setData(change: (chat: AgentChat) => Partial<AgentChat>): void

  /** Puts a card under the answer and waits for the owner. */
  ask(card: QuestionCard): Promise<CardAnswer>
  /** Puts one there without waiting. */
  suggest(card: QuestionCard): void

  noteTask(taskId: string, extra: TaskNote): void
  /** What a task of kind "agent" runs. */
  runWorker(
    task: StudioTask,
    prompt: string,
    signal: AbortSignal,
    attachments?: readonly TurnAttachment[],
    member?: TeamMember,
  ): Promise<TaskOutcome>

  readonly brands: BrandsRepository
  /** A tool of the brands' library. */
  library(name: string, args: Record<string, unknown>): Promise<ToolResult>
  /** Writes the file that lends brands to designs. */
  brandLibrary(): Promise<object>
  /** Whether the file can use what a library has published. */
  hasLibrary(fileKey: string): Promise<boolean>

  runImage(request: StudioImageRequest, signal: AbortSignal): Promise<StudioImage>
  imageRoutes(): Promise<ImageRouteEntry[]>
  /** Blurs boxes of a layer's picture, in the layer's own pixels. */
  blur(nodeId: string, boxes: readonly ProblemBox[]): Promise<void>
  /** Saves files into the chat's folder, for workers; none where there is no such folder. */
  attach(files: readonly { name: string; bytes: Uint8Array }[]): Promise<TurnAttachment[]>

  /** Runs a design tool, once nobody's hand is in the way. Each write is a step of the owner's history. */
  tool(name: string, args: Record<string, unknown>): Promise<ToolResult>
  readonly ed: EditorController
  /** Several changes as one step of the owner's history, once nobody's hand is in the way. Nothing in it may wait. */
  step<Result>(label: string, change: () => Result): Promise<Result>
  /** The one in view. */
  page(): string
  /** Brings a part of it before the owner. */
  show(box: Box): void
  read(id: string): LayerBox | null
  /** A layer's picture as base64. */
  pictureOf(id: string): Promise<string | null>
  /** Where a post made from a template takes its picture. */
  pictureSlot(id: string): string | null
  /** Whether the file is a board of posts. */
  social(): boolean
  readonly posts: {
    problems(id: string): readonly PostProblem[]
    /**
     * One step of the owner's history, once nobody's hand is in the way: so it takes what is pinned then. Frames that are no
     * posts keep none.
     */
    setProblems(id: string, change: (now: readonly PostProblem[]) => readonly PostProblem[]): Promise<void>
  }
}

/** What the manager's prompt is made from. */
export interface ManagerContext {
  settings: ManagerSettings
  /** Whom it may hand work to. */
  agents: { id: string; label: string; models: readonly string[] }[]
  imageRoute: PictureRoute | null
  briefs: { id: string; request: string }[]
  team: readonly TeamMember[]
  /** On a board of posts. */
  social?: SocialContext
}
