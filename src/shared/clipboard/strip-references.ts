import { mapNestedValues } from '../document/schema-values.ts'
import { type EngineNodeChange, MODEL } from '../schema/index.ts'

const REFERENCES = new Set(['StyleId', 'VariableData', 'CodeComponentId'])

/**
 * Replaces references to styles and variables in copied properties by the values they resolved to. In another
 * file their ids may be missing or belong to something else. Pattern paints and stroke brushes are dropped,
 * because they need layers of the source file.
 */
export function stripReferences<T extends Partial<EngineNodeChange>>(properties: T): T {
  const plain = mapNestedValues(MODEL, 'NodeChange', properties, REFERENCES, (def, value) =>
    def === 'VariableData' && !isBound(value) ? value : undefined,
  ) as T
  const { strokeBrush: _, ...rest } = plain
  const drawable = (paints: EngineNodeChange['fillPaints']) =>
    paints?.filter(({ type }) => type !== 'PATTERN')
  return {
    ...(rest as T),
    ...(plain.fillPaints && { fillPaints: drawable(plain.fillPaints) }),
    ...(plain.strokePaints && { strokePaints: drawable(plain.strokePaints) }),
  }
}

const isBound = ({
  value,
  dataType,
}: {
  value?: { alias?: unknown; expressionValue?: unknown }
  dataType?: string
}) => dataType === 'ALIAS' || dataType === 'EXPRESSION' || !!value?.alias || !!value?.expressionValue
