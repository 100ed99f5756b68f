/*
 * Turns the manager's loosely typed arguments into cards, and the owner's answers back into tool
 * results. Most cards go through env.ask, which holds the tool until the owner responds;
 * suggestions go through env.suggest and return at once. Arguments that can't be used give an
 * error result, whereas a card closed without a choice gives the plain cancelled result, so the
 * model can tell a mistake from a refusal.
 */
import type { ChoiceCard } from '../../../../../shared/agents/chats.ts'
import type { ImageRoute } from '../../../../../shared/agents/post-briefs.ts'
import {
  createErrorResult,
  createTextResult,
  type ToolResult,
} from '../../../../../shared/agents/tool-call.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { isObject } from '../../../../../shared/json.ts'
import { imageModelOptions, parseOptionId } from '../../../../settings/ai/image-routes.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { readText } from './arguments.ts'
import { createId } from './routes.ts'

/** Tools with which the manager asks the user questions. Each question appears as a card in the chat. */

type Args = Record<string, unknown>

const MAX_OPTIONS = 12
const MAX_SUGGESTIONS = 3
const CANCELLED = createTextResult('cancelled')

export const createCardId = (): string => `card-${createId()}`

/**
 * Entries without a label are dropped, and a missing id falls back to the label: {label: "Yes"}
 * becomes the option Yes with the id Yes.
 */
const parseOptions = (value: unknown): ChoiceCard['options'] =>
  (Array.isArray(value) ? value : []).filter(isObject).flatMap((option) => {
    const label = readText(option.label)
    const detail = readText(option.detail)
    return label ? [{ id: readText(option.id) || label, label, ...(detail && { detail }) }] : []
  })

/** Asks the user which image model to use. Returns null if the user chose none. */
export async function askForImageModel(env: ManagerEnv): Promise<ImageRoute | null> {
  const routes = await env.imageRoutes().catch(() => [])
  const { options, disabled } = imageModelOptions(routes)
  // This also holds for an empty list, so having no options at all throws as well. Callers must
  // expect an error besides null.
  if (options.every(({ id }) => disabled.includes(id)))
    throw new Error(
      'No image model can run: add a Gemini API key in Settings › AI, or install the Gemini CLI or Antigravity.',
    )
  const question = t('Which image model should make the pictures?')
  const { optionId, remember } = await env.ask({
    id: createCardId(),
    kind: 'choice',
    question,
    options,
    remember: true,
    ...(disabled.length > 0 && { disabled }),
  })
  // The id of a disabled option counts as no choice, even if the card returns it.
  if (!optionId || disabled.includes(optionId)) return null
  const { providerId, model } = parseOptionId(optionId)
  const imageRoute = { providerId, ...(model && { model }) }
  // Without the tick to remember, the route goes to the caller only and the chat's data stays as
  // it was.
  if (remember) env.setData(() => ({ imageRoute }))
  return imageRoute
}

export async function askChoice(env: ManagerEnv, args: Args): Promise<ToolResult> {
  // Takes precedence over the rest: a question or options passed along are ignored.
  if (args.imageRoute === true) {
    const imageRoute = await askForImageModel(env)
    return imageRoute ? createTextResult({ imageRoute, keptForChat: !!env.data().imageRoute }) : CANCELLED
  }
  const question = readText(args.question)
  // Cut after parsing, so unusable entries don't use up places.
  const options = parseOptions(args.options).slice(0, MAX_OPTIONS)
  if (!question || options.length === 0)
    return createErrorResult('ask_choice needs a question and options [{id, label}].')
  const card: ChoiceCard = { id: createCardId(), kind: 'choice', question, options }
  if (args.suggestions === true) {
    const shown = options.slice(0, MAX_SUGGESTIONS)
    env.suggest({ ...card, options: shown, suggestions: true })
    return createTextResult({
      shown: shown.map(({ label }) => label),
      note: "Shown as chips: end your answer here; a pick comes back as the owner's next message.",
    })
  }
  const answer = await env.ask(args.remember === true ? { ...card, remember: true } : card)
  const { text, optionId, remember } = answer
  // The owner's own words win over an option, so they are checked first.
  if (text)
    return createTextResult({
      text,
      note: 'None of the options: the owner wrote his own answer. Follow what he wrote.',
    })
  if (!optionId) return CANCELLED
  // Looks the label up among the parsed options, and shows the bare id if none matches.
  const label = options.find(({ id }) => id === optionId)?.label ?? optionId
  return createTextResult({ optionId, label, ...(remember && { remember }) })
}

export async function showForm(env: ManagerEnv, args: Args): Promise<ToolResult> {
  const [brandId, productId] = [readText(args.brandId), readText(args.productId)]
  // Anything but an object is ignored, and the form then opens without it.
  const prefill = isObject(args.prefill) ? args.prefill : undefined
  if (args.form === 'brand') {
    const answer = await env.ask({
      id: createCardId(),
      kind: 'brand-form',
      ...(brandId && { brandId }),
      ...(prefill && { prefill }),
    })
    return answer.brandId ? createTextResult({ brandId: answer.brandId }) : CANCELLED
  }
  if (args.form !== 'product') return createErrorResult('show_form: form is "brand" or "product".')
  if (!brandId) return createErrorResult('show_form product needs the brandId.')
  // The brandId argument is spread last, so it overrides a different brandId inside prefill.
  const answer = await env.ask({
    id: createCardId(),
    kind: 'product-form',
    brandId,
    ...(productId && { productId }),
    prefill: { ...prefill, brandId },
  })
  return answer.productId ? createTextResult({ productId: answer.productId }) : CANCELLED
}
