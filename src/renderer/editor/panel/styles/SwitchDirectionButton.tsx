/*
 * Renders a button that switches the text direction of all given layers to the opposite of `rtl`.
 * The icon's arrow points to the side where lines will start.
 */
import { IconButton, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'

export function SwitchTextDirectionButton({ refs, rtl }: { refs: readonly string[]; rtl: boolean }) {
  const t = useT()
  const ed = useEditor()
  return (
    <IconButton
      icon={rtl ? '24.arrow.right' : '24.arrow.left'}
      tone="secondary"
      label={t('Switch text direction')}
      data-switch-direction={rtl ? 'rtl' : 'ltr'}
      onClick={() =>
        ed.batch('Text direction', () => {
          // Every layer gets the same direction, even if they differed before.
          for (const ref of refs) ed.engine.setTextDirection(ref, rtl ? 'LTR' : 'RTL')
        })
      }
    />
  )
}
