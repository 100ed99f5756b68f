import { mapValue } from '../document/values.ts'
import { type EngineNodeChange, MODEL } from '../schema/index.ts'

const REFERENCES = new Set(['StyleId', 'VariableData', 'CodeComponentId'])

/**
 * A copied look for another file. Its styles and variables are known by ids that may be missing there or mean something
 * else, so only the values stay that they gave.
 */
export function plainLook<T extends Partial<EngineNodeChange>>(look: T): T {
  const plain = mapValue(MODEL, 'NodeChange', look, REFERENCES, (def, value) =>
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
