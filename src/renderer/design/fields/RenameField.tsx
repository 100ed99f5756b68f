import { useRef } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import type { ExitReason } from '../../../shared/design/interaction.ts'
import { useT } from '../../boot/locale.ts'
import { TextInput } from './TextInput.tsx'

interface RenameFieldProps {
  value: string
  /** Called when the user has finished. `name` is null if the old name stays. */
  onDone: (name: string | null, exit: ExitReason) => void
  label?: string
  allowEmpty?: boolean
  className?: string
}

/** A text field that replaces a name while the user renames it. */
export function RenameField({ value, onDone, label, allowEmpty = false, className }: RenameFieldProps) {
  const t = useT()
  const result = useRef<string | null>(null)
  return (
    <TextInput
      data-rename=""
      autoFocus
      variant="ghost"
      label={label ?? t(STRINGS.rename)}
      value={value}
      className={className}
      onCommit={(text) => {
        result.current = text.trim() ? text : allowEmpty && value !== '' ? '' : null
      }}
      onExit={(reason) => onDone(reason === 'escape' ? null : result.current, reason)}
    />
  )
}
