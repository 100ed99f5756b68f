import type {
  ExpressionSegment,
  ExpressionVariable,
} from '../../../../../shared/prototype/expressions/index.ts'
import { splitName } from '../../../../../shared/variables/names.ts'
import type { VarType } from '../../../../../shared/variables/values.ts'
import { Icon } from '../../../../design/index.ts'
import { VAR_TYPE_ICON } from '../../../panel/variables/asset-icons.tsx'
import './expressions.css'

interface PiecesProps {
  pieces: readonly ExpressionSegment[]
  variables: readonly ExpressionVariable[]
  /** Whether to leave out the icons of variables, for example in lists. */
  compact?: boolean
}

export const ExpressionPieces = ({ pieces, variables, compact = false }: PiecesProps) =>
  pieces.map(({ kind, text, id }, at) => {
    const type = variables.find((each) => each.id === id)?.type as VarType | undefined
    return (
      <span
        // the index is the key, because pieces have no ids
        key={at}
        className="expression-piece"
        data-kind={kind}
      >
        {kind === 'var' && !compact && <Icon name={type ? VAR_TYPE_ICON[type] : '16.variable'} />}
        {kind === 'var' ? splitName(text).leaf : text}
      </span>
    )
  })
