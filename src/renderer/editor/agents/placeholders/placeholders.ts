import { motion } from '../../../../shared/design/tokens.ts'
import type { PlaceholderTarget } from './position.ts'

/** How long a placeholder takes to fade out, in ms. */
const FADE_MS = Number.parseFloat(motion['duration-fade']) || 0
/** How long the animation takes that replaces a placeholder with its image, in ms. */
const REVEAL_MS = Number.parseFloat(motion['duration-reveal']) || 0

export interface ImagePlaceholder {
  id: string
  turnId: string
  /** `placing` means that the image is being added to the file. */
  state: 'active' | 'placing' | 'revealing' | 'leaving'
  target: PlaceholderTarget
  /** Id of the tool call that generates the image. Missing while the placeholder waits for such a call. */
  tool?: string
}

/** Number of placeholders created in this page so far, for their ids. */
let createdCount = 0

/** The placeholders on the canvas for images that agents are generating. */
export class ImagePlaceholders {
  #list: readonly ImagePlaceholder[] = []
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()
  readonly #listeners = new Set<() => void>()
  readonly #endedTurns = new Set<string>()

  readonly list = (): readonly ImagePlaceholder[] => this.#list
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #set(list: readonly ImagePlaceholder[]) {
    this.#list = list
    for (const listener of [...this.#listeners]) listener()
  }
  #patch(id: string, patch: Partial<ImagePlaceholder>) {
    this.#set(this.#list.map((each) => (each.id === id ? { ...each, ...patch } : each)))
  }
  #waiting = (turnId: string) =>
    this.#list.filter((each) => each.turnId === turnId && each.state === 'active')

  addPlaceholder(
    turnId: string,
    target: PlaceholderTarget | null,
    toolCallId?: string,
  ): ImagePlaceholder | null {
    if (!target) return null
    const placeholder = {
      id: `ph${++createdCount}`,
      turnId,
      state: 'active' as const,
      target,
      ...(toolCallId && { tool: toolCallId }),
    }
    this.#set([...this.#list, placeholder])
    return placeholder
  }

  /** Gives placeholders the id of their response. They are created when the prompt is sent, before that id is known. */
  changeTurnId(from: string, to: string): void {
    if (this.#list.some(({ turnId }) => turnId === from))
      this.#set(this.#list.map((each) => (each.turnId === from ? { ...each, turnId: to } : each)))
  }

  findByTool = (turnId: string, tool: string): ImagePlaceholder | undefined =>
    this.#list.find((each) => each.turnId === turnId && each.tool === tool)

  /** Assigns a tool call to the first placeholder that has none yet. */
  assignTool(
    turnId: string,
    tool: string,
    reshape: (target: PlaceholderTarget) => PlaceholderTarget = (target) => target,
  ): ImagePlaceholder | undefined {
    const waiting = this.#waiting(turnId).find((each) => !each.tool)
    if (waiting) this.#patch(waiting.id, { tool, target: reshape(waiting.target) })
    return waiting
  }

  /**
   * Reserves the oldest waiting placeholder for an image. No other image can use the placeholder, unless `release`
   * makes it available again.
   */
  reserveOldest(turnId: string): ImagePlaceholder | undefined {
    const [next] = this.#waiting(turnId)
    if (next) this.#patch(next.id, { state: 'placing' })
    return next
  }

  release(id: string): void {
    const { state, turnId = '' } = this.#list.find((each) => each.id === id) ?? {}
    if (state !== 'placing') return
    // If the response has ended, nothing else would remove the placeholder.
    if (this.#endedTurns.has(turnId)) this.#end(id, 'leaving', FADE_MS)
    else this.#patch(id, { state: 'active' })
  }

  placed(id: string): void {
    const { state } = this.#list.find((each) => each.id === id) ?? {}
    if (state === 'active' || state === 'placing') this.#end(id, 'revealing', REVEAL_MS)
  }

  removeFailed(turnId: string, tool?: string): void {
    const last = this.#waiting(turnId).findLast((each) => tool === undefined || each.tool === tool)
    if (last) this.#end(last.id, 'leaving', FADE_MS)
  }

  end(turnId: string): void {
    this.#endedTurns.add(turnId)
    for (const { id } of this.#waiting(turnId)) this.#end(id, 'leaving', FADE_MS)
  }

  #end(id: string, state: 'revealing' | 'leaving', ms: number) {
    clearTimeout(this.#timers.get(id))
    this.#timers.set(
      id,
      setTimeout(() => {
        this.#timers.delete(id)
        this.#set(this.#list.filter((each) => each.id !== id))
      }, ms),
    )
    this.#patch(id, { state })
  }

  dispose(): void {
    this.#listeners.clear()
    for (const timer of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
    this.#list = []
  }
}
