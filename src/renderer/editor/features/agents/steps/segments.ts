import type { AnswerMessage, ImageCard, MessagePart } from '../../../../../shared/agents/chats.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { finishedToolLabel, runningToolLabel, stepsSummary, thinkingLabel } from './labels.ts'

/** Splits an answer into what the chat shows one below the other: texts, groups of steps with a heading, and images. */

export type ToolPart = Extract<MessagePart, { kind: 'tool' }>
export interface TextSegment {
  kind: 'text'
  key: string
  text: string
}
export interface StepsSegment {
  kind: 'steps' | 'image'
  /**
   * Depends only on the position of the segment's first part in the answer. It therefore stays the same while the
   * answer gets longer, and a group that the user has opened stays open.
   */
  key: string
  steps: ToolPart[]
  image?: ImageCard
  active: boolean
  label: string
}
export type Segment = TextSegment | StepsSegment

const GENERATE_IMAGE_TOOL = 'generate_image'
const PLACE_IMAGE_TOOL = 'place_image'
const isToolStep = (part: MessagePart | undefined, name?: string): part is ToolPart =>
  part?.kind === 'tool' && (!name || part.name === name)

export function splitIntoSegments(answer: Pick<AnswerMessage, 'parts' | 'state'>): Segment[] {
  const { parts, state } = answer
  const segments = new SegmentBuilder(parts).segments
  for (const segment of segments)
    if (segment.kind === 'steps') segment.label = stepsSummary(segment.steps)
    else if (
      segment.kind === 'image' &&
      !segment.image?.asked &&
      !segment.steps.some((step) => isToolStep(step, GENERATE_IMAGE_TOOL))
    )
      segment.label = t('Place image')
  if (state !== 'running') return segments
  const active = findActiveSegment(segments) ?? emptySteps(parts.length)
  if (!segments.includes(active)) segments.push(active)
  active.active = true
  active.label = activityLabel(answer) ?? active.label
  return segments
}

const emptySteps = (at: number): StepsSegment => ({
  kind: 'steps',
  key: `steps:${at}`,
  steps: [],
  active: false,
  label: '',
})

/** Returns the group of steps that the agent is working on. The chat highlights this group. */
function findActiveSegment(segments: readonly Segment[]): StepsSegment | undefined {
  const groups = segments.filter((segment): segment is StepsSegment => segment.kind !== 'text')
  const last = segments.at(-1)
  return (
    groups.findLast(({ steps }) => steps.some(({ state }) => state === 'running')) ??
    groups.find(({ image }) => image?.state === 'ready') ??
    (last?.kind === 'steps' ? last : undefined)
  )
}

/** Returns a text that describes what the agent is doing now, or undefined if the answer has ended. */
function activityLabel({ parts, state }: Pick<AnswerMessage, 'parts' | 'state'>): string | undefined {
  if (state !== 'running') return undefined
  const running = parts.findLast((part): part is ToolPart => isToolStep(part) && part.state === 'running')
  if (running) return runningToolLabel(running.name)
  if (parts.some((part) => part.kind === 'image' && part.state === 'ready'))
    return runningToolLabel(PLACE_IMAGE_TOOL)
  const status = parts.find((part) => part.kind === 'status')
  if (status && parts.every(({ kind }) => kind === 'status' || kind === 'image')) return status.text
  const last = parts.at(-1)
  return isToolStep(last) ? finishedToolLabel(last.name) : thinkingLabel()
}

/** Collects the parts of an answer into segments, in the order in which they arrived. */
class SegmentBuilder {
  readonly segments: Segment[] = []
  #open: StepsSegment | null = null
  /** The segment of each generated image, by the id of the step that generates it. */
  readonly #groupByGeneratingStep = new Map<string, StepsSegment>()
  /** Segments of images that the agent hasn't placed in the file yet. */
  readonly #imagesToPlace: StepsSegment[] = []

  constructor(private readonly parts: readonly MessagePart[]) {
    parts.forEach((part, at) => {
      if (part.kind === 'text') {
        if (!part.text.trim()) return
        this.segments.push({ kind: 'text', key: `text:${at}`, text: part.text })
        this.#open = null
      } else if (part.kind === 'status') this.#currentGroup(at)
      else if (part.kind === 'image') this.#image(part, at)
      else this.#tool(part, at)
    })
  }

  #currentGroup(at: number): StepsSegment {
    if (this.#open) return this.#open
    this.#open = emptySteps(at)
    this.segments.push(this.#open)
    return this.#open
  }

  #picture(key: string): StepsSegment {
    const group: StepsSegment = { kind: 'image', key, steps: [], active: false, label: t('Generate image') }
    this.segments.push(group)
    this.#open = null
    return group
  }

  #tool(step: ToolPart, at: number) {
    if (step.name === GENERATE_IMAGE_TOOL) {
      let group = this.#groupByGeneratingStep.get(step.id)
      if (!group) {
        group = this.#picture(`image:${step.id}`)
        this.#groupByGeneratingStep.set(step.id, group)
        this.#imagesToPlace.push(group)
      }
      group.steps.unshift(step)
      return
    }
    const isMade = ({ steps }: StepsSegment) =>
      steps.some((each) => isToolStep(each, GENERATE_IMAGE_TOOL) && each.state !== 'error')
    const waits = step.name === PLACE_IMAGE_TOOL ? this.#imagesToPlace.findIndex(isMade) : -1
    if (waits >= 0) this.#imagesToPlace.splice(waits, 1)[0]!.steps.push(step)
    else this.#currentGroup(at).steps.push(step)
  }

  #image(image: ImageCard, at: number) {
    const isMaker = (part: MessagePart) =>
      isToolStep(part, GENERATE_IMAGE_TOOL) && image.id === `image:${part.id}`
    const maker = this.parts.find(isMaker)
    const step = image.tool ?? (isToolStep(maker) ? maker.id : undefined)
    let group = step === undefined ? undefined : this.#groupByGeneratingStep.get(step)
    if (!group) {
      const placing = step === undefined && !image.asked ? this.#removePlacingStep(at) : undefined
      group = this.#picture(image.id)
      if (placing) group.steps.push(placing)
      else if (image.asked || step !== undefined) this.#imagesToPlace.push(group)
      if (step !== undefined) this.#groupByGeneratingStep.set(step, group)
    }
    group.image = image
  }

  /**
   * If an image was placed by the step before it, removes this step from its group and returns it. The step is then
   * added to the image's segment.
   */
  #removePlacingStep(at: number): ToolPart | undefined {
    const before = this.parts[at - 1]
    if (!isToolStep(before, PLACE_IMAGE_TOOL)) return undefined
    const open = this.#open
    if (open?.steps.at(-1) === before) {
      open.steps.pop()
      if (open.steps.length === 0) this.segments.splice(this.segments.indexOf(open), 1)
    }
    return before
  }
}
