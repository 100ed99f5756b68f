import {
  createErrorResult,
  createTextResult,
  type PageToolCall,
  type PageToolResult,
  type ToolFile,
  type ToolItem,
  type ToolResult,
  toolTimeLimitMs,
} from '../../shared/agents/tool-call.ts'
import { TOOL_BY_NAME } from '../../shared/agents/tools/index.ts'
import { isObject } from '../../shared/json.ts'
import type { View } from '../platform/types.ts'
import { FilePathError, replacePathsWithContent } from './files/path-arguments.ts'
import { saveToolFiles } from './files/tool-files.ts'
import type { OpenFiles } from './open-files.ts'
import type { RoutedCall } from './router.ts'

const MOST_ITEMS = 20

interface Pending {
  view: View
  /** Folder for files that the call creates. */
  folder: string
  settle(answer: ToolResult): void
}

export interface CallFolders {
  /** Returns the folders from which a call may read files. Relative paths are relative to the first one. */
  readableFolders(call: RoutedCall): string[]
  /** Returns the folder for files that a call creates. */
  saveFolder(call: RoutedCall): string
}

/** Runs agents' tool calls in the pages that have the files open. */
export class PageToolCalls {
  readonly #editors: Pick<OpenFiles, 'page'>
  readonly #places: CallFolders
  readonly #pending = new Map<number, Pending>()
  #count = 0

  constructor(editors: Pick<OpenFiles, 'page'>, places: CallFolders) {
    this.#editors = editors
    this.#places = places
  }

  async run(call: RoutedCall): Promise<ToolResult> {
    let args: Record<string, unknown>
    try {
      args = await replacePathsWithContent(call, this.#places.readableFolders(call))
    } catch (error) {
      if (error instanceof FilePathError) return createErrorResult(error)
      throw error
    }
    const limit = toolTimeLimitMs(
      TOOL_BY_NAME.get(call.name) ?? call.turn?.managerTools?.find(({ name }) => name === call.name),
    )
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(), limit).unref()
    const signal = AbortSignal.any([call.signal, late.signal])
    try {
      const view = await this.#pageOf(call, signal)
      if (late.signal.aborted) return timeoutResult(limit)
      if (!view) return createErrorResult("The file isn't open.")
      const answer = await this.#ask(view, { ...call, args }, signal, limit)
      return await this.#kept(answer, this.#places.saveFolder(call))
    } finally {
      clearTimeout(timer)
    }
  }

  async #pageOf({ turn, fileKey }: RoutedCall, signal: AbortSignal): Promise<View | null> {
    const view = turn ? turn.view : fileKey && (await this.#editors.page(fileKey, signal))
    return view && !view.destroyed && view.state !== 'gone' ? view : null
  }

  #ask(view: View, call: RoutedCall, signal: AbortSignal, limit: number): Promise<ToolResult> {
    const reqId = ++this.#count
    return new Promise((done) => {
      const settle = (answer: ToolResult) => {
        if (!this.#pending.delete(reqId)) return
        signal.removeEventListener('abort', giveUp)
        for (const off of watched) off()
        done(answer)
      }
      // tell the page to stop: otherwise it would finish the work, and the agent's next attempt would do it a second
      // time
      const giveUp = () => {
        view.push('agents:tool-drop', { reqId })
        settle(
          call.signal.aborted
            ? createErrorResult('Nobody waits for the answer any more.')
            : timeoutResult(limit),
        )
      }
      const watched = (['navigated', 'gone', 'destroyed'] as const).map((end) =>
        view.on(end, () => settle(createErrorResult('The file was closed.'))),
      )
      this.#pending.set(reqId, { view, folder: this.#places.saveFolder(call), settle })
      if (signal.aborted) return giveUp()
      signal.addEventListener('abort', giveUp)
      const { turnId, client, session, name, args } = call
      const sent: PageToolCall = {
        reqId,
        at: Date.now(),
        turnId,
        client,
        name,
        args,
        ...(session ? { session } : {}),
      }
      view.push('agents:tool-call', sent)
    })
  }

  /** Receives the result of a tool call. Only the page that was called can return it. */
  receiveResult(sender: View, answer: Partial<PageToolResult>): void {
    const call = this.#pending.get(Number(answer.reqId))
    if (call?.view !== sender) return
    const { content, isError, files } = answer
    call.settle({
      content: Array.isArray(content) ? content.filter(isToolItem).slice(0, MOST_ITEMS) : [],
      ...(isError === true ? { isError } : {}),
      ...(Array.isArray(files) ? { files } : {}),
    })
  }

  /**
   * Saves files while a tool call is still running, for pages that go on only when their files are safe. Throws an
   * error whose message is meant for the agent.
   */
  async saveFiles(sender: View, reqId: number, files: readonly ToolFile[]): Promise<string> {
    const call = this.#pending.get(reqId)
    if (call?.view !== sender) throw new Error('Nobody waits for these files any more.')
    const { text, isError } = await saveFilesAndDescribe(files, call.folder)
    if (isError) throw new Error(text)
    return text
  }

  async #kept({ content, isError, files = [] }: ToolResult, folder: string): Promise<ToolResult> {
    if (isError) return { content: contentOrNote(content), isError }
    if (files.length === 0) return { content: contentOrNote(content) }
    const { text, ...outcome } = await saveFilesAndDescribe(files, folder)
    return { content: [...content, { type: 'text', text }], ...outcome }
  }
}

/** Saves the files of a tool call. Returns a text for the agent with their paths, or with the error. */
function saveFilesAndDescribe(
  files: readonly ToolFile[],
  folder: string,
): Promise<{ text: string; isError?: true }> {
  const failed = (why = '.') => ({ text: `The file couldn't be saved${why}`, isError: true as const })
  return saveToolFiles(folder, files).then(
    (paths) => (paths.length > 0 ? { text: `Saved: ${paths.join(', ')}` } : failed()),
    (error: Error) => failed(`: ${error.message}`),
  )
}

const contentOrNote = (content: ToolItem[]) =>
  content.length > 0 ? content : createTextResult('(no result)').content

const isToolItem = (item: unknown): item is ToolItem =>
  isObject(item) &&
  ((item.type === 'text' && typeof item.text === 'string') ||
    (item.type === 'image' && typeof item.data === 'string' && typeof item.mimeType === 'string'))

function timeoutResult(ms: number): ToolResult {
  const time = ms < 60_000 ? `${ms / 1000} s` : `${ms / 60_000} min`
  return createErrorResult(`The tool took too long (${time}).`)
}
