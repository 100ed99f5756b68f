/*
 * Connects engine events to the editor's interface and defines the commands that step text
 * properties up or down. While the feature is attached, a colour pick from the engine is turned
 * into a pixel colour and then applied to the selection or copied. The commands don't depend on
 * these subscriptions: they work on the selected text layers when they run.
 */
import { isText } from '../../../../shared/document/layer-kinds.ts'
import { hapticTick } from '../../../design/index.ts'
import { type EditorCommand, firstSelectedLayers, selectedTextIds } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { syncNudgeWithStorage } from '../../controller/nudge.ts'
import { followPathfinderOptions } from '../../controller/pathfinder.ts'
import { showRefusal } from '../../controller/refusals.ts'
import type { Feature } from '../../registry.ts'
import { adjustTextProperty, type TextProperty } from './adjust-text.ts'
import { EyedropperLoupe } from './EyedropperLoupe.tsx'
import { applyOrCopyPickedColor, canvasColorAt } from './eyedropper.ts'

/**
 * Builds one command of an up/down pair. The sign of `step` gives the direction, and `id` gets the
 * prefix, so 'larger' becomes 'text.larger'.
 */
const adjustTextCommand = (id: string, label: string, what: TextProperty, step: number): EditorCommand => ({
  id: `text.${id}`,
  label,
  // One text layer among the first selected layers is enough, because `run` passes on only the ids
  // of selected texts.
  enabled: (ed) => firstSelectedLayers(ed).some(({ type }) => isText(type)),
  run: (ed) => void adjustTextProperty(ed, selectedTextIds(ed), what, step),
})

/**
 * Starts the subscriptions and returns the function that ends them.
 */
function attachCanvasTools(ed: EditorController): () => void {
  const offs = [
    syncNudgeWithStorage(ed),
    followPathfinderOptions(ed),
    ed.engine.on('HAPTIC', () => hapticTick()),
    // Only canvas gestures are reported here. If the engine refuses a command, the code that ran it shows the reason.
    ed.engine.on('REFUSED', (refusal) => showRefusal(refusal)),
    ed.engine.on('AI_BUTTON', () => ed.ui.set({ actionsOpen: true, uiHidden: false })),
    ed.engine.on('COLOR_PICK', ({ x, y }) => {
      // The colour is null if the zoom isn't positive or no pixel was rendered. Black still passes
      // the check below, because it is an object with zero channels.
      const color = canvasColorAt(ed, x, y)
      if (color) applyOrCopyPickedColor(ed, color)
    }),
  ]
  // Each entry of `offs` is a function that ends one subscription. A new listener has to be added
  // to that array, or it would go on running after the feature is detached.
  return () => {
    for (const off of offs) off()
  }
}

export const feature: Feature = {
  attach: attachCanvasTools,
  places: { 'canvas.eyedropper': EyedropperLoupe },
  commands: [
    adjustTextCommand('larger', 'Increase font size', 'size', 1),
    adjustTextCommand('smaller', 'Decrease font size', 'size', -1),
    adjustTextCommand('bolder', 'Increase font weight', 'weight', 1),
    adjustTextCommand('lighter', 'Decrease font weight', 'weight', -1),
    adjustTextCommand('more-line-height', 'Increase line height', 'lineHeight', 1),
    adjustTextCommand('less-line-height', 'Decrease line height', 'lineHeight', -1),
    adjustTextCommand('more-letter-spacing', 'Increase letter spacing', 'letterSpacing', 1),
    adjustTextCommand('less-letter-spacing', 'Decrease letter spacing', 'letterSpacing', -1),
  ],
}
