import type { ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { getLocale } from '../../../../../shared/i18n/index.ts'
import { AiActionError } from '../failures.ts'
import { APP_BLOCK_BUILDERS } from './app-blocks.ts'
import type { LayerSpec } from './elements.ts'
import { type BlockKit, DEFAULT_STYLE, type DraftStyle, type KitTheme } from './kits.ts'
import type { DraftPlan } from './plan.ts'
import { createDraftTheme, type DraftTheme } from './theme.ts'
import { type BlockBuilder, WEB_BLOCK_BUILDERS } from './web-blocks.ts'

const BLOCK_BUILDERS: Readonly<Record<string, BlockBuilder>> = {
  ...WEB_BLOCK_BUILDERS,
  ...APP_BLOCK_BUILDERS,
}

/**
 * Returns the language of a plan's texts. Turkish is recognised by its letters. If the texts could be either, the
 * language of the user interface decides.
 */
function detectPlanLanguage({ blocks }: DraftPlan): DraftTheme['language'] {
  const words = blocks.flatMap(({ props }) => Object.values(props)).join(' ')
  if (/[ğışĞİŞ]/.test(words)) return 'tr'
  return getLocale() === 'tr' && !/[qwx]/i.test(words) ? 'tr' : 'en'
}

/**
 * Returns the whole screen as a frame with all its blocks. Without `position`, the frame is placed at a free position.
 */
export function buildDraft(
  plan: DraftPlan,
  kit: BlockKit,
  theme: KitTheme,
  style: DraftStyle = DEFAULT_STYLE,
  position?: { x: number; y: number },
): LayerSpec {
  const look = createDraftTheme(kit, theme, style, detectPlanLanguage(plan))
  const known = new Set(kit.blocks.map(({ id }) => id))
  const children = plan.blocks.flatMap(({ block, props }) =>
    known.has(block) ? (BLOCK_BUILDERS[block]?.(look, props) ?? []) : [],
  )
  return {
    type: 'FRAME',
    name: plan.name || 'First Draft',
    width: kit.width,
    layoutMode: 'VERTICAL',
    itemSpacing: 0,
    layoutSizingHorizontal: 'FIXED',
    layoutSizingVertical: 'HUG',
    fills: look.p.background,
    clipsContent: true,
    children,
    ...position,
  }
}

/** Returns the id of the first layer that a tool call has created. Throws if the call failed. */
export function firstCreatedId({ content, isError }: ToolResult): string {
  const words = content.map((part) => (part.type === 'text' ? part.text : '')).join('')
  const id = isError ? undefined : (JSON.parse(words) as { created?: { id: string }[] }).created?.[0]?.id
  if (!id) throw new AiActionError('apply', "The design couldn't be made.")
  return id
}
