/*
 * Turns a chosen aspect ratio into margins and starts the expansion with the trimmed prompt. The
 * margins and the ratio are in the shared tool state, where dragging a handle changes them too,
 * while the prompt stays local until it is applied.
 */
import { useState } from 'react'
import { Button, Select, TextInput, Toolbar, ToolbarDivider, useT } from '../../../design/index.ts'
import { useStoreSlice } from '../../controller/hooks.ts'
import { marginsForAspect } from '../../image-tools/pixels/expand.ts'
import { type ImageTools, NO_MARGINS } from '../../image-tools/tools.ts'
import { CloseToolButton, useApplyAndCancelKeys } from './ImageBar.tsx'

const ASPECTS = ['1:1', '4:3', '3:4', '16:9', '9:16'] as const
const FREEFORM = 'freeform'

/** Bar in which the user chooses the proportions of the expanded image, and describes what to add to it. */
export function ExpandImageToolbar({ tools }: { tools: ImageTools }) {
  const t = useT()
  const { aspect, pad, target } = useStoreSlice(tools.state, (state) => state)
  const [prompt, setPrompt] = useState('')
  const grows = pad.left + pad.top + pad.right + pad.bottom > 0
  const apply = () => grows && void tools.expandImage(prompt.trim())
  // This key handler ignores Enter in text fields, so the prompt field calls `apply` itself in
  // `onExit`.
  useApplyAndCancelKeys(tools, apply)
  const choose = (next: string) => {
    const size = target ? tools.ed.store.readNode(target)?.size : null
    // "16:9" becomes 16 and 9, so the ratio is about 1.78. "freeform" has no usable numbers, and
    // the next line checks for it before dividing.
    const [width, height] = next.split(':').map(Number) as [number, number]
    // Margins are computed from the layer's size, not from the current margins, so a new choice
    // replaces what was dragged before.
    const insets = size && next !== FREEFORM ? marginsForAspect(size.x, size.y, width / height) : NO_MARGINS
    tools.state.set({ aspect: next, pad: insets })
  }
  return (
    <Toolbar secondary label={t('Expand')} className="image-bar">
      <Select
        label={t('Aspect ratio')}
        variant="ghost"
        width="hug"
        value={aspect}
        options={[
          { value: FREEFORM, label: t('Freeform') },
          ...ASPECTS.map((value) => ({ value, label: value })),
        ]}
        onChange={choose}
      />
      <ToolbarDivider />
      <TextInput
        label={t('Prompt')}
        className="image-bar-field"
        placeholder={t('What should appear (optional)')}
        value={prompt}
        onChange={setPrompt}
        onExit={(reason) => reason === 'enter' && apply()}
      />
      <Button variant="primary" disabled={!grows} onClick={apply}>
        {t('Expand')}
      </Button>
      <CloseToolButton tools={tools} />
    </Toolbar>
  )
}
