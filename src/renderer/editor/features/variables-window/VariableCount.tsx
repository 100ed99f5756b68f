import { tp } from '../../../../shared/i18n/index.ts'

/** Shows a number of variables. Screen readers read it with its unit, such as "3 variables". */
export const VariableCount = ({ n }: { n: number }) => (
  <span className="variables-count">
    <span aria-hidden>{n}</span>
    <span className="variables-unseen">{tp(n, '{n} variable', '{n} variables')}</span>
  </span>
)
