/*
 * Renders a button that gives all layers in `refs` the direction opposite to `rtl`, inside one
 * `ed.batch` call named "Text direction".
 */
import { IconButton, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'

export function SwitchTextDirectionButton({ refs, rtl: isRtl }: { refs: readonly string[]; rtl: boolean }) {
  const t = useT()
  const ed = useEditor()
  return (
    <IconButton
      icon={isRtl ? '24.arrow.right' : '24.arrow.left'}
      tone="secondary"
      label={t('Switch text direction')}
      data-switch-direction={isRtl ? 'rtl' : 'ltr'}
      onClick={() =>
        ed.batch('Text direction', () => {
          // The target depends on `isRtl` alone, not on each layer's own direction.
          for (const ref of refs) ed.engine.setTextDirection(ref, isRtl ? 'LTR' : 'RTL')
        })
      }
    />
  )
}
