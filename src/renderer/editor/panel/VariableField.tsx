import type { ReactNode } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import type { VariableField as FieldName } from '../../../shared/schema/index.ts'

export interface VariableFieldProps {
  nodes: readonly NodeRecord[]
  /** What a variable drives when it is bound here. */
  fields: readonly FieldName[]
  /** Stands before the name of the bound variable. */
  prefix?: string
  /** Lets the owner follow and steer whether the variable picker is open. */
  open?: boolean
  onOpenChange?: (anchor: Element | null) => void
  /** The field itself. */
  children: ReactNode
}

/** A field whose value a variable can drive. */
export function VariableField({ children }: VariableFieldProps) {
  return <>{children}</>
}
