import { useEffect, useRef } from 'react'
import { useT } from '../../boot/locale.ts'

export interface StripGroup {
  id: string
  /** Name of one of the colours for tab groups, such as `blue`. */
  color: string
  name: string
}

export interface GroupLabelProps {
  group: StripGroup
  editing: boolean
  onMenu: (at: { x: number; y: number }) => void
  /** Receives the new name, or null to keep the old one. */
  onRename: (name: string | null) => void
}

export function TabGroupLabel({ group, editing, onMenu, onRename }: GroupLabelProps) {
  return (
    <span
      data-ds="TabGroup"
      className="ds-strip-group"
      data-group-id={group.id}
      data-color={group.color}
      title={group.name}
      onContextMenu={(event) => {
        event.preventDefault()
        onMenu({ x: event.clientX, y: event.clientY })
      }}
    >
      {editing ? <TabGroupNameField name={group.name} onRename={onRename} /> : group.name}
    </span>
  )
}

function TabGroupNameField({ name, onRename }: { name: string; onRename: (name: string | null) => void }) {
  const t = useT()
  const field = useRef<HTMLInputElement>(null)
  const left = useRef(false)
  useEffect(() => field.current?.select(), [])
  const leave = (next: string | null) => {
    // Ignore the second call: when the field is removed, it loses the focus, which calls this function again.
    if (left.current) return
    left.current = true
    onRename(next)
  }
  return (
    <input
      ref={field}
      className="ds-strip-group-field"
      aria-label={t('Group name')}
      defaultValue={name}
      maxLength={50}
      spellCheck={false}
      onBlur={(event) => leave(event.currentTarget.value)}
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.key === 'Enter') event.currentTarget.blur()
        if (event.key === 'Escape') leave(null)
      }}
    />
  )
}
