import { isObject } from '../../../../../shared/json.ts'
import { truncateText } from '../../../../../shared/text/truncate.ts'
import { MAX_LAYER_NAME } from '../asking/answers.ts'
import { type PromptPair, systemPrompt } from '../asking/prompts.ts'
import { AnswerError } from '../failures.ts'
import type { BlockKit, DraftStyle } from './kits.ts'

export type BlockProps = Readonly<Record<string, string | number | readonly string[]>>

/** A screen as the model has planned it: a list of blocks from top to bottom, with their texts. */
export interface DraftPlan {
  name: string
  platform: 'web' | 'app'
  blocks: readonly { block: string; props: BlockProps }[]
}

/** The draft that the user can still change while the menu is open. */
export interface DraftSession {
  /** The description from which the draft was created. Later changes aren't included. */
  prompt: string
  plan: DraftPlan
  /** The id of the kit, which contains the blocks and themes. */
  kit: string
  theme: string
  style: DraftStyle
  frame: string
  /**
   * Ids of the frames of earlier versions of the draft. If the user undoes a change, the latest of these frames exists
   * again.
   */
  before: readonly string[]
}

export interface DraftRestyle {
  theme?: string
  style?: DraftStyle
}

const MAX_BLOCKS = 24
const MAX_LIST_ITEMS = 12

const describeBlocks = ({ blocks }: BlockKit): string =>
  blocks
    .map(({ id, description, props }) => {
      const members = Object.entries(props).map(([name, what]) => `${name}: ${what}`)
      return `${id} — ${description}. Props: ${members.join('; ')}`
    })
    .join('\n')

/**
 * Returns the instructions for planning a screen. If `previous` is given, the model changes that plan instead of making
 * a new one.
 */
export function firstDraftPrompt(prompt: string, kit: BlockKit, previous?: DraftPlan): PromptPair {
  const isApp = kit.platform === 'app'
  const what = isApp ? 'mobile app screen (390 wide)' : 'website page (1440 wide)'
  return {
    system: systemPrompt(
      `Task: plan one ${what} from the blocks of this library, top to bottom, with realistic content in the blocks' props.`,
      isApp
        ? 'An app screen usually starts with status-bar and top-bar and may end with tab-bar.'
        : 'A page usually starts with nav and ends with footer.',
      `Blocks:\n${describeBlocks(kit)}`,
      `Answer {"name", "platform": "${kit.platform}", "blocks": [{"block", "props"}]}: name is the screen's name; use only the blocks above; lists are arrays of strings.`,
    ),
    prompt: previous ? `The current plan:\n${JSON.stringify(previous)}\n\nChange it: ${prompt}` : prompt,
  }
}

export const draftPlanSchema = (blockIds: readonly string[]): object => ({
  type: 'object',
  additionalProperties: false,
  required: ['name', 'platform', 'blocks'],
  properties: {
    name: { type: 'string', minLength: 1 },
    platform: { enum: ['app', 'web'] },
    blocks: {
      type: 'array',
      minItems: 1,
      maxItems: MAX_BLOCKS,
      items: {
        type: 'object',
        additionalProperties: false,
        required: ['block', 'props'],
        properties: {
          block: { enum: blockIds },
          props: {
            type: 'object',
            additionalProperties: {
              anyOf: [{ type: 'string' }, { type: 'number' }, { type: 'array', items: { type: 'string' } }],
            },
          },
        },
      },
    },
  },
})

const isText = (value: unknown): value is string => typeof value === 'string'

function parseBlockProps(props: unknown): BlockProps {
  const read: Record<string, BlockProps[string]> = {}
  for (const [name, value] of Object.entries(isObject(props) ? props : {}))
    if (Array.isArray(value)) read[name] = value.filter(isText).slice(0, MAX_LIST_ITEMS)
    else if (isText(value) || Number.isFinite(value)) read[name] = value as string | number
  return read
}

export function parseDraftPlan(json: unknown, blockIds: readonly string[]): DraftPlan {
  if (!isObject(json)) throw new AnswerError("The answer isn't a plan.")
  const { platform, name, blocks } = json
  if (platform !== 'web' && platform !== 'app') throw new AnswerError('The plan has no platform.')
  const kept = (Array.isArray(blocks) ? (blocks as unknown[]) : []).flatMap((entry) => {
    const { block, props } = isObject(entry) ? entry : {}
    return isText(block) && blockIds.includes(block) ? [{ block, props: parseBlockProps(props) }] : []
  })
  if (kept.length === 0) throw new AnswerError('The plan has no blocks this library has.')
  const called = isText(name) ? truncateText(name.trim(), MAX_LAYER_NAME) : ''
  return { name: called || 'First Draft', platform, blocks: kept.slice(0, MAX_BLOCKS) }
}
