import { tp } from '../../../../shared/i18n/index.ts'

/** Read out with what it counts. */
export const Count = ({ n }: { n: number }) => (
  <span className="variables-count">
    <span aria-hidden>{n}</span>
    <span className="variables-unseen">{tp(n, '{n} variable', '{n} variables')}</span>
  </span>
)
