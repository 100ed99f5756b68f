import type { ImageRouteEntry } from '../../../shared/ai/images.ts'
import { t } from '../../../shared/i18n/index.ts'
import { GEMINI_IMAGE_MODEL } from './gemini.ts'
import { hasNanobananaExtension } from './gemini-cli.ts'
import { OPENAI_IMAGE_MODEL } from './openai.ts'
import type { ImageNeeds } from './run.ts'

const NANO_BANANAS = [
  {
    id: 'gemini-3-pro-image',
    label: 'Nano Banana Pro',
    detail: 'The best text and detail, for labelled products',
  },
  { id: 'gemini-3.1-flash-image', label: 'Nano Banana 2', detail: 'Quick and cheaper' },
  { id: GEMINI_IMAGE_MODEL, label: 'Nano Banana', detail: 'Quick, with a free API tier' },
]
const INSTALL = 'gemini extensions install https://github.com/gemini-cli-extensions/nanobanana'

/** Lists all providers of images, and what each one still lacks before it can be used. */
export async function listImageProviders({
  imageKey,
  program,
  home,
}: Pick<ImageNeeds, 'imageKey' | 'program' | 'home'>): Promise<ImageRouteEntry[]> {
  const [gemini, openai, agy, cli] = await Promise.all([
    imageKey('gemini'),
    imageKey('openai'),
    program('agy'),
    program('gemini'),
  ])
  const entry = (
    providerId: string,
    label: string,
    models: ImageRouteEntry['models'],
    reason: string | null,
  ): ImageRouteEntry => ({
    providerId,
    label,
    models,
    available: reason === null,
    ...(reason !== null && { reason }),
    references: true,
  })
  const cliLacks = !cli
    ? t('Install the Gemini CLI')
    : (await hasNanobananaExtension(home))
      ? null
      : t('Install the nanobanana extension: {command}', { command: INSTALL })
  return [
    entry(
      'gemini-images',
      'Gemini API',
      NANO_BANANAS,
      gemini ? null : t('Add a Gemini API key in Settings › AI'),
    ),
    entry('gemini-cli', 'Gemini CLI', NANO_BANANAS, cliLacks),
    entry('antigravity', 'Antigravity', [], agy ? null : t('Set up Antigravity in Settings › Agents')),
    entry(
      'openai-images',
      'OpenAI Images',
      [{ id: OPENAI_IMAGE_MODEL, label: 'GPT Image 1' }],
      openai ? null : t('Add an OpenAI API key in Settings › AI'),
    ),
  ]
}
