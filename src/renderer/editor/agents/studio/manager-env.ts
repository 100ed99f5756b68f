import type { TurnAttachment } from '../../../../shared/agents/attachments.ts'
import type { AgentChat, CardAnswer, QuestionCard, StudioTask } from '../../../../shared/agents/chats.ts'
import type { ManagerSettings } from '../../../../shared/agents/manager-settings.ts'
import type { ImageRoute } from '../../../../shared/agents/post-briefs.ts'
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import type { TeamMember } from '../../../../shared/agents/team.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { AspectRatio, ImageRouteEntry, Size } from '../../../../shared/ai/images.ts'
import type { Box, Matrix } from '../../../../shared/geometry/matrix.ts'
import type { PostProblem, ProblemBox } from '../../../../shared/social/index.ts'
import type { BrandsRepository } from '../../../../shared/store/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { SocialContext } from '../chats/social-prompt.ts'
import type { TaskDetails, TaskOutcome, TaskQueue } from '../tasks/queue.ts'

/** A layer as the manager's tools see it. The box is the layer's bounding box within its parent. */
export interface LayerBox extends Box {
  name: string
  type: string
  transform: Matrix
  /** Width and height of the layer itself, before rotation and scaling. */
  size: Size
  childIds: readonly string[]
}

/** A request to an image model, to generate an image or to change one. Images are encoded as base64. */
export interface StudioImageRequest {
  route: ImageRoute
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

/** What the manager agent's tools can use: its chat, the file's tasks, the user, other agents and the document. */
export interface ManagerEnv {
  readonly chatId: string
  /** Id of the message that contains the manager's response. */
  readonly messageId: string
  /** Aborted when the manager's response ends, so that no tool keeps waiting for the user. */
  readonly signal: AbortSignal
  settings(): ManagerSettings
  providers(): readonly ProviderInfo[]
  team(): readonly TeamMember[]
  /** The tasks of all chats in the file. */
  readonly queue: TaskQueue
  /** Returns the stored chat, or an empty one if it was deleted. */
  data(): AgentChat
  setData(change: (chat: AgentChat) => Partial<AgentChat>): void

  /** Shows a card below the response, and resolves with the user's answer. */
  ask(card: QuestionCard): Promise<CardAnswer>
  /** Shows a card without waiting for an answer. */
  suggest(card: QuestionCard): void

  noteTask(taskId: string, extra: TaskDetails): void
  /** Lets another agent work on a task of kind "agent". */
  runWorker(
    task: StudioTask,
    prompt: string,
    signal: AbortSignal,
    attachments?: readonly TurnAttachment[],
    member?: TeamMember,
  ): Promise<TaskOutcome>

  readonly brands: BrandsRepository
  /** Runs one of the tools for the library of brands. */
  library(name: string, args: Record<string, unknown>): Promise<ToolResult>
  /**
   * Opens the library file that makes the brands' logos, colours and fonts available to designs, and creates it if
   * necessary. If it is the current file, updates its contents instead. Returns a description for the manager.
   */
  brandLibrary(): Promise<object>
  /** Whether the library with this file key is published, and turned on in the current file. */
  hasLibrary(fileKey: string): Promise<boolean>

  runImage(request: StudioImageRequest, signal: AbortSignal): Promise<StudioImage>
  imageRoutes(): Promise<ImageRouteEntry[]>
  /** Blurs areas of a layer's image. Their positions are in the layer's own pixels. */
  blur(nodeId: string, boxes: readonly ProblemBox[]): Promise<void>
  /**
   * Saves files in the chat's folder, where other agents can read them. Returns an empty list if there is no such
   * folder.
   */
  attach(files: readonly { name: string; bytes: Uint8Array }[]): Promise<TurnAttachment[]>

  /**
   * Runs a design tool as soon as the user isn't in the middle of an edit. Its changes become steps in the user's undo
   * history.
   */
  tool(name: string, args: Record<string, unknown>): Promise<ToolResult>
  readonly ed: EditorController
  /**
   * Combines several changes into one step of the user's undo history, as soon as the user isn't in the middle of an
   * edit. `change` must not be asynchronous.
   */
  step<Result>(label: string, change: () => Result): Promise<Result>
  /** Returns the page that the user sees. */
  page(): string
  /** Moves the user's view to this part of the page. */
  show(box: Box): void
  read(id: string): LayerBox | null
  /** Returns the image that fills a layer, encoded as base64. */
  pictureOf(id: string): Promise<string | null>
  /**
   * Returns the id of the layer that is meant for a post's image, if the post was made from a template with such a
   * layer.
   */
  pictureSlot(id: string): string | null
  /** Whether this is a Social file, whose board contains social media posts. */
  social(): boolean
  readonly posts: {
    problems(id: string): readonly PostProblem[]
    /**
     * Changes the list of problems that are pinned to a post, in one undo step. Waits until the user isn't in the
     * middle of an edit, and then calls `change` with the current problems. Does nothing for frames that aren't posts.
     */
    setProblems(id: string, change: (now: readonly PostProblem[]) => readonly PostProblem[]): Promise<void>
  }
}

/** The data from which the manager's instructions are written. */
export interface ManagerContext {
  settings: ManagerSettings
  /** The agents to which the manager may give tasks. */
  agents: { id: string; label: string; models: readonly string[] }[]
  imageRoute: ImageRoute | null
  briefs: { id: string; request: string }[]
  team: readonly TeamMember[]
  /** Data about the board, in Social files only. */
  social?: SocialContext
}
