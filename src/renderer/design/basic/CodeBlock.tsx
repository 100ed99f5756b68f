/*
 * Shows a code string in a block that can take keyboard focus, beside a button that copies that
 * same string and is labelled with a translated "Copy" by default.
 */
import { useT } from '../../boot/locale.ts'
import { copyTextWithToast } from '../overlay/copy-text.ts'
import { IconButton } from './Button.tsx'
import './CodeBlock.css'

/** A piece of code with a button that copies it. */
export function CodeBlock({ code, label }: { code: string; label?: string }) {
  const t = useT()
  return (
    <div data-ds="CodeBlock" className="ds-code">
      <pre tabIndex={0}>{code}</pre>
      <IconButton
        icon="24.copy.small"
        label={label ?? t('Copy')}
        onClick={() => void copyTextWithToast(code)}
      />
    </div>
  )
}
