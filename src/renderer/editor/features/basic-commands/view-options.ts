import type { ViewOptions } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

type Option = 'outlines' | 'pixelGrid' | 'layoutGuides' | 'pixelPreview'
const OPTION_MESSAGES: readonly [Option, on: string, off: string][] = [
  ['outlines', 'Outlines visible', 'Outlines hidden'],
  ['pixelGrid', 'Pixel grid visible', 'Pixel grid hidden'],
  ['layoutGuides', 'Layout guides visible', 'Layout guides hidden'],
  ['pixelPreview', 'Pixel preview enabled ({n}x)', 'Pixel preview disabled'],
]

/**
 * The id of the last message about each option. When the option changes again, the message is outdated and is closed.
 */
const lastMessages = new Map<Option, number>()

/**
 * Changes view options of the canvas and shows a message about each change. The engine is updated through the UI state.
 */
export function setViewOptionsWithToast(
  ed: EditorController,
  patch: Pick<ViewOptions, Option | 'rulers' | 'outlineHiddenLayers' | 'outlineObjectBounds' | 'showSlices'>,
): void {
  ed.ui.set(patch)
  for (const [option, on, off] of OPTION_MESSAGES) {
    const value = patch[option]
    if (value === undefined) continue
    const message = t(value ? on : off, { n: Number(value) })
    const undo = { label: t('Cancel'), onAction: () => ed.ui.set({ outlines: false }) }
    dismissToast(lastMessages.get(option) ?? 0)
    lastMessages.set(
      option,
      showToast({ message, ...(option === 'outlines' && value ? { action: undo } : {}) }),
    )
  }
}
