/*
 * Shows a stored condition as pieces and opens `ExpressionBuilder` when clicked. The stored data
 * is turned into segments with the help of the document's variables, and these segments are also
 * what the builder starts from. The builder returns parsed data, which goes to the parent before
 * the popover closes. `anchor` doubles as the open state: null means closed.
 */
import { useMemo, useState } from 'react'
import {
  type ExpressionVariable,
  expressionToSegments,
} from '../../../../../shared/prototype/expressions/index.ts'
import type { EngineVariableData } from '../../../../../shared/schema/index.ts'
import { useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { ExpressionBuilder } from './ExpressionBuilder.tsx'
import { ExpressionPieces } from './ExpressionPieces.tsx'

/** Returns the document's variables with their modes. They are read once, when the component appears. */
export function useExpressionVariables(): ExpressionVariable[] {
  const { engine } = useEditor()
  return useMemo(() => {
    if (engine.destroyed) return []
    // Looked up by the collection's id as a string. A variable whose collection isn't found gets
    // an empty list of modes.
    const collections = new Map(engine.variableCollections().map((each) => [each.id, each]))
    return engine.variables().map(({ id, name, resolvedType, collectionId }) => ({
      id,
      name,
      type: String(resolvedType),
      collectionId: String(collectionId),
      modes: (collections.get(String(collectionId))?.modes ?? []).map((mode) => ({
        id: mode.modeId,
        name: mode.name,
      })),
    }))
  }, [engine])
}

interface FieldProps {
  label: string
  data: EngineVariableData | undefined
  onCommit: (data: EngineVariableData) => void
}

/** Shows a condition. Clicking it opens a popover for editing. */
export function ExpressionField({ label, data, onCommit }: FieldProps) {
  const t = useT()
  const variables = useExpressionVariables()
  // Memoized for more than speed: the builder compares its pieces with this array by identity to
  // tell whether the user changed anything.
  const pieces = useMemo(() => expressionToSegments(data, variables), [data, variables])
  const [anchor, setAnchor] = useState<DOMRect | null>(null)
  return (
    <>
      <button
        type="button"
        className="expression-field"
        aria-label={label}
        onClick={({ currentTarget }) => {
          const { x, y } = currentTarget.getBoundingClientRect()
          // An anchor without size, 30 pixels to the left of the button's corner and 6 above it: a
          // button at 400, 200 gives 370, 194.
          setAnchor(new DOMRect(x - 30, y - 6, 0, 0))
        }}
      >
        {pieces.length > 0 ? (
          <ExpressionPieces pieces={pieces} variables={variables} />
        ) : (
          <span className="expression-empty">{t('Write condition')}</span>
        )}
      </button>
      {anchor && (
        <ExpressionBuilder
          anchor={anchor}
          initial={pieces}
          variables={variables}
          onCommit={(next) => {
            onCommit(next)
            setAnchor(null)
          }}
          onClose={() => setAnchor(null)}
        />
      )}
    </>
  )
}
